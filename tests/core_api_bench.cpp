// What large answers and feeds of the core cost the whole program. Build the preset `release` and run
// `tests/own-machine build/release/tests_bench`.
//
//     get_proxies        20,000 nodes with 10 delays each, from the page's call to its answer    at most 1 s
//     ws_connections...  a feed with 5,000 open connections each second           at most a tenth of one core
#include <benchmark/benchmark.h>

#include "tests/running_core.h"
#include "tests/support/process_usage.h"

namespace tolmo {
namespace {

void get_proxies(benchmark::State& state) {
    std::string config = "proxies:\n";
    for (int i = 0; i < 20'000; ++i)
        config += fmt::format("- {{name: 🇭🇰 香港 {:05}, type: socks5, server: a, port: 1}}\n", i);
    DrivenProgram program;
    RunningCore core(program, config, "history: 10");
    for (auto _ : state) program.call("plugin:mihomo|get_proxies");
}
BENCHMARK(get_proxies)->Iterations(10)->Unit(benchmark::kMillisecond);

void feed(benchmark::State& state, std::string_view command) {
    DrivenProgram program;
    RunningCore core(program, "mode: rule", "connections: 5000");
    program.call(command, {{"onMessage", "__CHANNEL__:1"}});
    program.wait_for_message(1);
    auto before = usage_of(program.pid()).seconds;
    for (auto _ : state) program.wait_for_message(1);
    state.counters["cores"] =
        (usage_of(program.pid()).seconds - before) / static_cast<double>(state.iterations());
}
BENCHMARK_CAPTURE(feed, ws_connections, "plugin:mihomo|ws_connections")->Iterations(8);
BENCHMARK_CAPTURE(feed, ws_connections_count, "plugin:mihomo|ws_connections_count")->Iterations(8);

}  // namespace
}  // namespace tolmo
