/*
 * Reads countries and verdicts out of page text and HTTP statuses, without any requests or state.
 * The field readers search for markers in the raw text instead of parsing JSON, since the values
 * often sit inside HTML; they return nullopt where nothing usable is found. Codes are put in upper
 * case and pass through region_label for a flag. The verdict readers look for known refusals in
 * lower-cased text and otherwise go by the status.
 */
#include "brask-tolmo-media-unlock/readers.h"

#include <algorithm>

#include "base/ascii_lower.h"
#include "base/text_checks.h"
#include "base/white_space.h"
#include "http/status.h"
#include "http/url.h"

namespace tolmo::media_unlock {

namespace {

struct Country {
    std::string_view alpha2, alpha3;
};
constexpr Country countries[] = {
#include "countries.inc"
};

// Each letter as its regional indicator symbol, from U+1F1E6 on.
std::string flag_of(Country const& country) {
    std::string flag;
    // The four bytes are UTF-8. For "DE" the last ones are 0xA6 + 3 = 0xA9 and 0xA6 + 4 = 0xAA;
    // "Z" gives 0xBF, the highest continuation byte, so no carry is needed. The letters must be
    // capitals.
    for (char letter : country.alpha2)
        flag += {'\xF0', '\x9F', '\x87', static_cast<char>(0xA6 + letter - 'A')};
    return flag;
}

// The result is a view into `body` and must not outlive it.
std::optional<std::string_view> text_after(std::string_view body, std::string_view marker) {
    auto at = body.find(marker);
    if (at == body.npos) return std::nullopt;
    return body.substr(at + marker.size());
}

std::optional<std::string> upper_label(std::string_view code) {
    if (code.empty()) return std::nullopt;
    return region_label(ascii_upper(code));
}

std::string verdict_unless_refused(int status, std::string_view body,
                                   std::initializer_list<std::string_view> refusals) {
    // Refusals count only on a 2xx page, and must be listed in lower case because the body is
    // lowered first.
    return http::is_success(status) && contains_any(ascii_lower(body), refusals) ? "No"
                                                                                 : verdict_of_status(status);
}

}  // namespace

std::string ascii_upper(std::string_view text) {
    std::string upper(text);
    for (auto& c : upper)
        if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
    return upper;
}

// Matches in any case but keeps the caller's spelling: "us" becomes "🇺🇸us". A code that the table
// lacks, such as "UK", comes back without a flag.
std::string region_label(std::string_view code) {
    auto const upper = ascii_upper(code);
    for (auto const& country : countries)
        if (upper == country.alpha2 || upper == country.alpha3) return flag_of(country) + std::string(code);
    return std::string(code);
}

std::optional<std::string> region_label_if_any(std::optional<std::string_view> code) {
    return code.transform(region_label);
}

std::optional<std::string_view> text_between(std::string_view body, std::string_view marker, char end) {
    auto rest = text_after(body, marker);
    // Without the end character the value may be cut off, so it is not used.
    if (!rest || !rest->contains(end)) return std::nullopt;
    return rest->substr(0, rest->find(end));
}

std::optional<std::string_view> extract_json_string(std::string_view body, std::string_view key) {
    // Only the first occurrence of the key is tried: `"GL":1,"GL":"US"` gives nothing, because the
    // first value is no string. Spaces around the colon are fine, as in `"GL" : "jp"`.
    auto after_key = text_after(body, fmt::format("\"{}\"", key)).value_or("");
    auto value = trimmed(text_after(after_key, ":").value_or(""));
    if (!value.starts_with('"')) return std::nullopt;
    return text_between(value, "\"", '"');
}

std::optional<std::string> extract_region_field(std::string_view body) {
    // "us-east" is cut to "us" and labelled as "🇺🇸US".
    return upper_label(before_hyphen(extract_json_string(body, "region").value_or("")));
}

std::optional<std::string> extract_country_code_field(std::string_view body) {
    // Stricter than extract_json_string: the colon must stand directly between the quotes.
    return upper_label(text_between(body, R"("countryCode":")", '"').value_or(""));
}

std::optional<std::string> region_from_url_path(std::string_view url) {
    // The added "/" closes a path of one segment: "/hk-en" becomes "/hk-en/", whose segment
    // "hk-en" gives "HK". An address that can't be parsed leaves only "/" and yields nothing.
    auto const path = http::parse_url(url).value_or({}).path + "/";
    auto segment = text_between(path, "/", '/').value_or("");
    if (segment.empty() || segment == "api") return std::nullopt;
    return region_label(ascii_upper(before_hyphen(segment)));
}

std::optional<std::string> extract_youtube_country(std::string_view body) {
    // The order of the keys decides, not their place in the page.
    for (auto const* key : {"GL", "countryCode", "country_code"})
        if (auto code = extract_json_string(body, key)) return ascii_upper(*code);

    auto element = text_after(body, R"(id="country-code")");
    if (!element) element = text_after(body, "id='country-code'");
    // Skips any further attributes up to ">": `<b id='country-code' x> de\n<` gives "de" after
    // trimming.
    auto code = trimmed(text_between(element.value_or(""), ">", '<').value_or(""));
    if (code.empty()) return std::nullopt;
    return ascii_upper(code);
}

std::string verdict_of_status(int status) {
    if (http::is_success(status)) return "Yes";
    return status == 403 || status == 451 ? "No" : "Failed";
}

std::string read_tiktok_verdict(int status, std::string_view body) {
    return verdict_unless_refused(
        status, body, {"access denied", "not available in your region", "tiktok is not available"});
}

std::string read_spotify_verdict(int status, std::string_view body) {
    return verdict_unless_refused(status, body, {"not available in your country"});
}

std::string read_youtube_premium_verdict(int status, std::string_view body) {
    auto const page = ascii_lower(body);
    // Checked before the status, so a 404 page with this text is still a "No".
    if (contains_any(page,
                     {"premium is not available in your country", "premium is not available in your region"}))
        return "No";
    // A successful page must also mention the offer; otherwise it may be some other page, and the
    // result is "Failed".
    bool const is_offered = contains_any(page, {"youtube premium", "ad-free", R"("browseid":"spunlimited")"});
    return http::is_success(status) && is_offered ? "Yes" : "Failed";
}

}  // namespace tolmo::media_unlock
