// The rules that say through which proxy a connection goes.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "base/failure.h"
#include "base/wait.h"
#include "data/value.h"
#include "standins/core/provider_file.h"

namespace tolmo::standin {

struct Rule {
    std::string type, payload, target;  // `type` as the interface names it
};

class Rules {
public:
    Rules(Value const& config, std::filesystem::path const& folder);

    // The first that fits. Those that need a database, a process or a rule set never do.
    Rule match(std::string const& host, std::uint16_t port) const;

    // Replies as JSON texts.
    std::string all() const;
    std::string providers() const;
    Result<> update_provider(std::string const& name, Wait const& wait);
    bool misses_files() const;
    void fetch_missing(Wait const& wait);

private:
    struct Provider {
        Value config;
        ProviderFile file;
    };
    std::vector<Rule> rules_;
    mutable std::mutex mutex_;
    std::map<std::string, Provider> providers_;
};

}  // namespace tolmo::standin
