// What a 5 MB subscription costs the whole program. Build the preset `release` and run
// `taskset -c 2 tests/own-machine build/release/tests_bench --benchmark_filter=large 2>/dev/null`; on one
// processor, since those of a shared machine aren't equally fast.
//
// Processor time is given in walks: what libyaml needs only to walk that subscription.
//
//     large_switch        from a small profile to it, until the answer. A switch after a longer pause pages
//                         memory in again; `faults` counts that
//     settled_memory      what each profile leaves resident: at most 50 MiB for the large, 40 for the small
//     large_proxy_view    get_proxy_view of its 10,000 nodes, with the writing to the driver's pipe
#include <benchmark/benchmark.h>

#include <ctime>
#include <thread>

#include "tests/driven_program.h"
#include "tests/support/process_usage.h"
#include "tests/support/subscription.h"
#include "tests/support/walk_yaml.h"

namespace tolmo {
namespace {

class TwoProfiles {
public:
    TwoProfiles() {
        program.shell("started");
        small_ = create("Small", "proxies: [{name: A, type: direct}]");
        large_ = create("Large", subscription_);
    }

    void switch_to_small() { switch_to(small_); }
    void switch_to_large() { switch_to(large_); }
    // The tray asks the core for its groups shortly after a switch.
    static void let_tray_finish() { std::this_thread::sleep_for(std::chrono::seconds(1)); }

    double seconds_of_a_walk() const {
        walk_yaml(subscription_);  // the first after a pause is slow
        auto const before = std::clock();
        walk_yaml(subscription_);
        return static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
    }
    ProcessUsage usage() const { return usage_of(program.pid()); }
    // Once freed memory has gone back to the system.
    double settled_mib() {
        let_tray_finish();
        program.pass(std::chrono::minutes(1));
        let_tray_finish();
        return usage().resident_mib;
    }

    DrivenProgram program;

private:
    Value create(std::string_view name, std::string_view text) {
        program.call("create_profile",
                     {{"item", Mapping{{"type", "local"}, {"name", name}}}, {"fileData", text}});
        auto const profiles = program.call("get_profiles");
        for (auto const& item : *profiles["items"].list())
            if (item["name"] == Value(name)) return item["uid"];
        throw std::runtime_error("the new profile isn't listed");
    }
    void switch_to(Value const& uid) {
        auto const outcome = program.call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}});
        if (outcome["status"] != Value("valid")) throw std::runtime_error("the switch was refused");
    }

    std::string const subscription_ = make_subscription();
    Value small_, large_;
};

void large_switch(benchmark::State& state) {
    TwoProfiles profiles;
    double walks = 0, seconds = 0, seconds_with_tray = 0;
    for (auto _ : state) {
        walks += profiles.seconds_of_a_walk();
        profiles.switch_to_small();
        profiles.let_tray_finish();
        auto const before = profiles.usage();
        profiles.switch_to_large();
        auto const answered = profiles.usage();
        profiles.let_tray_finish();
        seconds += answered.seconds - before.seconds;
        seconds_with_tray += profiles.usage().seconds - before.seconds;
        state.counters["faults"] = answered.page_faults - before.page_faults;
    }
    state.counters["walks"] = seconds / walks;
    state.counters["walks_with_tray"] = seconds_with_tray / walks;
}
BENCHMARK(large_switch)->Iterations(10)->Unit(benchmark::kMillisecond);

void settled_memory(benchmark::State& state) {
    TwoProfiles profiles;
    for (auto _ : state) {
        profiles.switch_to_small();
        state.counters["small_MiB"] = profiles.settled_mib();
        profiles.switch_to_large();
        state.counters["large_MiB"] = profiles.settled_mib();
    }
}
BENCHMARK(settled_memory)->Iterations(10)->Unit(benchmark::kMillisecond);

void large_proxy_view(benchmark::State& state) {
    TwoProfiles profiles;
    profiles.switch_to_large();
    profiles.let_tray_finish();
    profiles.program.call("get_proxy_view");
    double walks = 0;
    auto const before = profiles.usage();
    for (auto _ : state) {
        walks += profiles.seconds_of_a_walk();
        profiles.program.call("get_proxy_view");
    }
    state.counters["walks"] = (profiles.usage().seconds - before.seconds) / walks;
}
BENCHMARK(large_proxy_view)->Iterations(20)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tolmo
