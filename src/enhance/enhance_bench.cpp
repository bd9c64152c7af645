// How long a large subscription takes from its file to the core's text, as a multiple of what libyaml
// needs for only walking the events of the same text: the first time, and after a change of a setting.
#include <benchmark/benchmark.h>

#include "data/yaml.h"
#include "enhance/enhance.h"
#include "tests/support/subscription.h"
#include "tests/support/temporary_home.h"
#include "tests/support/walk_yaml.h"

namespace tolmo {
namespace {

template <class F>
double seconds(F work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void build(EnhanceChain& chain, bool enable_tun_mode) {
    IProfiles const profiles{
        .current = "R1",
        .items = {{{.uid = "R1", .itype = "remote", .file = "R1.yaml", .option = PrfOption{.proxies = "p1"}},
                   {.uid = "p1", .itype = "proxies", .file = "p1.yaml"}}}};
    Mapping const base{{"mixed-port", 7897}, {"mode", "rule"}, {"tun", Mapping{{"stack", "gvisor"}}}};
    auto runtime = chain.enhance(profiles, base, {.enable_tun_mode = enable_tun_mode}, Wait()).take();
    benchmark::DoNotOptimize(write_yaml(*runtime.config));
}

void build_from_file(benchmark::State& state) {
    TemporaryHome home;
    auto hundreds = static_cast<int>(state.range(0));
    auto const text =
        make_subscription({.nodes = 100 * hundreds, .groups = hundreds, .rules = 500 * hundreds});
    home.write("profiles/R1.yaml", text);
    home.write("profiles/p1.yaml",
               "prepend: [{name: mine, type: direct}]\nappend: []\ndelete: [🇭🇰 香港 00008]");

    double walked = 0, built = 0, rebuilt = 0;
    for (auto _ : state) {
        EnhanceChain chain([](auto, auto const&) {});
        walked += seconds([&] { walk_yaml(text); });
        built += seconds([&] { build(chain, false); });
        rebuilt += seconds([&] { build(chain, true); });
    }
    state.counters["MB"] = static_cast<double>(text.size()) / 1e6;
    state.counters["build_ms"] = built / static_cast<double>(state.iterations()) * 1e3;
    state.counters["build/walk"] = built / walked;
    state.counters["rebuild/walk"] = rebuilt / walked;
}
BENCHMARK(build_from_file)->Arg(25)->Arg(50)->Arg(100)->Arg(200)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tolmo
