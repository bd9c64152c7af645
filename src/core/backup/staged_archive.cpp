/*
 * Restores a backup in two stages. unpack() extracts the ZIP file into a scratch folder, reads its
 * documents and compares its names with what the data folder holds, so that a bad archive fails
 * before anything is replaced. put_in_place() then brings the files to their destinations.
 * extract() fills folders_ and files_ with relative names, from which the later steps work. The
 * base config and the settings are kept in parsed form, and put_in_place() leaves their files out.
 */
#include "core/backup/staged_archive.h"

#include "base/files.h"
#include "base/linked_file.h"
#include "base/mask.h"
#include "base/system_error.h"
#include "base/utf8.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "config/layer_files.h"
#include "core/backup/archive.h"
#include "platform/folders.h"
#include "utils/home_entries.h"
#include "zip/reader.h"

namespace tolmo {

using std::filesystem::path;

namespace {

Result<> check_entries(std::vector<zip::Entry> const& entries) {
    // Taking each size from the room left, instead of adding them up, can't overflow. Of 1 GiB, an
    // entry of 600 MiB leaves 424 MiB, so a second one of 600 MiB fails.
    std::uint64_t room = largest_backup;
    for (auto const& entry : entries) {
        if (entry.kind == zip::Entry::Kind::special)
            return fail("\"{}\" is a link or a device", repair_utf8(entry.name));
        if (entry.size > room) return fail("the archive unpacks to more than 1 GiB");
        room -= entry.size;
    }
    return {};
}

// The program's keys, locks, caches, logs, installer and other backups. A backup never holds them, but a ZIP
// file of the whole data folder does.
bool is_state_of_this_machine(path const& top_name) {
    using enum HomeEntry;
    // A top name that parse() doesn't know isn't counted as state, so such files are restored.
    auto const entry = parse<HomeEntry>(top_name.native());
    return entry &&
           std::ranges::count(std::array{BaseConfig, Settings, ProfileList, DnsConfig, Profiles, Icons},
                              *entry) == 0;
}

bool is_document(path const& name) {
    using enum HomeEntry;
    return std::ranges::any_of(std::array{BaseConfig, Settings, ProfileList, DnsConfig},
                               [&](HomeEntry document) { return name == text_of(document); });
}

// A link in the place of the profiles' folder doesn't count: a backup reads through it too.
bool passes_a_link(path const& home, path const& folder) {
    path so_far;
    // For "a/b" this looks at "a" and then at "a/b", so a link at any level is found.
    for (auto const& part : folder) {
        so_far /= part;
        if (std::error_code unknown;
            so_far != text_of(HomeEntry::Profiles) && is_symlink(home / so_far, unknown))
            return true;
    }
    return false;
}

bool is_same_place(path const& a, path const& b) {
    std::error_code failed;
    // weakly_canonical() resolves links and also takes a path whose end doesn't exist yet. An
    // empty result means failure, and two failures must not count as the same place.
    auto const resolved = weakly_canonical(absolute(a, failed), failed);
    return !resolved.empty() && resolved == weakly_canonical(absolute(b, failed), failed);
}

// Profile files come first and the list of profiles last, so that the new list doesn't name files
// that are yet to be put there.
int order_of(path const& name) {
    if (*name.begin() == text_of(HomeEntry::Profiles)) return 0;
    return name == text_of(HomeEntry::ProfileList) ? 2 : 1;
}

}  // namespace

Result<StagedArchive> StagedArchive::unpack(path const& archive, Wait const& wait) {
    // The scratch folder belongs to staged, so it is removed on each failure below.
    StagedArchive staged(TRY(ScratchFolder::create()));
    if (auto extracted = staged.extract(archive, wait); !extracted) {
        auto const& failure = extracted.failure();
        // A system error, such as a full disk, says nothing about the archive and is passed on as
        // it is.
        return failure.find<SystemError>() ? failure : known_as(FaultKind::BackupDamaged, failure);
    }
    // A reader's failure may quote the document, and so a subscription's address.
    if (auto read = staged.read_documents(); !read)
        return Failure(mask_urls_in_text(read.failure().full())).with(Fault{FaultKind::BackupDamaged});
    TRY(staged.check_destinations());
    return staged;
}

Result<> StagedArchive::extract(path const& archive, Wait const& wait) {
    auto const reader = TRY(zip::Reader::open(archive));
    // Judges all entries by their stated kinds and sizes before the first one is written.
    TRY(check_entries(reader.entries()));
    std::set<path> left_out;
    for (auto const& entry : reader.entries()) {
        if (wait.ended()) return wait.failure();
        bool const is_folder = entry.kind == zip::Entry::Kind::folder;
        if (is_folder && entry.name == "./") continue;
        // A name that path_inside() refuses fails the whole archive; the entry is not just
        // skipped.
        auto const name = TRY(path_inside("", entry.name));
        if (auto const top = *name.begin(); is_state_of_this_machine(top)) {
            // Warns once for each top name, however many entries lie below it.
            if (left_out.insert(top).second)
                log_warn(LogCategory::Backup, "The archive's \"{}\" is not restored", shown(top));
            continue;
        }
        // An archive need not list its folders: "profiles/a.yaml" alone is enough to have
        // "profiles" made.
        auto const folder = is_folder ? name : name.parent_path();
        if (!folder.empty() && folders_.insert(folder).second)
            TRY(make_private_folder(folder_.path() / folder));
        if (is_folder) continue;

        if (!files_.insert(name).second) return fail("the archive holds \"{}\" twice", shown(name));
        // read_documents() holds these in memory as a whole, so their size is limited before they
        // are unpacked.
        if (is_document(name) && entry.size > largest_document)
            return fail("the archive's {} is too large", shown(name));
        auto file = TRY(create_new_file(folder_.path() / name));
        // The wait is checked at each piece, so that a large entry can be given up halfway.
        TRY(reader.extract(entry, [&](std::string_view piece) -> Result<> {
            return wait.ended() ? wait.failure() : write_all(file.get(), piece);
        }));
        TRY(flush_and_close(file));
    }
    return {};
}

Result<> StagedArchive::read_documents() {
    // As one that was unpacked and packed again together with its folder.
    if (std::ranges::none_of(std::array{HomeEntry::BaseConfig, HomeEntry::ProfileList, HomeEntry::Settings},
                             [&](auto const document) { return files_.contains(text_of(document)); }))
        return fail("the archive has none of the program's documents at its top");
    auto check = [&](HomeEntry document, std::function<Result<>(std::string_view)> const& read) -> Result<> {
        auto const name = text_of(document);
        // A missing document is no failure here, since one of the three above is enough.
        if (!files_.contains(name)) return {};
        auto text = read_bytes(folder_.path() / name);
        if (text) TRY(require_readable_size(name, *text));
        return (text ? read(*text) : text.failure()).context("the archive's {} is unreadable", name);
    };
    // Of what is only partly readable, the user is told when it has been loaded.
    std::vector<LostValue> lost;
    TRY(check(HomeEntry::BaseConfig, [&](std::string_view text) -> Result<> {
        core_config_ = TRY(parse_core_config(text, lost));
        return {};
    }));
    TRY(check(HomeEntry::ProfileList, [&](std::string_view text) -> Result<> {
        look_for_missing_files(TRY(read_yaml_leniently<IProfiles>(text, lost)));
        return {};
    }));
    // WebDAV values in an archive were encrypted with another machine's key.
    TRY(check(HomeEntry::Settings, [&](std::string_view text) -> Result<> {
        // Cutting out the WebDAV keys and parsing the rest can both lose entries, and both note
        // them in lost_settings_.
        settings_ = TRY(
            read_yaml_leniently<ITolmo>(TRY(settings_without_webdav(text, lost_settings_)), lost_settings_));
        return {};
    }));
    return {};
}

// Only collects what is missing, as "name (file)" or the file alone if the profile has no name;
// the archive is still accepted. Items without a file are passed over.
void StagedArchive::look_for_missing_files(IProfiles const& profiles) {
    for (auto const& item : profiles.items.value_or(std::vector<PrfItem>()))
        if (item.file && !files_.contains(path(text_of(HomeEntry::Profiles)) / item.file->str()))
            missing_files_.push_back(item.name ? fmt::format("{} ({})", *item.name, *item.file)
                                               : item.file->str());
}

// A file in a folder's place, or the other way round, would stop the restore halfway.
Result<> StagedArchive::check_destinations() const {
    auto const home = TRY(app_home_dir());
    auto check = [&](path const& name, bool is_folder) -> Result<> {
        std::error_code error;
        // A destination that doesn't exist yet fits. The error not_a_directory means that a parent
        // is a file here, as when "icons" is a file and the archive has "icons/a.png".
        auto const there = status(home / name, error);
        if (error == std::errc::not_a_directory || (exists(there) && is_directory(there) != is_folder))
            return fail("the archive's \"{}\" doesn't fit what has that name here", shown(name));
        return {};
    };
    // The parent folder of each file is in folders_ too, so this also covers the way to the files.
    for (auto const& name : folders_) {
        if (passes_a_link(home, name)) return fail("the archive's \"{}\" leads through a link", shown(name));
        TRY(check(name, true));
    }
    for (auto const& name : files_) TRY(check(name, false));
    return {};
}

Result<> StagedArchive::put_in_place(path const& startup_script) const {
    auto const home = TRY(app_home_dir());
    // The folders must exist before files are moved into them.
    for (auto const& name : folders_) TRY(make_private_folder(home / name));

    std::vector<path> names(files_.begin(), files_.end());
    // These two were read into core_config_ and settings_, so their files are not copied over the
    // present ones.
    for (auto const document : {HomeEntry::BaseConfig, HomeEntry::Settings})
        std::erase(names, text_of(document));
    std::ranges::stable_sort(names, {}, order_of);
    for (auto const& name : names) {
        // An empty startup_script means that there is none to spare. Comparing resolved places
        // also finds a script that is reached through a link.
        if (!startup_script.empty() && is_same_place(startup_script, home / name)) {
            log_warn(LogCategory::Backup, "The archive's \"{}\" is not restored: it is the start-up script",
                     shown(name));
            continue;
        }
        auto const staged = folder_.path() / name;
        // Documents are read and saved anew, while other files are moved out of the scratch
        // folder, so a second call would no longer find those.
        if (is_document(name))
            TRY(save_behind_link(home / name, TRY(read_bytes(staged))));
        else
            TRY(move_file(staged, behind_links(home / name)));
    }
    return {};
}

}  // namespace tolmo
