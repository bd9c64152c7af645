#include "standins/core/downloads.h"

#include <algorithm>
#include <vector>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "http/client.h"
#include "standins/core/config.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
constexpr auto longest_download = 90s;

struct GeoData {
    std::vector<std::string_view> rule_types;
    std::vector<std::string_view> files;  // any of them, in any case; the last is the one that is made
    std::string_view address, shown;      // `address` is a key of "geox-url"
};
std::vector<GeoData> const geo_data{
    {{"GEOSITE"}, {"geosite.dat"}, "geosite", "GeoSite.dat"},
    {{"GEOIP", "SRC-GEOIP"}, {"country.mmdb", "geoip.db", "geoip.metadb"}, "mmdb", "MMDB"},
    {{"IP-ASN", "SRC-IP-ASN"}, {"asn.mmdb"}, "asn", "ASN.mmdb"},
};

Result<> fetch(std::string const& url, std::filesystem::path const& file, Wait const& wait) {
    auto const reply = TRY(http::send({.url = url, .redirects = 10}, Wait(wait, longest_download)));
    if (reply.status / 100 != 2) return fail("unexpected status code: {}", reply.status);
    return save_file_atomically(file, reply.body);
}
}  // namespace

Result<> fetch_geo_data(std::string_view rule_type, Value const& config,
                        std::filesystem::path const& folder) {
    auto const data = std::ranges::find_if(
        geo_data, [&](GeoData const& data) { return std::ranges::count(data.rule_types, rule_type) > 0; });
    if (data == geo_data.end()) return {};
    auto const url = text_in(config["geox-url"], data->address);
    if (url.empty()) return {};
    std::error_code ignored;
    for (auto const& entry : std::filesystem::directory_iterator(folder, ignored))
        if (std::ranges::count(data->files, ascii_lower(entry.path().filename().string())) > 0) return {};
    return fetch(url, folder / data->files.back(), Wait())
        .context("can't download {}: Get \"{}\"", data->shown, url);
}

void fetch_page(Value const& config, std::filesystem::path const& folder, Wait const& wait) {
    auto const page = text_in(config, "external-ui"), url = text_in(config, "external-ui-url");
    std::error_code ignored;
    if (page.empty() || url.empty() || std::filesystem::exists(folder / page, ignored)) return;
    auto const archive = folder / "external-ui.zip";
    if (fetch(url, archive, wait)) std::filesystem::create_directories(folder / page, ignored);
    std::filesystem::remove(archive, ignored);
}

}  // namespace tolmo::standin
