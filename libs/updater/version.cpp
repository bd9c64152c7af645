/*
 * Parses a version into three numbers and two lists of identifiers, and decides whether one
 * version should replace another. parse_version() cuts off the suffixes before it splits the
 * numbers at their dots. should_offer_update() compares the numbers, then the pre-release, then
 * the build, and only a tie in one step leads to the next.
 */
#include "updater/version.h"

#include <algorithm>
#include <ranges>

#include "base/ascii_lower.h"
#include "base/number.h"

namespace tolmo::updater {

namespace {

using Identifiers = std::vector<std::string>;

bool is_numeric(std::string_view text) { return text.find_first_not_of("0123456789") == text.npos; }
bool has_leading_zero(std::string_view text) { return is_numeric(text) && text.size() > 1 && text[0] == '0'; }
bool is_identifier(std::string_view text) {
    return !text.empty() &&
           ascii_lower(text).find_first_not_of("0123456789abcdefghijklmnopqrstuvwxyz-") == text.npos;
}

Identifiers split_at_dots(std::string_view text) {
    // Splitting an empty text would yield no parts. One empty part makes "2.6.0-" fail the
    // identifier check instead of passing as a version without a pre-release.
    if (text.empty()) return {""};
    Identifiers parts;
    for (auto part : std::views::split(text, '.')) parts.emplace_back(part.begin(), part.end());
    return parts;
}

// Cuts off what follows the first `mark`.
Identifiers take_suffix(std::string_view& text, char mark) {
    auto at = text.find(mark);
    if (at == text.npos) return {};
    return split_at_dots(std::exchange(text, text.substr(0, at)).substr(at + 1));
}

// Numbers, of any length, come before words.
bool is_less(Identifiers const& a, Identifiers const& b) {
    // 9 ranks as (1, "9") and 10 as (2, "10"), so digits are never converted and can't overflow;
    // npos puts words behind the numbers.
    auto rank = [](std::string const& part) {
        return std::pair(is_numeric(part) ? part.size() : part.npos, std::string_view(part));
    };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

}  // namespace

Result<Version> parse_version(std::string_view const text) {
    Version version;
    auto rest = text;
    // The build has to go first: it may contain a hyphen, and 1.0.0+a-b would otherwise be cut
    // inside it.
    version.build = take_suffix(rest, '+');
    version.pre_release = take_suffix(rest, '-');
    auto numbers = split_at_dots(rest);

    bool valid = numbers.size() == 3 && std::ranges::all_of(version.build, is_identifier) &&
                 std::ranges::all_of(version.pre_release, is_identifier) &&
                 std::ranges::none_of(version.pre_release, has_leading_zero);
    for (std::size_t place = 0; valid && place < 3; ++place) {
        auto number = parse_decimal<std::uint64_t>(numbers[place]);
        valid = number && !has_leading_zero(numbers[place]);
        version.numbers[place] = number.value_or(0);
    }
    if (!valid) return fail("{:?} is not a version", text);
    return version;
}

bool should_offer_update(Version const& current, Version const& remote) {
    if (remote.numbers != current.numbers) return remote.numbers > current.numbers;
    // An empty list means a release, which beats its pre-releases. is_less() alone would put it
    // first, as the shorter list.
    if (remote.pre_release != current.pre_release)
        return remote.pre_release.empty() ||
               (!current.pre_release.empty() && is_less(current.pre_release, remote.pre_release));
    bool const is_release_of_this_build =
        current.pre_release.empty() && !current.build.empty() && remote.build.empty();
    return is_release_of_this_build || is_less(current.build, remote.build);
}

}  // namespace tolmo::updater
