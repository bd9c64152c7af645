#include "standins/core/config.h"

#include "data/json.h"

namespace tolmo::standin {

List list_in(Value const& config, std::string_view key) {
    auto const* list = config[key].list();
    return list ? *list : List();
}

Mapping mapping_in(Value const& config, std::string_view key) {
    auto const* mapping = config[key].mapping();
    return mapping ? *mapping : Mapping();
}

std::string text_of(Value const& value) {
    if (value.text()) return value.text()->str();
    return value.is_number() ? write_json(value) : "";
}

std::string text_in(Value const& mapping, std::string_view key) { return text_of(mapping[key]); }

Result<std::filesystem::path> file_in(std::filesystem::path const& folder, std::string const& path) {
    auto home = folder.lexically_normal(), file = (folder / path).lexically_normal();
    auto relative = file.lexically_relative(home);
    if (relative.empty() || *relative.begin() == "..")
        return fail("path is not subpath of home directory or SAFE_PATHS: {} \n allowed paths: [{}]",
                    file.string(), folder.string());
    return file;
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (auto end = text.find(separator); end != text.npos; end = text.find(separator)) {
        parts.push_back(text.substr(0, end));
        text.remove_prefix(end + 1);
    }
    parts.push_back(text);
    return parts;
}

}  // namespace tolmo::standin
