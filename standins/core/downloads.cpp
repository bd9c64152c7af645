/*
 * Fetches geo data and the dashboard's page over HTTP and keeps them as files in the core's
 * folder. Both go through fetch(), which saves a body only if its status is 2xx. fetch_geo_data()
 * and fetch_page() download only if nothing usable is there, while replace_page() downloads
 * whenever an address is set; fetch_page() hands over to it. show_page() reads what they have
 * stored and downloads nothing.
 */
#include "standins/core/downloads.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder.h"
#include "http/client.h"
#include "standins/core/config.h"
#include "standins/core/output.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
constexpr auto longest_download = 90s;

struct GeoData {
    std::vector<std::string_view> rule_types;
    std::vector<std::string_view> files;  // any of them, in any case; the last is the one that is made
    std::string_view address, shown;      // `address` is a key of "geox-url"
    std::string_view rule;
};
std::vector<GeoData> const geo_data{
    {{"GEOSITE"}, {"geosite.dat"}, "geosite", "GeoSite.dat", "GeoSite"},
    {{"GEOIP", "SRC-GEOIP"}, {"country.mmdb", "geoip.db", "geoip.metadb"}, "mmdb", "MMDB", "GeoIP"},
    {{"IP-ASN", "SRC-IP-ASN"}, {"asn.mmdb"}, "asn", "ASN.mmdb", "ASN"},
};

Result<> fetch(std::string const& url, std::filesystem::path const& file, Wait const& wait) {
    auto const reply = TRY(http::send({.url = url, .redirects = 10}, Wait(wait, longest_download)));
    // Whole-number division: 204 / 100 is 2 and passes, 304 / 100 is 3 and fails.
    if (reply.status / 100 != 2) return fail("unexpected status code: {}", reply.status);
    return save_file_atomically(file, reply.body);
}
}  // namespace

Result<> fetch_geo_data(std::string_view rule_type, Value const& config,
                        std::filesystem::path const& folder) {
    auto const data = std::ranges::find_if(
        geo_data, [&](GeoData const& data) { return std::ranges::count(data.rule_types, rule_type) > 0; });
    // A rule type that needs no data counts as success, and so does a configuration without an
    // address, even if the file is absent.
    if (data == geo_data.end()) return {};
    auto const url = text_in(config["geox-url"], data->address);
    if (url.empty()) return {};
    std::error_code ignored;
    auto files = list_folder(folder).value_or({});
    std::erase_if(files, [&](std::filesystem::path const& file) {
        return std::ranges::count(data->files, ascii_lower(file.filename().string())) == 0;
    });
    // The core reads the entries of "CN", and gets the file anew if it can't. Here, a zero stands for damage.
    auto const is_damaged = [](std::filesystem::path const& file) {
        // A file that can't be read counts as empty here, and so as undamaged.
        return read_bytes(file).value_or("").contains('\0');
    };
    if (!files.empty()) {
        // With several files the first by name counts, so country.mmdb goes before geoip.metadb.
        // Only GeoSite data is checked for damage.
        auto const& file = std::ranges::min(files);
        if (data->rule != "GeoSite" || !is_damaged(file)) return {};
        std::filesystem::remove(file, ignored);
    }
    // Saved under the last name of the list: for GEOIP that is geoip.metadb, though country.mmdb
    // would have done as well.
    auto const fetched = fetch(url, folder / data->files.back(), Wait())
                             .context("can't download {}: Get \"{}\"", data->shown, url);
    if (!fetched) {
        auto const error = fmt::format("can't initial {}: {}", data->rule, fetched.failure().full());
        fmt::print("{}\n", log_line("error", error));
        // Output to a pipe is buffered, so without this the line would appear late.
        std::fflush(stdout);
    }
    return fetched;
}

void fetch_page(Value const& config, std::filesystem::path const& folder, Wait const& wait) {
    auto const page = text_in(config, "external-ui");
    if (page.empty() ||
        !list_folder(folder / page / text_in(config, "external-ui-name")).value_or({}).empty())
        return;
    (void)replace_page(config, folder, wait).ok();
}

Result<> replace_page(Value const& config, std::filesystem::path const& folder, Wait const& wait) {
    auto const url = text_in(config, "external-ui-url");
    if (url.empty()) return {};
    auto const place = folder / text_in(config, "external-ui") / text_in(config, "external-ui-name");
    auto const download = folder / "downloadUI.tmp";
    // Before anything is removed, so a failed download leaves the old page in place.
    TRY(fetch(url, download, wait));
    std::error_code ignored;
    std::filesystem::remove_all(place, ignored);
    // Renaming needs the target's folder, which the line above has just removed.
    std::filesystem::create_directories(place, ignored);
    std::filesystem::rename(download, place / "index.html", ignored);
    return {};
}

std::string show_page(Value const& config, std::filesystem::path const& folder, std::string const& name) {
    auto const place = folder / text_in(config, "external-ui") / name;
    // Without an index.html the folder's files are listed as links; a folder that doesn't exist
    // gives an empty list.
    if (auto page = read_bytes(place / "index.html")) return page.take();
    std::string list = "<pre>\n";
    for (auto const& file : list_folder(place).value_or({}))
        list += fmt::format("<a href=\"{0}\">{0}</a>\n", file.filename().string());
    return list + "</pre>\n";
}

}  // namespace tolmo::standin
