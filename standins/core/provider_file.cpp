/*
 * Finds a provider's list and remembers when it was last loaded. The constructor settles the kind,
 * the path and the first time from the configuration; update() downloads the list into the file or
 * checks that the file exists, and text() reads that file at each call. An update that fails
 * returns before it touches the time or the figures, so the former ones stay.
 */
#include "standins/core/provider_file.h"

#include <cstdlib>

#include "base/files.h"
#include "http/client.h"
#include "http/status.h"
#include "standins/core/config.h"

namespace tolmo::standin {

namespace {
// "upload=1; download=2; total=3; expire=4"
Value figures_in(std::string_view header) {
    Mapping figures{{"Upload", 0}, {"Download", 0}, {"Total", 0}, {"Expire", 0}};
    for (auto [name, value] : figures.edit()) {
        auto key = name.text()->str() + "=";
        key[0] = static_cast<char>(std::tolower(key[0]));
        auto at = header.find(key);
        // The number ends at the first character that isn't a digit: "total=3; expire=4" gives 3
        // for "Total". A key that isn't there keeps its 0.
        if (at != header.npos) value = std::strtoll(header.data() + at + key.size(), nullptr, 10);
    }
    return figures;
}
}  // namespace

ProviderFile::ProviderFile(Value const& config, std::filesystem::path const& folder)
    : url_(text_in(config, "url")), payload_(list_in(config, "payload")) {
    auto type = text_in(config, "type");
    vehicle_ = type == "http"         ? "HTTP"
               : type == "inline"     ? "Inline"
               : type == "compatible" ? "Compatible"
                                      : "File";
    auto path = text_in(config, "path");
    // Without a path the file is named after a hash of the address, so providers with the same
    // address get the same file.
    if (path.empty()) path = fmt::format("providers/{:016x}", std::hash<std::string>()(url_));
    file_ = file_in(folder, path).value_or({});
    // An inline list counts as loaded from the start. Otherwise the file's own time serves, and
    // there is none while the file is absent.
    if (vehicle_ == "Inline")
        updated_at_ = std::chrono::system_clock::now();
    else if (auto stamp = stamp_of(file_); stamp && vehicle_ != "Compatible")
        updated_at_ = TimePoint(std::chrono::nanoseconds(stamp->changed));
}

Result<> ProviderFile::update(Wait const& wait) {
    if (vehicle_ == "Compatible") return {};
    if (vehicle_ == "File") TRY(stamp_of(file_).context("stat {}", file_.string()));
    if (vehicle_ == "HTTP") {
        Wait limit(wait, std::chrono::seconds(20));
        auto reply = TRY(http::send({.url = url_, .redirects = 10}, limit));
        if (reply.status / 100 != 2) return fail("{}", http::status_text(reply.status));
        // The error can be ignored because the save below fails without the folder.
        std::error_code ignored;
        std::filesystem::create_directories(file_.parent_path(), ignored);
        TRY(save_file_atomically(file_, reply.body));
        if (auto const* header = http::find(reply.headers, "subscription-userinfo"))
            figures_ = figures_in(*header);
    }
    updated_at_ = std::chrono::system_clock::now();
    return {};
}

std::string ProviderFile::text() const { return read_bytes(file_).value_or({}); }

}  // namespace tolmo::standin
