// What was made of files, for as long as they stay as they were.
#pragma once

#include <filesystem>
#include <map>
#include <mutex>

#include "base/files.h"

namespace tolmo {

// T is cheap to copy. Several threads may use one cache; two that miss the same file both read it.
template <class T>
class FileCache {
public:
    // Before it holds more than `limit` files, it forgets them all.
    explicit FileCache(std::size_t limit) : limit_(limit) {}

    // What `read(file)` returned when the file last had this size and time of change.
    template <class Read>
    Result<T> get(std::filesystem::path const& file, Read read) {
        auto stamp = TRY(stamp_of(file));
        {
            std::lock_guard guard(mutex_);
            auto known = files_.find(file);
            if (known != files_.end() && known->second.stamp == stamp) return known->second.value;
        }
        T value = TRY(read(file));
        std::lock_guard guard(mutex_);
        if (files_.size() >= limit_ && !files_.contains(file)) files_.clear();
        files_.insert_or_assign(file, Known{stamp, value});
        return value;
    }

private:
    struct Known {
        FileStamp stamp;
        T value;
    };

    std::size_t const limit_;
    std::mutex mutex_;
    std::map<std::filesystem::path, Known> files_;
};

}  // namespace tolmo
