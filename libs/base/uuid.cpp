/*
 * Makes and reads UUIDs as 32 bare lowercase digits and inserts the hyphens last, so both ways
 * give the same form.
 */
#include "base/uuid.h"

#include <algorithm>
#include <array>

#include "base/random.h"

namespace tolmo {

namespace {
// Places in the finished text. Inserting in ascending order makes each count the hyphens before
// it.
constexpr std::array hyphens = {8u, 13u, 18u, 23u};

std::string with_hyphens(std::string digits) {
    for (auto place : hyphens) digits.insert(place, 1, '-');
    return digits;
}
}  // namespace

std::string random_uuid() {
    auto digits = random_text(32, "0123456789abcdef");
    digits[12] = '4';  // the version: random
    // These four digits begin with the bits 10, which mark the variant.
    digits[16] = random_text(1, "89ab")[0];
    return with_hyphens(std::move(digits));
}

Result<std::string> parse_uuid(std::string_view text) {
    constexpr std::string_view prefix = "urn:uuid:";
    auto inner = text;
    if (text.starts_with(prefix))
        inner.remove_prefix(prefix.size());
    else if (text.starts_with('{') && text.ends_with('}'))
        inner = text.substr(1, text.size() - 2);

    std::string digits(inner);
    // Erasing takes out every hyphen, so an extra one elsewhere leaves fewer than 32 digits.
    // Braces or the prefix without hyphens are refused.
    if (inner.size() == 36 && std::ranges::all_of(hyphens, [&](auto place) { return inner[place] == '-'; }))
        std::erase(digits, '-');
    else if (inner.size() != text.size())
        return fail("hyphens are missing in `{}`", text);
    if (digits.size() != 32) return fail("`{}` has not 32 digits", text);
    for (auto& digit : digits) {
        if (digit >= 'A' && digit <= 'F') digit += 'a' - 'A';
        if (!std::string_view("0123456789abcdef").contains(digit))
            return fail("`{}` has other characters than hexadecimal digits", text);
    }
    return with_hyphens(std::move(digits));
}

}  // namespace tolmo
