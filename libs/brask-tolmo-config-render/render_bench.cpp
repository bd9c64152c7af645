// How long a large subscription takes from its file's text to the core's, as a multiple of what libyaml
// needs for only walking the events of the same text.
#include <benchmark/benchmark.h>
#include <yaml.h>

#include <chrono>

#include "base/yaml.h"
#include "bench/subscription.h"
#include "brask-tolmo-config-render/render.h"

namespace tolmo {
namespace {

// The yardstick: parses without building anything. The parser reads from the caller's text and
// keeps no copy, so the text must live until the parser is deleted.
void walk_events(std::string_view text) {
    yaml_parser_t parser;
    yaml_parser_initialize(&parser);
    yaml_parser_set_input_string(&parser, reinterpret_cast<unsigned char const*>(text.data()), text.size());
    for (bool end = false; !end;) {
        yaml_event_t event;
        if (!yaml_parser_parse(&parser, &event)) throw std::runtime_error("the subscription is no YAML");
        // Has to be read before the event is deleted, which clears its type.
        end = event.type == YAML_STREAM_END_EVENT;
        yaml_event_delete(&event);
    }
    yaml_parser_delete(&parser);
}

// Takes the profile by value, so a caller can keep its own for another run. Writing the result as
// text is part of the measured work.
std::string build(Mapping profile) {
    RenderInputs inputs;
    inputs.profile.config = std::move(profile);
    inputs.base_config =
        *read_yaml("{mixed-port: 7897, mode: rule, secret: s, tun: {stack: gvisor}}")->mapping();
    inputs.enable_tun_mode = true;
    // The slots hold shared constant items, so a changed copy takes the place of the old one. The
    // copy keeps its type, without which render_config() would skip the edits.
    auto edits = std::make_shared<ChainItem>(*inputs.profile.profile_proxies);
    edits->edits.append = {Mapping{{"name", "mine"}, {"type", "direct"}}};
    edits->edits.remove = {"🇭🇰 香港 00008"};
    inputs.profile.profile_proxies = edits;
    return write_yaml(render_config(std::move(inputs), Wait()).config);
}

template <class F>
double seconds(F work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void build_from_text(benchmark::State& state) {
    // At 25 this makes 2,500 nodes, 25 groups and 12,500 rules; at 200, 20,000 nodes, 200 groups
    // and 100,000 rules.
    auto scale = static_cast<int>(state.range(0));
    auto const text = make_subscription({.nodes = 100 * scale, .groups = scale, .rules = 500 * scale});
    double walked = 0, built = 0, rebuilt = 0;
    for (auto _ : state) {
        walked += seconds([&] { walk_events(text); });
        // Includes reading the text, unlike the rebuild below, which starts from a profile that
        // was read outside the timed part.
        built += seconds([&] { benchmark::DoNotOptimize(build(*read_yaml(text)->mapping())); });
        // After a change of a setting the profile is still there.
        auto const profile = *read_yaml(text)->mapping();
        rebuilt += seconds([&] { benchmark::DoNotOptimize(build(profile)); });
    }
    auto runs = static_cast<double>(state.iterations());
    state.counters["MB"] = static_cast<double>(text.size()) / 1e6;
    state.counters["walk_ms"] = walked / runs * 1e3;
    state.counters["build_ms"] = built / runs * 1e3;
    // Both sums cover the same iterations, so their number cancels out and needs no division.
    state.counters["build/walk"] = built / walked;
    state.counters["rebuild/walk"] = rebuilt / walked;
}
BENCHMARK(build_from_text)->Arg(25)->Arg(50)->Arg(100)->Arg(200)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tolmo
