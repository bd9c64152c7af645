// How long the core's list of 20,000 nodes with 10 delays each takes on its way to the page, as a multiple
// of what the parsing library needs for only walking the events of the same text: at most 4. Build the
// preset `release` and run `libs_corelink_bench`.
//
// Times are the best of many runs, since others use the machine too.
#include <benchmark/benchmark.h>

#include <boost/json/basic_parser_impl.hpp>
#include <chrono>

#include "corelink/endpoints.h"

namespace tolmo::corelink {
namespace {

// Builds the reply in memory. Names hold multi-byte characters and appear twice, as key and as
// "name". Node 12345, for example, has ten entries with second 45 and delay 445, at minutes 00 to
// 09.
std::string make_answer() {
    std::string text = R"({"proxies":{)";
    for (int i = 0; i < 20'000; ++i) {
        auto name = fmt::format("🇭🇰 香港 {:05}", i);
        text += fmt::format(R"({}"{}":{{"alive":true,"dialer-proxy":"","extra":{{}},"history":[)",
                            i ? "," : "", name);
        for (int j = 0; j < 10; ++j)
            text += fmt::format(R"({}{{"time":"2025-03-01T08:{:02}:{:02}Z","delay":{}}})", j ? "," : "", j,
                                i % 60, 100 + i % 400);
        text +=
            fmt::format(R"(],"id":"","interface":"","mptcp":false,"name":"{}","routing-mark":0,"smux":false,)"
                        R"("tfo":false,"type":"Shadowsocks","udp":true,"uot":false,"xudp":false}})",
                        name);
    }
    // These two braces are plain text and close both objects opened at the top; inside the format
    // strings above, a doubled brace stands for one.
    return text + "}}";
}

// A handler for Boost.JSON's basic_parser that keeps nothing. It must have all these members, and
// returning true tells the parser to go on, so what remains is the cost of reading the text.
struct Nothing {
    using Text = boost::json::string_view;
    using Error = boost::system::error_code;
    // Converted to an unsigned type, -1 is the largest size, so no limit ends the walk early.
    static constexpr std::size_t max_object_size = -1, max_array_size = -1, max_key_size = -1,
                                 max_string_size = -1;
    bool on_document_begin(Error&) { return true; }
    bool on_document_end(Error&) { return true; }
    bool on_object_begin(Error&) { return true; }
    bool on_object_end(std::size_t, Error&) { return true; }
    bool on_array_begin(Error&) { return true; }
    bool on_array_end(std::size_t, Error&) { return true; }
    bool on_key_part(Text, std::size_t, Error&) { return true; }
    bool on_key(Text, std::size_t, Error&) { return true; }
    bool on_string_part(Text, std::size_t, Error&) { return true; }
    bool on_string(Text, std::size_t, Error&) { return true; }
    bool on_number_part(Text, Error&) { return true; }
    bool on_int64(std::int64_t, Text, Error&) { return true; }
    bool on_uint64(std::uint64_t, Text, Error&) { return true; }
    bool on_double(double, Text, Error&) { return true; }
    bool on_bool(bool, Error&) { return true; }
    bool on_null(Error&) { return true; }
    bool on_comment_part(Text, Error&) { return true; }
    bool on_comment(Text, Error&) { return true; }
};

void walk(std::string const& text) {
    boost::json::basic_parser<Nothing> parser{{}};
    boost::system::error_code error;
    // `false` says that no more text follows, so a text that breaks off is an error.
    parser.write_some(false, text.data(), text.size(), error);
    // Stopping at an error would make the walk look fast and spoil the ratio, so it ends the run
    // instead.
    if (error) throw std::runtime_error("the answer is no JSON");
}

// The steady clock can't jump when the system's time is set.
double milliseconds(auto work) {
    auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

void get_proxies(benchmark::State& state) {
    auto const answer = make_answer();
    auto const& row = endpoint("get_proxies");
    // Start values in milliseconds, far above any real run, so that the first measurement replaces
    // them.
    double bare = 1e9, whole = 1e9;
    // Both are timed in turn within one iteration, so that load on the machine tends to meet both.
    // The library's own time covers the two together; the counters below keep them apart.
    for (auto _ : state) {
        bare = std::min(bare, milliseconds([&] { walk(answer); }));
        // DoNotOptimize keeps the compiler from dropping a conversion whose result nobody reads.
        whole =
            std::min(whole, milliseconds([&] { benchmark::DoNotOptimize(row.for_page.convert(answer)); }));
    }
    state.counters["MB"] = static_cast<double>(answer.size()) / 1e6;
    state.counters["walk_ms"] = bare;
    state.counters["ms"] = whole;
    state.counters["ratio"] = whole / bare;
}
// The minimum time gives the loop more iterations, and so more chances of an undisturbed run for
// each minimum.
BENCHMARK(get_proxies)->Unit(benchmark::kMillisecond)->MinWarmUpTime(0.5)->MinTime(2);

}  // namespace
}  // namespace tolmo::corelink
