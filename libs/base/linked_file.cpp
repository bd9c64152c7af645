/*
 * Saves a document where its symbolic link leads, so that the link survives; a file that is no
 * link is saved directly.
 */
#include "base/linked_file.h"

#include "base/user_file.h"

namespace tolmo {

using std::filesystem::path;

path behind_links(path file) {
    constexpr int most_links = 40;  // as many as the system follows
    std::error_code error;
    // A relative link counts from the folder it lies in; an absolute one replaces that folder in
    // operator/.
    for (int i = 0; i < most_links && is_symlink(file, error); ++i)
        file = file.parent_path() / read_symlink(file, error);
    return file;
}

Result<> save_behind_link(path const& file, std::string_view content, SaveOptions options) {
    auto const target = behind_links(file);
    if (target == file) return save_file_atomically(file, content, options);
    return replace_user_file(file, options.header, content,
                             [&] { return save_file_atomically(target, content, options); });
}

}  // namespace tolmo
