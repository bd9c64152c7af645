/*
 * Adds quotes to YAML text line by line, without parsing it: one pass tracks whether it is inside
 * a "fake-ip-filter:" list and rewrites only the bare patterns there. Rendering a document is the
 * YAML writer followed by that pass.
 */
#include "config/mihomo_yaml.h"

#include "data/yaml.h"

namespace tolmo {

namespace {

bool is_bare_pattern(std::string_view item) {
    if (item.empty() || item[0] == '"' || item[0] == '\'') return false;
    return item[0] == '.' || item[0] == '+' || item.find('*') != std::string_view::npos;
}

void append_quoted(std::string& text, std::string_view item) {
    text += '\'';
    // Within single quotes YAML writes a quote as two, so it's* becomes 'it''s*'.
    for (auto c : item) text.append(c == '\'' ? 2 : 1, c);
    text += '\'';
}

}  // namespace

std::string quote_fake_ip_filter_patterns(std::string_view yaml) {
    std::string quoted;
    quoted.reserve(yaml.size() + 64);
    bool in_list = false;
    std::size_t key_indentation = 0;
    while (!yaml.empty()) {
        auto feed = yaml.find('\n');
        auto line = yaml.substr(0, feed);
        // A last line without a line feed has no extra character to drop; min keeps the count
        // within the text.
        yaml.remove_prefix(std::min(line.size() + 1, yaml.size()));
        if (feed != std::string_view::npos && line.ends_with('\r')) line.remove_suffix(1);

        auto indentation = std::min(line.find_first_not_of(' '), line.size());
        auto content = line.substr(indentation);
        bool is_item = content.starts_with("- ");
        // At the key's column or left of it, only another item keeps the list open. An empty line
        // has indentation 0 and so closes it.
        if (in_list && indentation <= key_indentation) in_list = is_item;
        if (in_list && is_item && indentation >= key_indentation && is_bare_pattern(content.substr(2))) {
            quoted.append(indentation, ' ') += "- ";
            append_quoted(quoted, content.substr(2));
        } else {
            quoted += line;
        }
        quoted += '\n';
        if (!in_list && content == "fake-ip-filter:") {
            in_list = true;
            key_indentation = indentation;
        }
    }
    return quoted;
}

std::string render_mihomo_yaml(Value const& document) {
    return quote_fake_ip_filter_patterns(write_yaml(document));
}

}  // namespace tolmo
