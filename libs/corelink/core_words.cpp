/*
 * Turns what the core prints into a `Fault`, or into single facts such as a line or node number.
 * The output is cut into lines, each line is tested for a logged error or a crash, and the last
 * error found decides the kind and becomes "said". Earlier errors matter only where the last one
 * repeats a failed download of geo data. Callers then hand "said" to the functions that look for a
 * number in it. No function keeps state between calls.
 */
#include "corelink/core_words.h"

#include <algorithm>
#include <ranges>

#include "base/ascii_lower.h"
#include "base/number.h"
#include "base/white_space.h"

namespace tolmo::corelink {

namespace {

using enum FaultKind;

// Up to the closing quote; the core escapes quotes, backslashes and line breaks.
std::string quoted_text(std::string_view text) {
    std::string plain;
    // A backslash takes the next character with it, so `a\"b"` gives `a"b` and doesn't end at the
    // first quote. One at the very end has no successor and stands for itself. Without a closing
    // quote, the whole rest is taken.
    for (std::size_t i = 0; i < text.size() && text[i] != '"'; ++i) {
        bool const is_escaped = text[i] == '\\' && i + 1 < text.size();
        if (is_escaped) ++i;
        plain += is_escaped && text[i] == 'n' ? '\n' : text[i];
    }
    return plain;
}

// Each must contain ": " only at its end, since `error_in` cuts after the first ": " of the line:
// "panic: no regexp" gives "no regexp".
constexpr std::array<std::string_view, 2> crashes{"panic: ", "fatal error: "};

bool is_crash(std::string_view line) {
    return std::ranges::any_of(crashes, [&](auto opening) { return line.starts_with(opening); });
}

// Of `level=error msg="…"`, `panic: …` or `fatal error: …`.
std::optional<std::string> error_in(std::string_view line) {
    if (is_crash(line)) return std::string(line.substr(line.find(": ") + 2));
    // Only the first "level=" of a line is looked at, so an info message that quotes "level=error
    // msg=" is no error. If there is none, find() gives npos, min() turns that into the line's
    // length, and the empty rest matches no mark.
    line.remove_prefix(std::min(line.find("level="), line.size()));
    for (std::string_view const mark : {"level=error msg=", "level=fatal msg="}) {
        if (!line.starts_with(mark)) continue;
        auto const message = line.substr(mark.size());
        return message.starts_with('"') ? quoted_text(message.substr(1)) : std::string(message);
    }
    return std::nullopt;
}

std::vector<std::string> errors_in(std::string_view output) {
    std::vector<std::string> errors;
    while (!output.empty()) {
        auto const line = output.substr(0, output.find('\n'));
        if (auto error = error_in(line)) errors.push_back(*std::move(error));
        // Steps over the line break as well. The last line may have none, and remove_prefix() must
        // not go past the end.
        output.remove_prefix(std::min(line.size() + 1, output.size()));
    }
    return errors;
}

// `can't initial GeoSite: can't download GeoSite.dat: Get "https://…": …`. Without an address the core couldn't save the
// file. The refusal that follows repeats this after the rule, which may say anything.
std::optional<Fault> missing_geo_data(std::string_view error, std::string_view refusal) {
    constexpr std::string_view opening = "can't download ";
    auto const start = error.find(opening);
    // The test for npos has to come before substr(start), which would throw. Comparing the ends
    // ties the two errors together: both must finish with the same "can't download MMDB: Get …",
    // whatever rule precedes it in the refusal.
    if (!error.starts_with("can't initial ") || start == error.npos ||
        !refusal.ends_with(error.substr(start)))
        return std::nullopt;
    auto const rest = error.substr(start + opening.size());
    auto const colon = rest.find(": ");
    auto const quote = rest.find('"');
    // "can't download GeoSite.dat: no space left on device" has no quote, hence no address, and
    // stays an ordinary refusal.
    if (colon == rest.npos || quote == rest.npos) return std::nullopt;
    std::string file(rest.substr(0, colon));
    // For these two the message has a short name instead of a file name. Others, such as
    // "GeoSite.dat", are taken as they are.
    if (file == "MMDB") file = "geoip.metadb";
    if (file == "ASN") file = "ASN.mmdb";
    auto const address = rest.substr(quote + 1);
    return Fault{GeoDataMissing,
                 {{"file", std::move(file)}, {"address", std::string(address.substr(0, address.find('"')))}}};
}

// `rules[0] […] error: … list other not found in geosite.dat`. With "geodata-loader: standard", the core doesn't name the file.
std::string_view file_that_lacks_list(std::string_view refusal) {
    constexpr std::string_view nowhere = " not found";
    // Searches from the end, since a name quoted earlier in the refusal may contain the same
    // words.
    auto const place = refusal.rfind(nowhere);
    if (place == refusal.npos) return {};
    auto const behind = ascii_lower(refusal.substr(place + nowhere.size()));
    // Drops the last word before " not found", which is the name looked for: "… error: country x
    // not found" leaves "… error: country". This decides only where nothing follows " not found".
    auto const before = refusal.substr(0, refusal.rfind(' ', place - 1));
    if (behind == " in geosite.dat" || (behind.empty() && before.ends_with("list"))) return "GeoSite.dat";
    if (behind == " in geoip.dat" || (behind.empty() && before.ends_with("country"))) return "GeoIP.dat";
    return {};
}

// Other refusals quote the configuration's own texts, which may look like these.
FaultKind kind_of(std::string_view refusal, FaultKind otherwise) {
    constexpr std::string_view at_start = "Parse config error: ";
    if (refusal.starts_with(at_start)) refusal.remove_prefix(at_start.size());
    // Compares the whole text or both of its ends, so a name quoted in the middle can't change the
    // kind.
    if (refusal == "invalid tun stack") return CoreTooOld;
    if (refusal.starts_with("yaml: ") && refusal.ends_with("into config.RawConfig")) return NoConfiguration;
    return otherwise;
}

}  // namespace

Fault fault_in(std::string_view output, FaultKind otherwise) {
    auto const errors = errors_in(output);
    if (errors.empty()) return {otherwise};
    auto const& said = errors.back();
    Fault fault{kind_of(said, otherwise)};
    // A match replaces the whole fault, including its values. That is why "file" and "said" are
    // set after the loop; set earlier, they would be lost.
    for (auto const& error : errors)
        if (auto missing = missing_geo_data(error, said)) fault = *std::move(missing);
    if (auto const file = file_that_lacks_list(said); !file.empty()) fault.values["file"] = file;
    fault.values["said"] = said;
    return fault;
}

Fault fault_in_last_words(std::string_view output) {
    auto fault = fault_in(output, CoreEnded);
    auto const line = trimmed(output);
    // emplace() keeps a "said" that `fault_in` has found already. Output of several lines, or a
    // log line without an error, adds nothing.
    if (!line.empty() && !line.contains('\n') && !line.contains("level=")) fault.values.emplace("said", line);
    return fault;
}

bool reports_failure(std::string_view errors) {
    constexpr std::array<std::string_view, 3> marks{"FATA", "fatal", "Parse config error"};
    return std::ranges::any_of(marks, [&](auto mark) { return errors.contains(mark); });
}

std::string_view crash_reason(std::string_view errors) {
    // Goes on line by line until one opens with a crash. Without a further line break, min() gives
    // size - 1, so the text is used up; npos + 1 would be 0 and the loop would not end.
    while (!errors.empty() && !is_crash(errors))
        errors.remove_prefix(std::min(errors.find('\n'), errors.size() - 1) + 1);
    return errors.substr(0, errors.find('\n'));
}

std::optional<std::size_t> line_in(std::string_view said) {
    // The second opening spans two lines. It fits only after `quoted_text` has turned the log's
    // `\n` into a real line break.
    for (std::string_view const opening : {"yaml: line ", "yaml: unmarshal errors:\n  line "})
        if (said.starts_with(opening)) {
            said.remove_prefix(opening.size());
            return parse_decimal<std::size_t>(said.substr(0, said.find(':')));
        }
    return std::nullopt;
}

bool is_about_provider(std::string_view log_message) {
    // Inside a JSON string a quote is written `\"`, so a name within the payload can't imitate
    // this beginning.
    return log_message.contains(R"("payload":"[Provider] )");
}

std::string provider_failure_in(std::vector<std::string> const& lines, std::string_view kind,
                                std::string_view provider) {
    // The " error: " or " pull error: " right behind the name keeps provider "A" from matching a
    // line about "AB".
    auto const openings = std::array{fmt::format("initial {} provider {} error: ", kind, provider),
                                     fmt::format("[Provider] {} pull error: ", provider)};
    for (auto const& line : std::views::reverse(lines))
        if (auto const error = error_in(line))
            for (auto const& opening : openings)
                if (error->starts_with(opening)) return error->substr(opening.size());
    return "";
}

std::optional<std::size_t> refused_node_in(std::string_view said) {
    constexpr std::string_view opening = "proxy ";
    if (!said.starts_with(opening)) return std::nullopt;
    said.remove_prefix(opening.size());
    return parse_decimal<std::size_t>(said.substr(0, said.find(": ")));
}

// The answer is lowercased before the comparison, so the text searched for must be in lowercase
// too.
bool is_newest_already(std::string_view answer) {
    return ascii_lower(answer).contains("already using latest version");
}

}  // namespace tolmo::corelink
