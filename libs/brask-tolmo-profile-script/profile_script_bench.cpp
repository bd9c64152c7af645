// How long a script takes, from the call to its result: most of it is the start of the engine, and for a
// large subscription the way there and back.
#include <benchmark/benchmark.h>

#include "brask-tolmo-profile-script/profile_script.h"
#include "data/json.h"
#include "data/yaml.h"
#include "tests/support/subscription.h"

namespace tolmo {
namespace {

void run(benchmark::State& state, std::string const& script, Value const& config) {
    for (auto _ : state)
        if (auto run = run_profile_script(script, config, "", Wait()); !run.result)
            state.SkipWithError(run.result.failure().full().c_str());
}

void small(benchmark::State& state) { run(state, "const main = config => config", Mapping()); }

void large(benchmark::State& state) {
    auto text = make_subscription();
    state.counters["MB"] = static_cast<double>(text.size()) / 1e6;
    run(state, R"(function main(config) {
            const names = config.proxies.map(proxy => proxy.name).filter(name => /香港|hong ?kong|hk/i.test(name));
            config["proxy-groups"].push({name: "HK", type: "select", proxies: names});
            return config;
        })",
        *json_form(*read_yaml(text)));
}

BENCHMARK(small)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(large)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace tolmo
