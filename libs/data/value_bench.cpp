// How fast large documents are read and written, as multiples of what the parsing libraries need for
// only walking the events of the same text. Build the preset `release` and run `libs_base_bench`.
//
//     yaml/first   the same once, in a fresh process                               at most 3
//     yaml         a subscription is read into a Value, written again and freed    at most 1.5
//
// Times are the best of many runs, since others use the machine too.
#include <benchmark/benchmark.h>

#include <chrono>

#include "data/yaml.h"
#include "tests/support/subscription.h"
#include "tests/support/walk_yaml.h"

namespace tolmo {
namespace {

class Best {
public:
    template <class F>
    void time(F work) {
        auto start = std::chrono::steady_clock::now();
        work();
        auto taken = std::chrono::steady_clock::now() - start;
        ms_ = std::min(ms_, std::chrono::duration<double, std::milli>(taken).count());
    }
    double ms() const { return ms_; }

private:
    double ms_ = 1e9;
};

void read_and_write_yaml(benchmark::State& state) {
    auto const text = make_subscription();
    Best walk, read, write, free;
    for (auto _ : state) {
        walk.time([&] { walk_yaml(text); });
        Value value;
        std::string again;
        read.time([&] { value = read_yaml(text).take(); });
        write.time([&] { again = write_yaml(value); });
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
BENCHMARK(read_and_write_yaml)->Name("yaml/first")->Unit(benchmark::kMillisecond)->Iterations(1);
BENCHMARK(read_and_write_yaml)->Name("yaml")->Unit(benchmark::kMillisecond)->MinWarmUpTime(0.5)->MinTime(2);

}  // namespace
}  // namespace tolmo
