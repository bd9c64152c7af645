// Documents that this program keeps and its user may edit by hand, such as "profiles.yaml".
//
//     WatchedFile const watched(file, [](auto const& copy) { tell_the_user(file, copy); });
//     auto text = TRY(read_text(file));
//     accept_content(file, text);       // else: set_aside_before_saving(file) and set_aside(file, "unreadable")
//
// From the first of these calls on, save_file_atomically replaces only what the program has accepted or saved there.
// Anything else that it finds is first set aside, as "<name>.changed-<time>"; see also base/files.h.
#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

// The program knows all that this content says.
void accept_content(std::filesystem::path const& file, std::string_view content);
// The program doesn't know what the file says. The next save over it keeps a copy, unless there is one already.
void set_aside_before_saving(std::filesystem::path const& file);
// Whether the file holds what the next save would set aside.
bool is_to_be_set_aside(std::filesystem::path const& file);

struct SetAside {
    std::filesystem::path copy;
    bool is_new;  // false if there was a copy with this content already
};
// Copies the file to "<name>.<why>-<time>" beside it. What can't be read, or is no regular file, is moved there.
Result<SetAside> set_aside(std::filesystem::path const& file, std::string_view why);

// Calls back when a save has set something aside, on the thread of that save.
class WatchedFile {
public:
    using Callback = std::function<void(std::filesystem::path const& copy)>;

    WatchedFile(Result<std::filesystem::path> const& file, Callback on_change);
    ~WatchedFile();
    WatchedFile(WatchedFile const&) = delete;

private:
    std::filesystem::path const file_;
};

// For save_file_atomically: `replace` puts this content, in two parts, in the file's place.
Result<> replace_user_file(std::filesystem::path const& file, std::string_view header,
                           std::string_view content, std::function<Result<>()> const& replace);

}  // namespace tolmo
