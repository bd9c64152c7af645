/*
 * Finds the program's folders from the environment, the user database and /proc/self/exe, and
 * makes the private ones. The three roots only compute paths, while runtime_folder() tries up to
 * three places and has closed_folder() create the chosen one and check its owner. The functions
 * about the program itself build on own_program(), and own_program_has_changed() also compares
 * with the path kept from the start.
 */
#include "platform/folders.h"

#include <array>
#include <cstdlib>

#include <pwd.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include "base/files.h"
#include "base/system_error.h"
#include "build_settings.h"

namespace tolmo {

constinit std::string_view const app_name = build_settings::app_name;

namespace {

using std::filesystem::path;

// An absolute path from the environment; others don't count.
std::optional<path> named_by(char const* variable) {
    auto const* value = std::getenv(variable);
    if (!value || *value != '/') return std::nullopt;
    return value;
}

Result<path> home_folder() {
    if (auto home = named_by("HOME")) return *home;
    passwd user = {}, *found = nullptr;
    std::array<char, 4096> texts;
    // A user without an entry gives 0 with `found` null. The entry's texts lie in `texts`, so the
    // path is copied out before that goes.
    if (getpwuid_r(geteuid(), &user, texts.data(), texts.size(), &found) == 0 && found)
        return path(user.pw_dir);
    return fail("the user has no home folder");
}

bool is_ours(path const& folder) {
    struct stat status = {};
    // lstat() doesn't follow a link, so another user's link to a folder of ours doesn't pass as
    // ours.
    return lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

// Not `app_name` itself: the resources of an installed program may have that name in the same folder.
std::string folder_among_data() { return fmt::format("{}-run", app_name); }

// Whether the path of a socket in our folder there isn't too long for the system.
bool is_short(path const& folder) {
    auto const longest = folder / folder_among_data() / "core.sock";
    // sun_path has 108 bytes on Linux, and the smaller-than leaves one for the closing zero: 107
    // characters fit.
    return longest.native().size() < sizeof(sockaddr_un::sun_path);
}

Result<path> closed_folder(path folder) {
    // Also the folders above, if there is no data yet.
    if (mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST)
        TRY(make_private_folder(folder).context("failed to create \"{}\"", folder.string()));
    // In /tmp another user may have been first.
    if (!is_ours(folder)) return fail("\"{}\" isn't a folder of ours", folder.string());
    // mkdir() doesn't change the mode of an existing folder. The owner is checked first because
    // chmod() would follow a link.
    if (chmod(folder.c_str(), 0700) != 0) return SystemError();
    return folder;
}

}  // namespace

Result<path> data_root() {
    if (auto root = named_by("XDG_DATA_HOME")) return *root;
    return TRY(home_folder()) / ".local" / "share";
}

Result<path> config_root() {
    if (auto root = named_by("XDG_CONFIG_HOME")) return *root;
    return TRY(home_folder()) / ".config";
}

Result<path> cache_root() {
    if (auto root = named_by("XDG_CACHE_HOME")) return *root;
    return TRY(home_folder()) / ".cache";
}

Result<path> runtime_folder() {
    // is_short() measures with the longer folder name used among the data, so the shorter one here
    // fits too.
    if (auto session = named_by("XDG_RUNTIME_DIR"); session && is_ours(*session) && is_short(*session))
        return closed_folder(*session / app_name);
    if (auto data = data_root(); data && is_short(*data)) return closed_folder(*data / folder_among_data());
    return closed_folder(fmt::format("/tmp/{}-{}", app_name, geteuid()));
}

Result<path> own_program() {
    std::error_code failed;
    auto const target = std::filesystem::read_symlink("/proc/self/exe", failed);
    if (failed) return SystemError(failed.value());
    // Once an update has replaced the file, the link names the old one, followed by " (deleted)".
    std::string_view name = target.native();
    constexpr std::string_view mark = " (deleted)";
    // A file may really bear such a name, so the mark is cut only if nothing exists there: "/opt/x
    // (deleted)" then becomes "/opt/x".
    if (name.ends_with(mark) && is_missing(target)) name.remove_suffix(mark.size());
    return path(name);
}

static path const first_place = own_program().value_or(path());  // read before main()

bool own_program_has_changed() {
    auto const program = own_program();
    struct stat ours = {}, there = {};
    // stat() through the link reaches the running file even after its deletion, while the path
    // leads to whatever lies there now. If either can't be examined, the answer is no.
    return program && stat("/proc/self/exe", &ours) == 0 && stat(program->c_str(), &there) == 0 &&
           (*program != first_place || ours.st_ino != there.st_ino || ours.st_dev != there.st_dev);
}

bool is_as_old_as_own_program(path const& file) {
    auto const program = own_program();
    struct stat ours = {}, there = {};
    if (!program || stat(program->c_str(), &ours) != 0 || stat(file.c_str(), &there) != 0) return false;
    auto const in_order = [](timespec const& time) { return std::pair(time.tv_sec, time.tv_nsec); };
    // The change time is set when the file is put in place, unlike the modification time that a
    // package keeps. Seconds are compared before nanoseconds, and equal times count as old.
    return in_order(there.st_mtim) <= in_order(ours.st_ctim);
}

Result<path> resource_root() {
    std::error_code failed;
    auto program = TRY(own_program());
    // /usr/bin/x leads to /usr/share followed by the app's name.
    auto installed = program.parent_path().parent_path() / "share" / app_name;
    return std::filesystem::is_directory(installed, failed) ? installed : program.parent_path();
}

Result<> make_private_folder(path const& folder) {
    if (mkdir(folder.c_str(), 0700) == 0) return {};
    // The parent of "/" is "/" itself, which would otherwise recurse without end.
    if (errno == ENOENT && folder.has_parent_path() && folder != folder.parent_path()) {
        TRY(make_private_folder(folder.parent_path()));
        if (mkdir(folder.c_str(), 0700) == 0) return {};
    }
    // Keeps the error of mkdir() before stat() can overwrite errno.
    auto error = SystemError();
    struct stat status = {};
    if (error.code != EEXIST || stat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)) return error;
    // Mode 0755 has 055 in common with 077 and is closed. A folder of another user, such as /tmp
    // above ours, is accepted unchanged.
    if (status.st_uid == geteuid() && (status.st_mode & 077) && chmod(folder.c_str(), 0700) != 0)
        return SystemError();
    return {};
}

}  // namespace tolmo
