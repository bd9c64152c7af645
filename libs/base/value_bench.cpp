// How fast large documents are read and written, as multiples of what the parsing libraries need for
// only walking the events of the same text. Build the preset `release` and run `libs_base_bench`.
//
//     yaml/first   the same once, in a fresh process                               at most 3
//     yaml         a subscription is read into a Value, written again and freed    at most 1.5
//     json         the records of 20,000 nodes are read and written again          at most 4
//
// Times are the best of many runs, since others use the machine too.
#include <benchmark/benchmark.h>
#include <yaml.h>

#include <boost/json/basic_parser_impl.hpp>
#include <chrono>

#include "base/json.h"
#include "base/record.h"
#include "base/yaml.h"
#include "bench/subscription.h"

namespace tolmo {
namespace {

// Keeps the shortest of the times that it has measured, in milliseconds. One object stands for one
// step of a benchmark and lives as long as one call of the benchmark function.
class Best {
public:
    template <class F>
    void time(F work) {
        // A steady clock, so that setting the system's time can't make a run look shorter.
        auto start = std::chrono::steady_clock::now();
        work();
        auto taken = std::chrono::steady_clock::now() - start;
        ms_ = std::min(ms_, std::chrono::duration<double, std::milli>(taken).count());
    }
    double ms() const { return ms_; }

private:
    // More than eleven days, so the first run replaces it.
    double ms_ = 1e9;
};

// YAML

void walk_yaml(std::string_view text) {
    // The yardstick for YAML: libyaml produces each event and it is freed at once, with nothing
    // built from it.
    yaml_parser_t parser;
    yaml_parser_initialize(&parser);
    // The parser keeps a pointer to the text and makes no copy, so the text must outlive it.
    yaml_parser_set_input_string(&parser, reinterpret_cast<unsigned char const*>(text.data()), text.size());
    for (bool end = false; !end;) {
        yaml_event_t event;
        if (!yaml_parser_parse(&parser, &event)) throw std::runtime_error("the subscription is no YAML");
        // Read before the event is deleted, since deleting clears its type too.
        end = event.type == YAML_STREAM_END_EVENT;
        yaml_event_delete(&event);
    }
    yaml_parser_delete(&parser);
}

// Each round walks, reads, writes and frees the same text, with a separate best time for each
// step. The ratio is made of these best times, which may come from different rounds: a walk of 10
// ms with 8 for reading, 5 for writing and 1 for freeing gives 1.4.
void read_and_write_yaml(benchmark::State& state) {
    auto const text = make_subscription();
    Best walk, read, write, free;
    for (auto _ : state) {
        walk.time([&] { walk_yaml(text); });
        // Both live outside the timed lambdas, so that destroying them doesn't count as reading or
        // writing.
        Value value;
        std::string again;
        read.time([&] { value = read_yaml(text).take(); });
        write.time([&] { again = write_yaml(value); });
        // Taking the tree apart is timed here; left to the end of the round, its cost would appear
        // in no step.
        free.time([&] {
            value = {};
            again = {};
        });
    }
    state.counters["MB"] = static_cast<double>(text.size()) / 1e6;
    state.counters["walk_ms"] = walk.ms();
    state.counters["read_ms"] = read.ms();
    state.counters["write_ms"] = write.ms();
    state.counters["free_ms"] = free.ms();
    state.counters["ratio"] = (read.ms() + write.ms() + free.ms()) / walk.ms();
}
// A single round without warm-up, so the best times are the only ones. It is registered before the
// longer benchmark, which would otherwise have warmed up the memory and the code.
BENCHMARK(read_and_write_yaml)->Name("yaml/first")->Unit(benchmark::kMillisecond)->Iterations(1);
// The warm-up is a call of its own with its own Best objects, so its times don't enter the
// counters.
BENCHMARK(read_and_write_yaml)->Name("yaml")->Unit(benchmark::kMillisecond)->MinWarmUpTime(0.5)->MinTime(2);

// JSON: what the core answers when asked for all nodes.

enum class Kind { Direct, Shadowsocks, Vmess, Trojan, Selector };
// Only the type of the parameter matters: it lets generic code find the table that belongs to this
// enum. A new Kind needs its word here as well.
constexpr auto words(Kind) {
    return std::array{word(Kind::Direct, "Direct"), word(Kind::Shadowsocks, "Shadowsocks"),
                      word(Kind::Vmess, "Vmess"), word(Kind::Trojan, "Trojan"),
                      word(Kind::Selector, "Selector")};
}

struct Delay {
    Text time;
    std::uint16_t delay = 0;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{field<&Delay::time>("time"), field<&Delay::delay>("delay")};
};

struct Extra {
    bool alive = false;
    std::vector<Delay> history;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields =
        std::array{field<&Extra::alive>("alive"), field<&Extra::history>("history")};
};

struct Node {
    std::optional<std::vector<Text>> all;
    // Absent from most answers, unlike the plain members below. Of the optional members,
    // make_answer fills only `id`.
    std::optional<Text> expected_status, fixed, icon, now, test_url, id;
    std::optional<bool> hidden;
    bool alive = false;
    std::vector<Delay> history;
    NameMap<Extra> extra;
    Text name;
    bool udp = false, uot = false;
    Open<Kind> type;
    bool xudp = false, tfo = false, mptcp = false, smux = false;
    Text interface, dialer_proxy;
    std::int32_t routing_mark = 0;
    Text provider_name;
    // For keys that have no field of their own. make_answer writes none of these, so the benchmark
    // doesn't measure them.
    Mapping extra_keys;

