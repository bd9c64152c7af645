#include "base/user_file.h"

#include <map>
#include <mutex>

#include <fmt/chrono.h>

#include "base/files.h"
#include "base/folder.h"
#include "base/unix_time.h"

namespace tolmo {

namespace {

using std::filesystem::path;

struct Document {
    std::optional<std::size_t> accepted;  // hash of the content; none if the file holds something else
    WatchedFile::Callback on_change;
};

std::recursive_mutex mutex;  // a document behind a link is saved within a save of the link
std::map<path, Document> documents;

std::size_t hash_of(std::string_view content) { return std::hash<std::string_view>()(content); }

// A folder in the file's place holds nothing that a save could replace: it makes the save fail. Nor does a link that leads
// nowhere.
bool is_foreign(path const& file, Document const& document) {
    std::error_code hidden;
    auto const found = status(file, hidden);
    if (found.type() == std::filesystem::file_type::not_found || is_directory(found)) return false;
    auto const content = read_bytes(file);
    return !content || document.accepted != hash_of(*content);
}

bool is_copy_of(path const& file, path const& other) {
    auto const name = other.filename().string(), start = file.filename().string() + ".";
    return name.starts_with(start) && !name.starts_with(start + "tmp-");
}

}  // namespace

void accept_content(path const& file, std::string_view content) {
    std::lock_guard guard(mutex);
    documents[file].accepted = hash_of(content);
}

void set_aside_before_saving(path const& file) {
    std::lock_guard guard(mutex);
    documents[file].accepted.reset();
}

bool is_to_be_set_aside(path const& file) {
    std::lock_guard guard(mutex);
    auto const found = documents.find(file);
    return found != documents.end() && is_foreign(file, found->second);
}

Result<SetAside> set_aside(path const& file, std::string_view why) {
    auto const content = read_bytes(file);
    // A link is the user's own, and what it leads to may be back later, like a drive.
    std::error_code unknown;
    if (!content && is_symlink(file, unknown)) return content.failure();
    if (content)
        for (auto const& other : list_folder(file.parent_path()).value_or({}))
            if (is_copy_of(file, other) && read_bytes(other).value_or("") == *content)
                return SetAside{other, false};

    auto const suffix = fmt::format(".{}-{:%Y%m%d-%H%M%S}", why, local_time());
    auto copy = file;
    copy += suffix;
    for (int number = 2; !is_missing(copy); ++number) {
        copy = file;
        copy += fmt::format("{}-{}", suffix, number);
    }
    std::error_code error;
    if (!content) rename(file, copy, error);
    auto kept = content ? copy_file_atomically(file, copy, IfTaken::replace)
                : error ? Result<>(fail("{}", error.message()))
                        : Result<>();
    TRY(std::move(kept).context("failed to set aside the file \"{}\"", shown(file)));
    return SetAside{copy, true};
}

WatchedFile::WatchedFile(Result<path> const& file, Callback on_change) : file_(file ? *file : path()) {
    std::lock_guard guard(mutex);
    documents[file_].on_change = std::move(on_change);
}

WatchedFile::~WatchedFile() {
    std::lock_guard guard(mutex);
    documents.erase(file_);
}

Result<> replace_user_file(path const& file, std::string_view header, std::string_view content,
                           std::function<Result<>()> const& replace) {
    std::unique_lock lock(mutex);
    auto const found = documents.find(file);
    if (found == documents.end()) {
        lock.unlock();
        return replace();
    }
    // The mutex is held until the new content is accepted, or another save would take it for a foreign one.
    auto& [accepted, on_change] = found->second;
    SetAside aside{.is_new = false};
    if (is_foreign(file, found->second)) aside = TRY(set_aside(file, "changed"));
    TRY(replace());
    accepted = hash_of(header.empty() ? std::string(content) : fmt::format("{}\n\n{}", header, content));
    auto const tell = aside.is_new ? on_change : nullptr;
    lock.unlock();
    if (tell) tell(aside.copy);
    return {};
}

}  // namespace tolmo
