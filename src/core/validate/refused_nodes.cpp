#include "core/validate/refused_nodes.h"

#include <set>

#include "base/files.h"
#include "base/parallel.h"
#include "base/shortened.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/leave_out_nodes.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/core_files.h"
#include "core/validate/validator.h"
#include "corelink/core_words.h"
#include "data/content.h"
#include "data/json.h"
#include "data/name_map.h"
#include "data/yaml.h"
#include "platform/digest.h"
#include "utils/core_program.h"
#include "utils/home_entries.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr auto category = LogCategory::Validate;
constexpr auto longest_search = 20s;
constexpr std::size_t most_known = 20'000;
constexpr int most_names = 20;         // to be told
constexpr std::size_t together = 100;  // a check of one node takes as long as one of so many

struct Saved {
    std::string core;
    std::vector<std::string> nodes;  // their digests
    static constexpr auto fields = std::array{field<&Saved::core>("core"), field<&Saved::nodes>("nodes")};
};

// Of all that the core looks at in a node. With any other value, it may accept it.
std::string digest_of(Value node) {
    if (auto* keys = node.edit_untagged().mapping())
        keys->remove_in_order("dialer-proxy");  // names another node
    return sha256_hex(write_json(node));
}

std::string shown_name(Value const& node) {
    auto const name = core_name_of(node);
    return shortened(name.value_or(""), 50, 50);
}

// For a name that several nodes have. The core refuses all but the first.
std::string digest_of_name(Text const& name) { return sha256_hex(name); }

struct Candidate {
    Value node;
    std::string digest;                      // of the node as the configuration has it
    std::optional<Value> original = {};      // as the subscription has it, if the user has changed it
    std::optional<std::string> reason = {};  // why the core refuses it
};

// The core looks at nodes in their order, and stops at the first that it refuses.
class Search {
public:
    Search(Validator const& validator, ThreadPool& pool, Wait const& wait)
        : validator_(validator), pool_(pool), wait_(wait) {}

    std::vector<Candidate> refused_of(std::vector<Candidate> nodes) const {
        std::vector<std::span<Candidate>> parts;
        for (std::span rest = nodes; !rest.empty(); rest = rest.subspan(parts.back().size()))
            parts.push_back(rest.first(std::min(rest.size(), together)));
        for_each_in_parallel(pool_, parts, [&](std::span<Candidate> part) { run(part); });
        std::erase_if(nodes, [](Candidate const& node) { return !node.reason; });
        return nodes;
    }

    // None if the core accepts them, or can't tell.
    std::optional<std::string> refusal_of(std::span<Candidate const> nodes) const {
        List named;
        for (std::size_t i = 0; i < nodes.size(); ++i) {
            auto node = nodes[i].node;
            if (auto* keys = node.edit_untagged().mapping()) {
                // Their own names may be long, taken twice or look like the core's words.
                if (core_name((*keys)["name"].untagged())) keys->set("name", std::to_string(i));
                keys->remove_in_order("dialer-proxy");  // names what isn't here
            }
            named.append(std::move(node));
        }
        auto const outcome =
            validator_.check_aside(write_core_yaml(Mapping{{"proxies", named}}), wait_, LogLevel::Debug);
        auto const* refusal = outcome ? std::get_if<validation::Invalid>(&*outcome) : nullptr;
        bool const was_killed =
            refusal && refusal->kind == ValidationErrorKind::ProcessTerminated && !refusal->fault;
        if (!refusal || was_killed) return std::nullopt;
        auto const fault = outcome->fault();
        auto const said = fault->values.find("said");
        return said == fault->values.end() ? outcome->text() : said->second;
    }

private:
    void run(std::span<Candidate> nodes) const {
        while (!nodes.empty() && !wait_.ended()) {
            auto const refusal = refusal_of(nodes);
            if (!refusal) return;
            auto const place = corelink::refused_node_in(*refusal);
            if (nodes.size() == 1 || (place && *place < nodes.size())) {
                auto const refused = nodes.size() == 1 ? 0 : *place;
                if (refuses_original_of(nodes[refused]))
                    nodes[refused].reason = refusal->substr(place ? refusal->find(": ") + 2 : 0);
                nodes = nodes.subspan(refused + 1);
            } else {  // it has crashed, for example
                run(nodes.first(nodes.size() / 2));
                nodes = nodes.subspan(nodes.size() / 2);
            }
        }
    }

    // What it refuses only since the user has changed it stays an error.
    bool refuses_original_of(Candidate const& node) const {
        if (!node.original) return true;
        Candidate const original{*node.original, node.digest};
        return refusal_of({&original, 1}).has_value();
    }

    Validator const& validator_;
    ThreadPool& pool_;
    Wait const& wait_;
};