    // The members are named in snake_case and the keys spelled in camelCase, such as `testUrl`.
    // Three keys of the answer have hyphens instead, hence their read_as below.
    static constexpr Rules rules{
        .keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase, .all_defaulted = true};
    // The eight fields marked omitted() are just the optional members. A new member needs an entry
    // here too, or it takes no part in reading and writing.
    static constexpr auto fields = std::array{
        field<&Node::all>("all").omitted(),
        field<&Node::expected_status>("expected_status").omitted(),
        field<&Node::fixed>("fixed").omitted(),
        field<&Node::hidden>("hidden").omitted(),
        field<&Node::icon>("icon").omitted(),
        field<&Node::now>("now").omitted(),
        field<&Node::test_url>("test_url").omitted(),
        field<&Node::id>("id").omitted(),
        field<&Node::alive>("alive"),
        field<&Node::history>("history"),
        field<&Node::extra>("extra"),
        field<&Node::name>("name"),
        field<&Node::udp>("udp"),
        field<&Node::uot>("uot"),
        field<&Node::type>("type"),
        field<&Node::xudp>("xudp"),
        field<&Node::tfo>("tfo"),
        field<&Node::mptcp>("mptcp"),
        field<&Node::smux>("smux"),
        field<&Node::interface>("interface"),
        field<&Node::dialer_proxy>("dialer_proxy").read_as("dialer-proxy"),
        field<&Node::routing_mark>("routing_mark").read_as("routing-mark"),
        field<&Node::provider_name>("provider_name").read_as("provider-name"),
        other_keys<&Node::extra_keys>(),
    };
};

struct Nodes {
    NameMap<Node> proxies;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{field<&Nodes::proxies>("proxies")};
};

// Builds the answer as text, without the writer that is to be measured. Nodes differ only in their
// number: node 7 has "00007" in its name and an id that ends in 000000000007.
std::string make_answer(int nodes) {
    // Four entries with the delays 90, 97, 104 and 111. Each node contains this text twice, so
    // 20,000 nodes bring 160,000 entries to read.
    std::string history;
    for (int i = 0; i < 4; ++i)
        history +=
            fmt::format("{}{{\"time\":\"2025-03-01T08:0{}:09Z\",\"delay\":{}}}", i ? "," : "", i, 90 + i * 7);
    std::string text = "{\"proxies\":{";
    for (int i = 0; i < nodes; ++i)
        text += fmt::format(
            "{0}\"🇭🇰 香港 "
            "{1:05}\":{{\"alive\":true,\"dialer-proxy\":\"\",\"extra\":{{\"http://www.gstatic.com/"
            "generate_204\":"
            "{{\"alive\":true,\"history\":[{2}]}}}},\"history\":[{2}],\"id\":\"5c0f2a9e-4b7c-9d21-{1:012x}\","
            "\"interface\":\"\","
            "\"mptcp\":false,\"name\":\"🇭🇰 香港 "
            "{1:05}\",\"provider-name\":\"\",\"routing-mark\":0,\"smux\":false,\"tfo\":false,"
            "\"type\":\"Vmess\",\"udp\":true,\"uot\":false,\"xudp\":false}}",
            i ? "," : "", i, history);
    // Closes `proxies` and the object around it.
    return text + "}}";
}

// A handler for Boost's parser that accepts each event and keeps nothing. Returning false from one
// of these functions would stop the parser, so they all return true.
struct Nothing {
    // As an unsigned number, -1 is the largest there is, so none of the four sizes sets a limit in
    // practice.
    static constexpr std::size_t max_object_size = -1;
    static constexpr std::size_t max_array_size = -1;
    static constexpr std::size_t max_key_size = -1;
    static constexpr std::size_t max_string_size = -1;
    using Error = boost::json::error_code;
    using View = boost::json::string_view;

