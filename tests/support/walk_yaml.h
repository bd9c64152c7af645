// What the speed of our own YAML is measured against: libyaml, only walking the events of a text.
#pragma once

#include <yaml.h>

#include <stdexcept>
#include <string_view>

namespace tolmo {

inline void walk_yaml(std::string_view text) {
    yaml_parser_t parser;
    yaml_parser_initialize(&parser);
    yaml_parser_set_input_string(&parser, reinterpret_cast<unsigned char const*>(text.data()), text.size());
    for (bool end = false; !end;) {
        yaml_event_t event;
        if (!yaml_parser_parse(&parser, &event)) throw std::runtime_error("the subscription is no YAML");
        end = event.type == YAML_STREAM_END_EVENT;
        yaml_event_delete(&event);
    }
    yaml_parser_delete(&parser);
}

}  // namespace tolmo
