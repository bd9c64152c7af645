/*
 * Turns pictures named from outside into PNGs of a limited size, and keeps icon files in the data
 * folder. draw_picture takes its bytes from a data address, from SVG text or through
 * download_icon_cache, and draws them under a lock that admits one drawing at a time. A download
 * is written only once its content has passed as an image, and then the cache is trimmed.
 * copy_icon_file needs no Icons object, but shares the name checks and the atomic store. Names are
 * checked before a path is made of them.
 */
#include "feat/icons.h"

#include <algorithm>

#include "base/ascii_lower.h"
#include "base/base64.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/white_space.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-profile/profiles.h"
#include "core/download.h"
#include "http/encoding.h"
#include "platform/digest.h"
#include "platform/folders.h"
#include "platform/image.h"
#include "utils/dirs.h"
#include "utils/subscription_url.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

// 2 << 20 bytes are 2 MiB, which also bounds what a reply takes up in memory.
HttpRequestOptions const icon_request{
    .proxy_kind = RequestProxyKind::System, .timeout_seconds = 30, .max_bytes = 2 << 20};

// Returns the name without white space around it.
Result<std::string_view> validate_icon_file_name(std::string_view name) {
    // The result is a view into the caller's text, which has to outlive it.
    name = trimmed(name);
    if (name.contains("..") || !validate_profile_file_name(name)) return fail("invalid icon cache file name");
    return name;
}

// Lying somewhere below the folder isn't enough: "a/b.png" is refused, as its parent is not the
// folder itself.
Result<fs::path> resolve_icon_cache_path(fs::path const& folder, std::string_view name) {
    auto file = path_inside(folder, name);
    if (!file || file->parent_path() != folder) return fail("invalid icon cache file name");
    return file;
}

std::string icon_text_prefix(std::string_view bytes) {
    if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
    // If there is nothing but white space, find_first_not_of returns npos; the minimum turns that
    // into "remove everything".
    bytes.remove_prefix(std::min(bytes.find_first_not_of("\t\n\f\r "), bytes.size()));
    return ascii_lower(bytes.substr(0, 2048));
}

// Of "data:image/svg+xml;base64,PHN2Zy…". As in a browser, the padding may be missing.
std::string content_of_data_address(std::string_view address) {
    // Without a comma both positions end up at the end of the address, and the content is empty.
    auto const comma = std::min(address.find(','), address.size());
    auto content = http::percent_decode(address.substr(std::min(comma + 1, address.size())));
    if (!ascii_lower(address.substr(0, comma)).ends_with(";base64")) return content;
    // White space has to go first, as the padding is worked out from the length.
    std::erase_if(content, [](char c) { return std::string_view(" \t\r\n").contains(c); });
    // Rounds up to a multiple of four: "PHN2Zy" has 6 characters, (6 + 3) / 4 * 4 is 8, so "==" is
    // added. A length of 8 stays 8.
    content.resize((content.size() + 3) / 4 * 4, '=');
    return from_base64(content).value_or("");
}

// The page gets only the outermost text of a failure.
Result<> store_icon(fs::path const& file, std::string_view bytes) {
    auto stored = make_private_folder(file.parent_path());
    if (stored) stored = save_file_atomically(file, bytes);
    if (!stored) return retold(stored.failure(), stored.failure().full());
    return {};
}

// A profile can name other icons at each update.
void remove_oldest_icons(fs::path const& cache) {
    // The limit is 50 MiB. As each file counts for at least 4096 bytes, no more than 12800 stay,
    // however small they are.
    constexpr std::uintmax_t most_bytes = 50 << 20, least_for_each = 4096;
    std::error_code unknown;
    std::vector<std::pair<fs::file_time_type, fs::path>> icons;
    for (auto const& file : list_folder(cache).value_or({}))
        icons.emplace_back(last_write_time(file, unknown), file);
    // Newest first, so the sum below reaches its limit at the older ones. It never falls, so once
    // it is exceeded all the remaining files go.
    std::ranges::sort(icons, std::greater());
    std::uintmax_t bytes = 0;
    for (auto const& [_, file] : icons) {
        auto const size = file_size(file, unknown);
        bytes += std::max(unknown ? 0 : size, least_for_each);
        if (bytes > most_bytes) fs::remove(file, unknown);
    }
}

}  // namespace

