/*
 * Holds the bytes of files in memory and writes them back on demand. Absence is recorded as well
 * as content, so restoring removes a file that wasn't there before and rewrites one that has
 * changed.
 */
#include "config/snapshot.h"

#include <fmt/ranges.h>

#include "base/linked_file.h"
#include "base/system_error.h"
#include "base/user_file.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

using std::filesystem::path;

// Only ENOENT counts as absence; a directory or a lack of permission is a failure.
Result<std::optional<std::string>> read_if_there(path const& file) {
    auto content = read_bytes(file);
    if (content) return std::optional(content.take());
    if (is_system_error(content.failure(), ENOENT)) return std::nullopt;
    return content.failure();
}

Result<> put_back(path const& file, std::optional<std::string> const& content) {
    if (!content) return remove_file_if_exists(file);
    // Equal content is not written again. If the present file can't be read, the write is tried
    // all the same.
    if (auto now = read_if_there(file); now && *now == content) return {};
    return save_behind_link(file, *content);
}

}  // namespace

Result<> ConfigSnapshot::add(path const& file) {
    auto content = TRY(read_if_there(file).context("failed to snapshot {}", shown(file)));
    entries_.push_back({file, std::move(content), is_to_be_set_aside(file)});
    return {};
}

Result<> ConfigSnapshot::restore() const {
    std::vector<std::string> problems;
    for (auto const& entry : entries_) {
        if (auto restored = put_back(entry.file, entry.content); !restored)
            problems.push_back(fmt::format("{}: {}", shown(entry.file), restored.failure().full()));
        else if (entry.is_foreign)
            set_aside_before_saving(entry.file);
    }
    if (problems.empty()) return {};
    return fail("{}", fmt::join(problems, "; "));
}

}  // namespace tolmo
