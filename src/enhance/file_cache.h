// Caches the parsed content of files until their size or modification time changes.
//
//     FileCache<std::string> texts{100};
//     auto const text = TRY(texts.get(file, read_text));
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
    // The cache is cleared when it would exceed `limit` files.
    explicit FileCache(std::size_t limit) : limit_(limit) {}

    // Returns `read(file)`, from the cache if the file is unchanged. Failures are not cached.
    template <class Read>
    Result<T> get(std::filesystem::path const& file, Read read) {
        auto const stamp = stamp_of(file);
        if (!stamp) return read(file);  // the reader's error names the file
        {
            std::lock_guard guard(mutex_);
            auto known = files_.find(file);
            if (known != files_.end() && known->second.stamp == *stamp) return known->second.value;
        }
        T value = TRY(read(file));
        std::lock_guard guard(mutex_);
        if (files_.size() >= limit_ && !files_.contains(file)) files_.clear();
        files_.insert_or_assign(file, Known{*stamp, value});
        return value;
    }

    // Of all cached files, each from before it was read.
    std::map<std::filesystem::path, FileStamp> stamps() const {
        std::lock_guard guard(mutex_);
        std::map<std::filesystem::path, FileStamp> stamps;
        for (auto const& [file, known] : files_) stamps.emplace(file, known.stamp);
        return stamps;
    }

private:
    struct Known {
        FileStamp stamp;
        T value;
    };

    std::size_t const limit_;
    mutable std::mutex mutex_;
    std::map<std::filesystem::path, Known> files_;
};

}  // namespace tolmo
