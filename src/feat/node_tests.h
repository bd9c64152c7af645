// Measures how long nodes take to answer, some of them at a time, and tells each result as it comes.
//
//     TRY(tests.test_nodes(wait, {{"HK 01"}, {"JP 01", "subscription"}}, "https://example.com/204", 5000, on_delays));
//
// A test of the core's own for a whole group begins with all nodes at once, which holds up the user's traffic and
// lets most tests fail; it answers after the last one, and drops the node that the user has fixed.
#pragma once

#include "base/threads.h"
#include "corelink/mihomo.h"
#include "ipc/command.h"

namespace tolmo {

class Config;
class Tray;

struct TestedNode {
    Text name;
    std::optional<Text> provider_name;  // none for the configuration's own nodes, and for groups

    static constexpr Rules rules{.keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase};
    static constexpr auto fields =
        std::array{field<&TestedNode::name>(), field<&TestedNode::provider_name>().omitted()};
};

struct MeasuredDelay {
    std::uint32_t index = 0;  // among the nodes to test
    std::uint32_t delay = 0;  // in milliseconds; 0: no answer

    static constexpr auto fields = std::array{field<&MeasuredDelay::index>(), field<&MeasuredDelay::delay>()};
};

class NodeTests {
public:
    NodeTests(Config const& config, corelink::Mihomo const& core, Tray& tray, ThreadPool& pool)
        : config_(config), core_(core), tray_(tray), pool_(pool) {}

    // `timeout` is that of each node, in milliseconds. Fails only if the core can't be asked. Ends with the page, and
    // with the profile, since another one can have nodes of the same names.
    Result<> test_nodes(Wait const& wait, std::vector<TestedNode> const& nodes, std::string const& test_url,
                        std::uint32_t timeout, ChannelOf<std::vector<MeasuredDelay>> const& on_delays);

    // The last result that the core has of each node, which it also tests by itself; none for one that is gone or untested.
    Result<std::vector<std::optional<corelink::DelayHistory>>> get_latest_delays(
        Wait const& wait, std::vector<TestedNode> const& nodes) const;

private:
    struct Reply {
        std::uint32_t delay = 0;  // 0: no answer
        std::string message;      // the reason for that

        static constexpr auto rules = corelink::as_named;
        static constexpr auto fields = std::array{field<&Reply::delay>(), field<&Reply::message>()};
    };
    Result<Reply> test(TestedNode const& node, std::string_view test_url, std::uint32_t timeout,
                       Wait const& wait);

    Config const& config_;
    corelink::Mihomo const& core_;
    Tray& tray_;
    ThreadPool& pool_;

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::size_t running_ = 0;  // of all calls together
};

}  // namespace tolmo