    bool on_document_begin(Error&) { return true; }
    bool on_document_end(Error&) { return true; }
    bool on_object_begin(Error&) { return true; }
    bool on_object_end(std::size_t, Error&) { return true; }
    bool on_array_begin(Error&) { return true; }
    bool on_array_end(std::size_t, Error&) { return true; }
    bool on_key_part(View, std::size_t, Error&) { return true; }
    bool on_key(View, std::size_t, Error&) { return true; }
    bool on_string_part(View, std::size_t, Error&) { return true; }
    bool on_string(View, std::size_t, Error&) { return true; }
    bool on_number_part(View, Error&) { return true; }
    bool on_int64(std::int64_t, View, Error&) { return true; }
    bool on_uint64(std::uint64_t, View, Error&) { return true; }
    bool on_double(double, View, Error&) { return true; }
    bool on_bool(bool, Error&) { return true; }
    bool on_null(Error&) { return true; }
    bool on_comment_part(View, Error&) { return true; }
    bool on_comment(View, Error&) { return true; }
};

void walk_json(std::string_view text) {
    // The inner braces are the parser's default options, which allow no comments; the comment
    // functions exist because the parser requires them of a handler.
    boost::json::basic_parser<Nothing> parser{{}};
    boost::json::error_code error;
    // `false` says that no more text will follow, so a document that breaks off is an error and
    // not a pause.
    parser.write_some(false, text.data(), text.size(), error);
    if (error) throw std::runtime_error("the answer is no JSON");
}

// Runs the same four steps as for YAML, but reads into typed records and not into a general Value.
// Freeing is reported in its own counter and left out of the ratio, so the two ratios can't be
// compared directly.
void read_and_write_records(benchmark::State& state) {
    auto const text = make_answer(20'000);
    Best walk, read, write, free;
    for (auto _ : state) {
        walk.time([&] { walk_json(text); });
        // An optional, so that reset() can destroy all records inside the timed step.
        std::optional<Nodes> nodes;
        std::string again;
        read.time([&] { nodes = read_json<Nodes>(text).take(); });
        write.time([&] { again = write_json(*nodes); });
        free.time([&] { nodes.reset(); });
    }
    state.counters["MB"] = static_cast<double>(text.size()) / 1e6;
    state.counters["walk_ms"] = walk.ms();
    state.counters["read_ms"] = read.ms();
    state.counters["write_ms"] = write.ms();
    state.counters["free_ms"] = free.ms();
    state.counters["ratio"] = (read.ms() + write.ms()) / walk.ms();
}
// The warm-up leaves the first, slower rounds out of the result.
BENCHMARK(read_and_write_records)
    ->Name("json")
    ->Unit(benchmark::kMillisecond)
    ->MinWarmUpTime(0.5)
    ->MinTime(2);

}  // namespace
}  // namespace tolmo
