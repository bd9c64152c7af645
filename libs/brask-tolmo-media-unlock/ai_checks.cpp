/*
 * Judges whether four AI services can be used from where the client's requests come out. ChatGPT
 * and Claude read the country from a trace page, Gemini finds it in its own page, and Muse AI goes
 * by the final address, the page text and the status. Country codes are compared with a list of
 * blocked ones and become the label of the verdict.
 */
#include <algorithm>
#include <ranges>

#include "base/ascii_lower.h"
#include "base/white_space.h"
#include "brask-tolmo-media-unlock/checks.h"
#include "brask-tolmo-media-unlock/readers.h"
#include "http/url.h"

namespace tolmo::media_unlock {

namespace {

// The country that a service's edge network sees.
std::optional<std::string> fetch_trace_location(CheckClient& client, std::string Hosts::* service,
                                                Wait const& wait) {
    // A failed request reads as empty text and so ends in nullopt, like a page without the line.
    auto const text = client.fetch_text(client.url(service, "/cdn-cgi/trace"), wait).value_or("");
    for (auto part : std::views::split(text, '\n')) {
        std::string_view line(part.begin(), part.end());
        if (line.ends_with('\r')) line.remove_suffix(1);
        // Only at the start of a line: "a=b\r\nloc=US\r\n" gives "US", while "xloc=TW" gives
        // nothing.
        if (line.starts_with("loc=")) return std::string(line.substr(4));
    }
    return std::nullopt;
}

// The comparison is exact, so the code must be in upper case and of the same length as the listed
// ones.
Verdict verdict_by_country(std::string_view code, std::initializer_list<std::string_view> blocked) {
    return {std::ranges::count(blocked, code) ? "No" : "Yes", region_label(code)};
}

std::string host_of(std::string_view url) { return http::parse_url(url).value_or({}).host.value_or(""); }

}  // namespace

Verdict check_chatgpt(CheckClient& client, Wait const& wait) {
    // Only a label: without a location the check goes on and the verdict has no region.
    auto region = region_label_if_any(fetch_trace_location(client, &Hosts::chatgpt, wait));
    auto text = client.fetch_text(client.url(&Hosts::openai_api, "/compliance/cookie_requirements"), wait);
    if (!text) return {"Failed", region};
    // The text decides, not the status: a 403 that names unsupported_country is still an answer.
    return {ascii_lower(*text).contains("unsupported_country") ? "Unsupported Country/Region" : "Yes",
            region};
}

Verdict check_claude(CheckClient& client, Wait const& wait) {
    auto location = fetch_trace_location(client, &Hosts::claude, wait);
    if (!location) return {"Failed"};
    // " cn" becomes "CN" here and is then found in the list.
    return verdict_by_country(ascii_upper(trimmed(*location)),
                              {"AF", "BY", "CN", "CU", "HK", "IR", "KP", "MO", "RU", "SY"});
}

Verdict check_gemini(CheckClient& client, Wait const& wait) {
    constexpr std::string_view marker = ",2,1,200,\"";
    auto const page = client.fetch_text(client.url(&Hosts::gemini), wait).value_or("");
    auto at = page.find(marker);
    auto code = at == page.npos ? "" : page.substr(at + marker.size(), 3);
    // Three capital letters are required. A page that ends in `,2,1,200,"US` yields two and fails,
    // while "HKG" passes and is blocked.
    if (std::ranges::count_if(code, [](char c) { return c >= 'A' && c <= 'Z'; }) != 3) return {"Failed"};
    return verdict_by_country(code, {"CHN", "RUS", "BLR", "CUB", "IRN", "PRK", "SYR", "HKG", "MAC"});
}

Verdict check_muse_ai(CheckClient& client, Wait const& wait) {
    auto const site = client.url(&Hosts::muse);
    if (site.empty()) return {"Pending"};
    auto reply = client.get(site, wait);
    if (!reply) return {"Failed (Network Connection)"};
    auto const page = reply->text_or_empty();
    // A redirect to the login host counts as risky: for a site on host "s" that is "auth.s".
    bool const is_risky = host_of(reply->url) == "auth." + host_of(site) ||
                          page.contains("Sorry, something went wrong") ||
                          page.contains("static.xx.fbcdn.net/images/logos");
    return {is_risky ? "Risky" : verdict_of_status(reply->status)};
}

}  // namespace tolmo::media_unlock
