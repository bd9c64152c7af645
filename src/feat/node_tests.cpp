#include "feat/node_tests.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/tray/tray.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

constexpr std::size_t max_parallel = 50;
constexpr auto between_messages = 100ms;
constexpr std::uint32_t longest_timeout = std::numeric_limits<std::int16_t>::max();  // that the core takes

// The provider by which the core finds the node. A request by way of "/proxies" would make it collect the nodes of all
// providers first: 20 ms of work with 10,000 nodes in 10 groups.
std::optional<Text> provider_of(TestedNode const& node) {
    // "default" has the configuration's own nodes and groups, but for these.
    static constexpr std::string_view missing_there[] = {"COMPATIBLE", "GLOBAL", "PASS", "PASS-RULE",
                                                         "REJECT-DROP"};
    if (node.provider_name || std::ranges::count(missing_there, node.name.view())) return node.provider_name;
    return Text("default");
}

// How many nodes gave no answer, by the core's reason.
using Failures = std::map<std::string, std::size_t>;

void log_outcome(std::size_t tested, Failures const& failures) {
    std::size_t failed = 0;
    std::string reasons;
    for (auto const& [reason, count] : failures) {
        failed += count;
        reasons += fmt::format("{}{}: {}", reasons.empty() ? " (" : "; ", reason, count);
    }
    log_info(LogCategory::Core, "{} of {} nodes gave no answer{}", failed, tested,
             reasons.empty() ? "" : reasons + ")");
}

}  // namespace

Result<NodeTests::Reply> NodeTests::test(TestedNode const& node, std::string_view test_url,
                                         std::uint32_t timeout, Wait const& wait) {
    std::unique_lock lock(mutex_);
    if (!wait_until(changed_, lock, wait, [&] { return running_ < max_parallel; })) return wait.failure();
    ++running_;
    lock.unlock();

    Mapping arguments{{"proxyName", node.name}, {"testUrl", test_url}, {"timeout", timeout}};
    auto const provider = provider_of(node);
    if (provider) arguments.set("providerName", *provider);
    auto answer =
        core_.ask(corelink::endpoint(provider ? "healthcheck_node_in_provider" : "delay_proxy_by_name"),
                  arguments, wait);

    lock.lock();
    --running_;
    changed_.notify_one();
    lock.unlock();
    return read_json<Reply>(TRY(std::move(answer)));
}

Result<> NodeTests::test_nodes(Wait const& wait, std::vector<TestedNode> const& nodes,
                               std::string const& test_url, std::uint32_t timeout,
                               ChannelOf<std::vector<MeasuredDelay>> const& on_delays) {
    Wait const until_failure(wait);
    std::stop_callback const with_page(on_delays.gone(), [&] { until_failure.stop(); });

    // The draft counts: the core has the next profile's nodes before that is committed.
    auto const profile = config_.profiles.latest()->current;
    std::mutex mutex;
    std::condition_variable_any changed;
    std::vector<MeasuredDelay> measured;
    Failures failures;
    std::size_t next = 0;
    std::size_t working = std::min(max_parallel, nodes.size());
    Result<> outcome;

    auto work = [&] {
        std::unique_lock lock(mutex);
        while (next < nodes.size() && !until_failure.ended()) {
            auto const index = next++;
            lock.unlock();
            auto reply = test(nodes[index], test_url, std::min(timeout, longest_timeout), until_failure);
            bool const is_outdated = config_.profiles.latest()->current != profile;
            if (is_outdated) until_failure.stop();
            lock.lock();
            if (is_outdated) break;
            if (reply) {
                measured.push_back({static_cast<std::uint32_t>(index), reply->delay});
                if (reply->delay == 0) ++failures[reply->message];
            } else if (!until_failure.ended()) {
                outcome = reply.failure();
                until_failure.stop();
            }
            changed.notify_all();
        }
        --working;
        changed.notify_all();
        return true;
    };
    std::vector<Pending<bool>> workers;
    for (auto count = working; count > 0; --count) workers.push_back(in_background(pool_, work));

    std::unique_lock lock(mutex);
    while (working > 0 || !measured.empty()) {
        // The workers use what is declared here, so their end is awaited in any case.
        changed.wait(lock, [&] { return working == 0 || !measured.empty(); });
        auto const batch = std::exchange(measured, {});
        lock.unlock();
        if (!batch.empty()) on_delays.send(batch, until_failure);
        sleep_for(between_messages, until_failure);
        lock.lock();
    }
    lock.unlock();
    for (auto& worker : workers) worker.get(Wait());
    log_outcome(next, failures);
    tray_.refresh_soon();
    return outcome;
}

Result<std::vector<std::optional<corelink::DelayHistory>>> NodeTests::get_latest_delays(
    Wait const& wait, std::vector<TestedNode> const& nodes) const {
    std::vector<std::optional<corelink::DelayHistory>> delays;
    for (auto const& node : nodes) {
        auto const provider = provider_of(node);
        auto const known = provider ? core_.get_node_in_provider(*provider, node.name, wait)
                                    : core_.get_proxy_by_name(node.name, wait);
        // A node that is gone is refused, which is a fault without a kind.
        if (!known && (wait.ended() || fault_of(known.failure()).value_or(Fault()).kind))
            return known.failure();
        bool const is_tested = known && !known->history.empty();
        delays.push_back(is_tested ? std::optional(known->history.back()) : std::nullopt);
    }
    return delays;
}

}  // namespace tolmo
