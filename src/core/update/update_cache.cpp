#include "core/update/update_cache.h"

#include "base/file_writing.h"
#include "base/files.h"
#include "base/system_error.h"
#include "brask-tolmo-logging/log.h"
#include "data/json.h"
#include "platform/folders.h"
#include "utils/home_entries.h"

namespace tolmo {

using std::filesystem::path;

namespace {

constexpr char package_name[] = "pending_update.bin", meta_name[] = "pending_update.json";

struct UpdateCacheMeta {
    std::string version;
    static constexpr auto fields = std::array{field<&UpdateCacheMeta::version>()};
};

Result<path> update_cache_dir() { return home_path(HomeEntry::UpdateCache); }

// Not flushed: every load checks the signature.
Result<> overwrite(path const& name, std::string_view content) {
    unlink(name.c_str());
    auto file = TRY(create_new_file(name));
    TRY(write_all(file.get(), content));
    return flush_and_close(file, false);
}

Result<UpdateCacheMeta> read_update_cache_meta() {
    return read_json<UpdateCacheMeta>(TRY(read_text(TRY(update_cache_dir()) / meta_name)));
}

Result<std::string> read_usable_package(updater::Updater const& updater, updater::OfferedUpdate const& update,
                                        UpdateCacheMeta const& meta) {
    if (meta.version != update.version) return fail("server offers v{}", update.version);
    auto const file = TRY(update_cache_dir()) / package_name;
    auto package = TRY(read_bytes(file).context("failed to read update cache {}", shown(file)));
    TRY(updater.verify(update, package));
    return package;
}

}  // namespace

Result<> write_update_cache(std::string const& version, std::string_view package) {
    auto const folder = TRY(update_cache_dir());
    auto const file = folder / package_name, temporary = path(file) += ".tmp", meta = folder / meta_name;
    TRY(make_private_folder(folder).context("failed to create update cache directory {}", shown(folder)));
    TRY(overwrite(temporary, package).context("failed to write update cache {}", shown(temporary)));
    if (rename(temporary.c_str(), file.c_str()) != 0)
        return SystemError().context("failed to rename update cache {}", shown(file));
    TRY(overwrite(meta, fmt::format("{{\n  \"version\": {}\n}}", write_json(Value(version))))
            .context("failed to write update metadata {}", shown(meta)));
    log_info(LogCategory::System, "Update cache written: version={}, size={} bytes", version, package.size());
    return {};
}

std::optional<std::string> load_cached_package(updater::Updater const& updater,
                                               updater::OfferedUpdate const& update) {
    if (auto meta = read_update_cache_meta()) {
        auto package = read_usable_package(updater, update, *meta);
        if (package) return package.take();
        log_info(LogCategory::System, "Update cache v{} is unusable: {}, cleaning up", meta->version,
                 package.failure().full());
    }
    clear_update_cache();
    return std::nullopt;
}

void clear_update_cache() {
    auto const folder = update_cache_dir();
    if (!folder || is_missing(*folder)) return;
    std::error_code failed;
    remove_all(*folder, failed);
    if (failed)
        log_warn(LogCategory::System, "Failed to delete update cache {}: {}", shown(*folder),
                 failed.message());
    else
        log_info(LogCategory::System, "Update cache deleted");
}

}  // namespace tolmo
