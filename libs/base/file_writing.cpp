/*
 * Creates, fills and closes files through raw descriptors, turning failed system calls into
 * failures.
 */
#include "base/file_writing.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/system_error.h"

namespace tolmo {

Result<Descriptor> create_new_file(std::filesystem::path const& name, bool executable) {
    Descriptor file(open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, executable ? 0700 : 0600));
    if (file) return file;
    Failure const why = SystemError();
    return is_system_error(why, EEXIST) ? why : why.with(NoNewFile{name.parent_path()});
}

Result<> write_all(int file, std::string_view content) {
    while (!content.empty()) {
        // write() may take only part of the content; the rest goes into the next round, as after a
        // signal (EINTR).
        auto count = write(file, content.data(), content.size());
        if (count < 0 && errno != EINTR) return SystemError();
        if (count > 0) content.remove_prefix(count);
    }
    return {};
}

Result<> flush_and_close(Descriptor& file, bool lasting) {
    if (lasting && fsync(file.get()) != 0) return SystemError();
    // Released first, so that the Descriptor doesn't close the number again, even if close()
    // fails.
    if (::close(file.release()) != 0) return SystemError();
    return {};
}

}  // namespace tolmo
