/*
 * Reports changes of chosen names through inotify watches on their folders. follow() stores each
 * file as the number of its folder's watch and its name, and wait_for_next() looks up events in
 * that set. The watches live as long as the descriptor.
 */
#include <array>
#include <cstring>

#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include "base/system_error.h"
#include "platform/file_changes.h"

namespace tolmo {

Result<FileChanges> FileChanges::follow(std::vector<std::filesystem::path> const& files) {
    FileChanges changes(Descriptor(inotify_init1(IN_CLOEXEC | IN_NONBLOCK)));
    if (!changes.events_) return SystemError();
    for (auto const& file : files) {
        // The folder, since most programs put a new file in the place of the old one.
        int const folder = inotify_add_watch(changes.events_.get(), file.parent_path().c_str(),
                                             IN_MOVED_TO | IN_CLOSE_WRITE | IN_DELETE);
        // Two files in one folder get the same watch number and differ by name.
        if (folder >= 0) changes.watched_.emplace(folder, file.filename());
    }
    return changes;
}

bool FileChanges::wait_for_next(Wait const& wait) {
    alignas(inotify_event) std::array<char, 4096> buffer;
    bool has_changed = false;
    while (!has_changed && wait_ready(events_.get(), POLLIN, wait)) {
        // Reads until the non-blocking descriptor is empty, so a burst of events counts as one
        // change. Events for other names leave the outer loop waiting.
        for (ssize_t size; (size = read(events_.get(), buffer.data(), buffer.size())) > 0;) {
            for (auto const* next = buffer.data(); next < buffer.data() + size;) {
                inotify_event event;
                std::memcpy(&event, next, sizeof event);
                auto const* name = next + sizeof event;
                // After an overflow events are lost, so it counts as a change.
                has_changed |= watched_.contains({event.wd, event.len ? std::string(name) : ""}) ||
                               (event.mask & IN_Q_OVERFLOW);
                next = name + event.len;
            }
        }
    }
    return has_changed;
}

}  // namespace tolmo
