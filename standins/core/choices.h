// What the user has chosen, by the group's name: the core keeps it in its folder, whatever it runs with next.
#pragma once

#include <filesystem>
#include <map>
#include <mutex>
#include <string>

namespace tolmo::standin {

class Choices {
public:
    using ByGroup = std::map<std::string, std::string>;  // empty for a group that is to choose by itself

    explicit Choices(std::filesystem::path const& folder);
    void set(std::string const& group, std::string const& node);
    ByGroup all() const;

private:
    std::filesystem::path const file_;
    mutable std::mutex mutex_;
    ByGroup by_group_;
};

}  // namespace tolmo::standin