// What may be left out: the subscription's nodes, also if the user has changed them, as by a script for all.
class Subscription {
public:
    explicit Subscription(List const& nodes) {
        for (auto const& node : nodes) {
            auto const name = core_name_of(node).value_or("");
            if (!by_name_.contains(name))
                by_name_[name] = node;
            else if (!name.empty())
                repeated.push_back(name);
            unchanged_.insert(digest_of_rest(node));
            by_login_[login_of(node)] = node;
        }
    }

    std::optional<Candidate> find(Value const& node) const {
        Candidate candidate{node, digest_of(node)};
        if (unchanged_.contains(digest_of_rest(node))) return candidate;  // but for its name
        auto const* original = by_name_.find(core_name_of(node).value_or(""));
        if (!original) original = by_login_.find(login_of(node));  // a script can change the names, too
        if (!original) return std::nullopt;
        candidate.original = *original;
        return candidate;
    }

    std::vector<Text> repeated;  // names

private:
    static std::string digest_of_rest(Value node) {
        if (auto* keys = node.edit_untagged().mapping()) {
            keys->remove_in_order("name");
            if ((*keys)["udp"] == Value(true)) keys->remove_in_order("udp");  // the program adds it
        }
        return digest_of(std::move(node));
    }

    static Text login_of(Value const& node) {
        List login;
        for (auto const key : {"type", "server", "port", "uuid", "password"})
            login.append(node.untagged()[key]);
        return write_json(login);
    }

    std::set<std::string> unchanged_;
    NameMap<Value> by_name_, by_login_;
};

}  // namespace

bool RefusedNodes::find(Mapping const& config, List const& nodes_of_subscription, Validator const& validator,
                        Wait const& wait) {
    Subscription const subscription(nodes_of_subscription);
    std::vector<Candidate> nodes;
    bool repeats_name = false;
    {
        std::lock_guard guard(mutex_);
        auto& known = known_for_this_core();
        if (known.size() > most_known) known.clear();
        for (auto const& name : subscription.repeated)
            repeats_name |= known.insert(digest_of_name(name)).second;
        if (repeats_name) save();
        for (auto const& node : list_in(config["proxies"]))
            if (auto candidate = subscription.find(node); candidate && !known.contains(candidate->digest))
                nodes.push_back(*std::move(candidate));
    }
    Wait const limit(wait, longest_search);
    Search const search(validator, needs_.pool, limit);
    if (nodes.empty() || !search.refusal_of(nodes)) return repeats_name;
    log_info(category, "The core refuses nodes of the profile, so it is asked about each of them");
    auto const count = nodes.size();
    auto const refused = search.refused_of(std::move(nodes));

    std::lock_guard guard(mutex_);
    auto& known = known_for_this_core();
    int found = 0;
    for (auto const& node : refused)
        if (known.insert(node.digest).second && ++found <= most_names)
            log_warn(category, "The core refuses the node {}: {}", shown_name(node.node), *node.reason);
    log_info(category, "It refuses {} of {} nodes", found, count);
    if (found > 0) save();
    return (found > 0 || repeats_name) && !limit.ended();
}

std::vector<std::string> RefusedNodes::leave_out(Mapping& config, IProfiles const& profiles) {
    auto const profile = profiles.get_item(profiles.current.value_or(""));
    if (!profile || (*profile)->itype == "local") return {};
    std::vector<std::string> names;
    std::set<std::size_t> places;
    {
        std::lock_guard guard(mutex_);
        auto const& known = known_for_this_core();
        auto const& nodes = list_in(config["proxies"]);
        std::set<Text> taken;
        for (std::size_t i = 0; i < nodes.size() && !known.empty(); ++i) {
            auto const name = core_name_of(nodes[i]);
            if (!known.contains(digest_of(nodes[i])) &&
                (!name || taken.insert(*name).second || !known.contains(digest_of_name(*name))))
                continue;
            places.insert(i);
            if (std::ssize(names) < most_names) names.push_back(shown_name(nodes[i]));
        }
    }
    if (!leave_out_nodes(config, places)) return {};
    if (places.size() > names.size()) names.push_back(fmt::format("+{}", places.size() - names.size()));
    return names;
}

// The mutex must be held.
RefusedNodes::Digests& RefusedNodes::known_for_this_core() {
    std::vector<std::filesystem::path> files;
    if (auto program = core_program(needs_.core_name())) files.push_back(program.take());
    auto core = describe_files(files);
    if (core == core_) return known_;
    auto const file = home_path(HomeEntry::RefusedNodes);
    auto const saved = read_json<Saved>(file ? read_text(*file).value_or("") : "");
    known_.clear();
    if (saved && saved->core == core) known_.insert(saved->nodes.begin(), saved->nodes.end());
    core_ = std::move(core);
    return known_;
}

// A failure only costs another search.
void RefusedNodes::save() const {
    if (auto const file = home_path(HomeEntry::RefusedNodes))
        (void)save_file_atomically(*file, write_json(Saved{core_, {known_.begin(), known_.end()}}),
                                   {.lasting = false})
            .ok();
}

}  // namespace tolmo
