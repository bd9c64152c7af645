// What a value of a user's document holds, whatever its tag. In place of one of another kind there is nothing, so a loop
// needs no check of its own.
//
//     for (auto const& rule : list_in(config["rules"])) … text_in(rule) …
#pragma once

#include "data/value.h"

namespace tolmo {

inline List const& list_in(Value const& value) {
    static List const none;
    auto const* list = value.untagged().list();
    return list ? *list : none;
}

inline Mapping const& mapping_in(Value const& value) {
    static Mapping const none;
    auto const* mapping = value.untagged().mapping();
    return mapping ? *mapping : none;
}

inline std::string_view text_in(Value const& value) {
    auto const* text = value.untagged().text();
    return text ? text->view() : "";
}

}  // namespace tolmo
