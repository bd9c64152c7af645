/*
 * Changes the stored profile list together with the files of its items, and keeps the text that
 * the core last accepted. An edit works on a draft of the list, then the item files are written,
 * then the list is saved; a failure on the way puts the files back from a snapshot. The accepted
 * text lies beside the profile's file under an added extension. Its modification time is set to
 * that of the original, so that comparing file stamps tells whether the two still match.
 */
#include "config/profile_list.h"

#include <fcntl.h>

#include "base/folder.h"
#include "base/linked_file.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "config/profile_items.h"
#include "config/snapshot.h"
#include "utils/dirs.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view accepted_extension = ".accepted";

// Appends to the whole name: "a.yaml" becomes "a.yaml.accepted".
fs::path accepted_file(fs::path file) { return file += accepted_extension; }

std::optional<FileStamp> found_stamp(fs::path const& file) {
    auto const stamp = stamp_of(file);
    return stamp ? std::optional(*stamp) : std::nullopt;
}

// Leads to the opened file itself, even after another one has taken its name.
fs::path path_of(Descriptor const& file) { return fmt::format("/proc/self/fd/{}", file.get()); }

// Their contents needn't stay in memory after that.
Result<> write_new_files(std::vector<PrfItem>& items, ConfigSnapshot& previous) {
    for (auto& item : items) {
        if (!item.file_data) continue;
        if (!item.file) return fail("the file should not be null");
        auto const file = TRY(profile_file_path(*item.file));
        // The old state must be in the snapshot before the write, or there would be nothing to
        // restore. If that fails, the file isn't touched.
        auto written = previous.add(file);
        if (written) written = save_behind_link(file, *item.file_data);
        if (!written) {
            ProfileFileNotWritten const why{item.file->str(), written.failure().full()};
            return retold(written.failure(), why.message()).with(why);
        }
        item.file_data.reset();
    }
    return {};
}

}  // namespace

Result<bool> edit_profiles(Config& config, Wait const& wait,
                           std::function<Result<bool>(IProfiles&)> const& edit) {
    return config.profiles.edit_committed(wait, [&](IProfiles& profiles) -> Result<bool> {
        // A failed edit returns here, before any file has been written.
        bool const must_save = TRY(edit(profiles));
        ConfigSnapshot files;
        // Files are written even if the edit asks for no save of the list.
        auto stored = profiles.items ? write_new_files(*profiles.items, files) : Result<>();
        // Comes after the files, so that the saved list doesn't name an item whose content is
        // still unwritten.
        if (stored && must_save) stored = save_profiles(profiles);
        // All causes in one text, as in ProfileFileNotWritten: the page gets only the outermost text.
        if (!stored && !stored.failure().find<ProfileFileNotWritten>())
            stored = retold(stored.failure(), stored.failure().full());
        if (stored) return must_save;
        // A failed restore is only logged; the caller gets the failure that led to it.
        if (auto restored = files.restore(); !restored) log_failure(LogCategory::Config, restored.failure());
        return stored.failure();
    });
}

Result<> save_committed_profiles(Config& config, Wait const& wait) {
    TRY(edit_profiles(config, wait, [](IProfiles&) -> Result<bool> { return true; }));
    return {};
}

Result<> add_shared_items(Config& config, Wait const& wait) {
    if (!config.profiles.data()->items) {
        log_warn(LogCategory::Config, "Profile items 无法加载，跳过默认项初始化以保留现有配置文件");
        return {};
    }
    TRY(edit_profiles(config, wait, [](IProfiles& profiles) -> Result<bool> {
        bool has_all = true;
        for (auto& item : new_shared_items()) {
            if (profiles.get_item(*item.uid)) continue;
            has_all = false;
            // A list that was lost must not take the user's own content with it.
            if (!is_missing(TRY(profile_file_path(*item.file)))) item.file_data.reset();
            profiles.push_item(item);
        }
        // Asks for a save only if an item was added.
        return !has_all;
    }));
    return {};
}

