/*
 * Turns a YAML value into the name that the core would give it, or none if it can't be one. Texts
 * stay, integers become decimal digits and other finite numbers take scientific form.
 */
#include "brask-tolmo-config-render/core_name.h"

#include <array>
#include <charconv>
#include <cmath>

#include "data/json.h"

namespace tolmo {

std::optional<Text> core_name(Value const& value) {
    if (auto const* text = value.text()) return *text;
    if (value.kind() == Value::Kind::integer) return Text(write_json(value));
    auto const real = value.number();
    if (!real || !std::isfinite(*real)) return std::nullopt;
    std::array<char, 32> digits;
    // Shortest digits that give the same number; a double needs at most 24 characters, so the
    // buffer suffices.
    auto* const end = std::to_chars(digits.begin(), digits.end(), *real, std::chars_format::scientific).ptr;
    std::replace(digits.begin(), end, 'e', 'E');  // 1.5 is "1.5E+00"
    return Text(std::string_view(digits.begin(), end));
}

std::optional<Text> core_name_of(Value const& item) { return core_name(item.untagged()["name"].untagged()); }

std::optional<Text> core_key_name(Value const& key) {
    // Before the number, which no longer knows its leading zeros.
    if (key.spelling()) return *key.spelling();
    return key.is_number() ? Text(write_json(key)) : core_name(key);
}

}  // namespace tolmo