Result<Payload> Icons::draw_picture(Wait const& wait, std::string const& source, std::uint16_t least,
                                    std::uint16_t most) {
    auto const text = trimmed(source);
    std::string picture(text);
    // Whatever is neither a data address nor starts with '<' is taken for a web address. It is
    // cached under the SHA-256 of its text, which is a plain file name and the same at each call.
    if (ascii_lower(text.substr(0, 5)) == "data:")
        picture = content_of_data_address(text);
    else if (!text.starts_with('<'))
        picture = TRY(read_bytes(TRY(download_icon_cache(wait, picture, sha256_hex(text)))));
    auto drawn = draw(picture, least, most, wait);
    if (drawn) return Payload{*std::move(drawn), true};
    // An ended wait says nothing about the picture, so it is passed on as a failure instead of an
    // empty picture.
    if (wait.ended()) return wait.failure();
    log_debug(LogCategory::Cmd, "a picture isn't shown: {}", drawn.failure().message());
    return Payload{"", true};
}

Result<std::string> Icons::draw(std::string_view picture, int least, int most, Wait const& wait) {
    auto const held = TRY(drawing_.lock(wait));
    // std::clamp needs its lower bound not to exceed the upper, hence `most` comes first: 4000 to
    // 3000 becomes 2048 to 2048, and 0 to 0 becomes 1 to 1.
    int const limit = std::clamp(most, 1, 2048);
    return tolmo::draw_picture(picture, std::clamp(least, 1, limit), limit, wait);
}

// Text is judged by its beginning: after an XML or doctype line "<svg" must follow within the
// first 2048 bytes, and other markup, such as an HTML error page, is refused. The rest has to
// survive a trial drawing of at most 16 pixels.
bool Icons::is_valid_icon_content(std::string_view bytes, Wait const& wait) {
    auto const text = icon_text_prefix(bytes);
    if (text.starts_with("<?xml") || text.starts_with("<!doctype svg")) return text.contains("<svg");
    if (text.starts_with('<')) return text.starts_with("<svg");
    return draw(bytes, 1, 16, wait).ok();
}

Result<std::string> Icons::download_icon_cache(Wait const& wait, std::string const& url,
                                               std::string const& name) {
    auto const file =
        TRY(resolve_icon_cache_path(TRY(app_icons_dir()) / "cache", TRY(validate_icon_file_name(name))));
    // `url` isn't compared with what the file was loaded from, so callers need a name that stands
    // for one address.
    if (!is_missing(file)) return shown(file);
    auto const reply = downloader_.http_get_raw(url, icon_request, wait);
    if (!reply) return retold(reply.failure(), reply.failure().full());
    if (!is_valid_icon_content(reply->body, wait))
        return fail("Downloaded content is not a valid image: {}", mask_subscription_url(url));
    TRY(store_icon(file, reply->body));
    remove_oldest_icons(file.parent_path());
    return shown(file);
}

Result<std::string> copy_icon_file(Wait const&, std::string const& path, IconInfo const& icon_info) {
    auto const name = TRY(validate_icon_file_name(icon_info.name));
    auto const current = TRY(validate_icon_file_name(icon_info.current_t));
    std::optional<std::string_view> previous;
    if (!is_blank(icon_info.previous_t)) previous = TRY(validate_icon_file_name(icon_info.previous_t));

    auto const folder = TRY(app_icons_dir());
    auto const pick = [&](std::string_view stamp, std::string_view extension) {
        return resolve_icon_cache_path(folder, fmt::format("{}-{}{}", name, stamp, extension));
    };
    fs::path const source(path);
    // With the name "tray", the stamp "2" and the source "a.png" this gives "tray-2.png"; a source
    // without extension gives "tray-2.ico".
    auto const target = TRY(pick(current, source.has_extension() ? shown(source.extension()) : ".ico"));
    // A device or a pipe could be read for ever.
    if (std::error_code unknown; !is_regular_file(source, unknown)) return fail("file not found");
    log_debug(LogCategory::Cmd, "copying icon file: {} -> {}", path, shown(target));
    auto const bytes = TRY(read_bytes(source));
    // The decoded image is dropped; only success counts. It comes before the store, so a file that
    // is no image leaves the previous pick in place.
    TRY(decode_image(bytes));
    TRY(store_icon(target, bytes));

    // The previous pick may have had another extension, so both are tried. The comparison keeps
    // the new file when both stamps are equal, and a failed removal doesn't fail the copy.
    if (previous)
        for (auto const* extension : {".png", ".ico"})
            if (auto const old = TRY(pick(*previous, extension)); old != target)
                (void)remove_file_if_exists(old);
    return shown(target);
}

}  // namespace tolmo