Result<fs::path> profile_file_path(std::string_view name) {
    TRY(validate_profile_file_name(name));
    return TRY(app_profiles_dir()) / name;
}

Result<std::string> read_profile_file(PrfItem const& item) {
    if (!item.file) return fail("could not find the file");
    auto file = TRY(profile_file_path(*item.file));
    return read_text(file).context("failed to read the file \"{}\"", shown(file));
}

void remove_profile_files(std::vector<Text> const& names) {
    auto const remove = [](std::string const& name) {
        auto file = profile_file_path(name);
        auto removed = file ? remove_file_if_exists(*file) : Result<>(file.failure());
        if (!removed)
            log_warn(LogCategory::Config, "Failed to remove deleted profile file {}: {}",
                     file ? shown(*file) : name, removed.failure().full());
    };
    for (auto const& name : names) {
        remove(name.str());
        // The accepted copy goes too. Most profiles may have none, which is no failure here.
        remove(accepted_file(name.str()).string());
    }
}

CurrentText::CurrentText(IProfiles const& profiles) {
    auto const* item = profiles.current_item();
    // Without a current item or a file name this is an empty path, and all members stay empty.
    auto const file = item && item->file ? profile_file_path(*item->file) : Result<fs::path>(fs::path());
    if (!file || file->empty()) return;
    file_ = *file;
    // Opened once and kept, so that later steps see this file and not a successor. O_NONBLOCK
    // keeps the open from hanging if the name leads to a pipe.
    text_ = Descriptor(open(file_.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    // Taken through the descriptor, since the path could already lead to another file.
    if (text_) stamp_ = found_stamp(path_of(text_));
}

void CurrentText::keep_as_accepted(IRuntime const& built) const {
    auto const text = path_of(text_), kept = accepted_file(file_);
    auto const source = built.sources.find(file_);
    // Goes on only if the build read this very state of the file, the file hasn't changed since,
    // and the kept copy doesn't match it already.
    if (source == built.sources.end() || source->second != stamp_ || found_stamp(text) != stamp_ ||
        found_stamp(kept) == stamp_)
        return;
    std::error_code unknown;
    auto const changed = last_write_time(text, unknown);
    // Not a link: some editors write into the file itself.
    if (auto copied = copy_file_atomically(text, kept, IfTaken::replace); !copied)
        return log_failure(LogCategory::Config, copied.failure());
    // Gives the copy the time of the text. Without it the stamps would differ, and each call would
    // copy again.
    last_write_time(kept, changed, unknown);
    if (found_stamp(text) != stamp_) (void)remove_file_if_exists(kept);  // edited just now
}

std::optional<IProfiles> with_accepted_text(IProfiles profiles) {
    auto* const item = profiles.current ? profiles.edit_item(*profiles.current) : nullptr;
    if (!item || !item->file) return std::nullopt;
    // Read before the next line points the item at the accepted copy. If it can't be read, the
    // accepted text still counts.
    auto const newer = read_profile_file(*item);
    item->file = accepted_file(item->file->str()).string();
    auto const accepted = read_profile_file(*item);
    // With no accepted text, or one equal to the current text, there is nothing else to offer.
    if (!accepted || (newer && *newer == *accepted)) return std::nullopt;
    return profiles;
}

void remove_accepted_texts() {
    auto const folder = app_profiles_dir();
    for (auto const& file : folder ? list_folder(*folder).value_or({}) : std::vector<fs::path>())
        if (file.extension() == accepted_extension) (void)remove_file_if_exists(file);
}

bool is_unchanged_accepted_text(fs::path const& file) {
    auto own = file;
    // Removing the last extension leads back to the profile's own file: "a.yaml.accepted" is
    // compared with "a.yaml".
    return file.extension() == accepted_extension &&
           found_stamp(own.replace_extension()) == found_stamp(file);
}

}  // namespace tolmo
