// The nodes of a configuration, the groups that choose among them, and the providers of more.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/failure.h"
#include "base/wait.h"
#include "data/value.h"
#include "standins/core/choices.h"
#include "standins/core/node.h"
#include "standins/core/output.h"
#include "standins/core/provider_file.h"

namespace tolmo::standin {

struct Provider {
    std::string name;
    ProviderFile file;
    std::string test_url;
    std::vector<std::shared_ptr<Node>> nodes;
    std::vector<Text> listed = {};  // of a "Compatible" one: its nodes and groups, by name
};

class Nodes {
public:
    // A null configuration gives no nodes at all, as a core has before it has applied its first.
    Nodes(Value const& config, Value const& plan, std::filesystem::path const& folder);

    // Replies as JSON texts; a name that isn't there is refused.
    std::string all() const;
    std::string groups() const;
    Result<std::string> one(std::string const& name) const;
    Result<std::string> one_in_provider(std::string const& provider, std::string const& name) const;
    Result<std::string> group(std::string const& name) const;
    std::string providers() const;
    Result<std::string> provider(std::string const& name) const;

    // Waits for a test first, if a Fallback group's member doesn't answer.
    Result<> select(std::string const& group, std::string const& member, Wait const& wait);
    Result<> unfix(std::string const& group);
    // A choice that isn't a member of its group has no effect.
    void put_back(Choices::ByGroup const& earlier);

    // Tests take as long as the delays that they find.
    Result<std::uint16_t> test(std::string const& name, std::string const& url, Wait const& limit);
    Result<std::uint16_t> test_in_provider(std::string const& provider, std::string const& node,
                                           std::string const& url, Wait const& limit);
    // The members that answered, with their delays, as JSON.
    Result<std::string> test_group(std::string const& name, std::string const& url, Wait const& limit);
    Result<> test_provider(std::string const& name, Wait const& wait);

    Result<> update_provider(std::string const& name, Wait const& wait);
    // Providers' lists that aren't on the disk yet.
    bool misses_files() const;
    void fetch_missing(Output& output, Wait const& wait);

    // What a connection sent to `target` goes through: the node first, then its groups up to `target`.
    std::vector<std::string> chain_from(std::string const& target) const;
    // Where a node's connections go to; empty if that is their own destination.
    std::string server_of(std::string const& node) const;
    bool answers(std::string const& node) const;

private:
    struct Group {
        Value config;
        std::string name, type, test_url;
        std::string selected = {};  // by the user: a selector's choice, elsewhere a fixed one
    };
    struct Member {
        Text name;
        std::shared_ptr<Node> node;  // none for a group
    };

    void add_node(Value const& config);
    void add_compatible_provider(std::string const& name, List const& members, std::string const& test_url,
                                 std::filesystem::path const& folder);
    // One bad node refuses the whole list, and the earlier one stays.
    Result<> fill(Provider& provider) const;
    void add_provided(std::vector<std::pair<Text, std::string>>& records) const;
    std::shared_ptr<Node> find_node(std::string const& name) const;
    Group const* find_group(std::string_view name) const;
    std::vector<Provider const*> providers_of(Value const& group) const;
    // Its own address for tests, else that of its first provider with one.
    std::string test_url_of(Value const& group) const;
    std::vector<Member> members(Group const& group) const;
    // The member in use.
    Member const& chosen(Group const& group, std::vector<Member> const& members) const;
    std::shared_ptr<Node> node_behind(Member const& member) const;
    std::string json(Group const& group) const;
    std::string json(Provider const& provider) const;
    std::vector<Result<std::uint16_t>> test(std::vector<std::shared_ptr<Node>> const& nodes,
                                            std::string const& url, Wait const& limit);

    std::vector<std::string> const dead_;  // nodes whose tests fail, as the plan wants it, after so long
    std::chrono::milliseconds const dead_after_;
    int const seeded_;

    mutable std::mutex mutex_;
    std::vector<std::shared_ptr<Node>> nodes_;
    std::vector<Group> groups_;
    std::unordered_map<Text, std::shared_ptr<Node>> by_name_;
    std::map<std::string, Provider> providers_;
    mutable std::size_t replies_ = 0;
};

}  // namespace tolmo::standin
