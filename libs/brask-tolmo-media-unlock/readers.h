// Picks regions and verdicts out of pages without parsing them. Letter case is changed for ASCII alone.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace tolmo::media_unlock {

std::string ascii_upper(std::string_view text);

// The flag of a country's two- or three-letter code, then the code as given: "🇯🇵jp". Without a flag for
// any other text.
std::string region_label(std::string_view code);
std::optional<std::string> region_label_if_any(std::optional<std::string_view> code);

// What stands between the first `marker` and the next `end`.
std::optional<std::string_view> text_between(std::string_view body, std::string_view marker, char end);
// The string after the first "key". Escapes aren't interpreted.
std::optional<std::string_view> extract_json_string(std::string_view body, std::string_view key);
// "hk" of "hk-en".
inline std::string_view before_hyphen(std::string_view text) { return text.substr(0, text.find('-')); }

// These three give labels.
std::optional<std::string> extract_region_field(std::string_view body);
std::optional<std::string> extract_country_code_field(std::string_view body);
std::optional<std::string> region_from_url_path(std::string_view url);
// A bare code.
std::optional<std::string> extract_youtube_country(std::string_view body);

// "Yes" for 2xx, "No" for 403 and 451, else "Failed".
std::string verdict_of_status(int status);
std::string read_tiktok_verdict(int status, std::string_view body);
std::string read_spotify_verdict(int status, std::string_view body);
std::string read_youtube_premium_verdict(int status, std::string_view body);

}  // namespace tolmo::media_unlock
