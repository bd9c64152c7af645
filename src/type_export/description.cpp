/*
 * Works out the name of a field or variant on the wire for one direction, from the declared name
 * and the attributes of the item and its holder.
 */
#include "type_export/description.h"

#include "base/ascii_lower.h"
#include "data/shape.h"

namespace tolmo {

std::string in_case_style(std::string_view name, std::string_view style) {
    if (style == "camelCase") return spell(name, Spelling::camelCase);
    if (style == "snake_case") return spell(name, Spelling::snake_case);
    if (style == "kebab-case") return spell(name, Spelling::kebab_case);
    if (style == "lowercase") return ascii_lower(name);
    return std::string(name);
}

std::string wire_name(std::string_view name, TypeAttributes const& own, TypeAttributes const& holder,
                      Direction direction) {
    using enum AttributeRule;
    bool const is_output = direction == Direction::output;
    // An item's own renaming is final: the holder's style isn't applied to it.
    if (auto renamed = own.find(is_output ? rename_on_output : rename_on_input); renamed != own.end())
        return renamed->second;
    auto style = holder.find(is_output ? rename_all_on_output : rename_all_on_input);
    // Without a style, the empty text makes in_case_style() return the declared name.
    return in_case_style(name, style == holder.end() ? "" : style->second);
}

}  // namespace tolmo
