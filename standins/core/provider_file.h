// A list of nodes or rules that lives outside of the configuration: in a file, at an address, or both.
#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/failure.h"
#include "base/wait.h"
#include "data/value.h"
#include "standins/core/refusal.h"
#include "standins/core/timestamp.h"

namespace tolmo::standin {

class ProviderFile {
public:
    ProviderFile(Value const& config, std::filesystem::path const& folder);

    // "File", "HTTP" or "Inline"
    std::string const& vehicle() const { return vehicle_; }
    bool is_missing() const { return vehicle_ == "HTTP" && !std::filesystem::exists(file_); }
    // None for a list that was never loaded.
    std::optional<TimePoint> updated_at() const { return updated_at_; }
    // What the address said about the subscription's traffic, or null.
    Value const& figures() const { return figures_; }

    Result<> update(Wait const& wait);
    // The text of the file, or the entries that the configuration holds itself.
    std::string text() const;
    List const& payload() const { return payload_; }

private:
    std::string vehicle_, url_;
    std::filesystem::path file_;
    List payload_;
    std::optional<TimePoint> updated_at_;
    Value figures_;
};

// For providers by their names, each with a `file`. `mutex` guards them, but not while a list is fetched.

template <class Provider>
Result<> update_file(std::map<std::string, Provider>& providers, std::mutex& mutex, std::string const& name,
                     Wait const& wait) {
    std::unique_lock lock(mutex);
    auto found = providers.find(name);
    if (found == providers.end()) return not_found();
    auto file = found->second.file;
    lock.unlock();
    if (auto updated = file.update(wait); !updated) return Refusal{503, updated.failure().full()};
    lock.lock();
    found->second.file = std::move(file);
    return {};
}

// The providers whose lists aren't on the disk yet.
template <class Provider>
std::vector<std::string> without_file(std::map<std::string, Provider> const& providers, std::mutex& mutex) {
    std::vector<std::string> names;
    std::lock_guard guard(mutex);
    for (auto const& [name, provider] : providers)
        if (provider.file.is_missing()) names.push_back(name);
    return names;
}

}  // namespace tolmo::standin
