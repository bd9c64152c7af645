// What a feed with 5,000 open connections each second costs the program: under a tenth of one core. Build
// the preset `release` and run `tests/own-machine build/release/tests_bench`.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <fstream>

#include "http/server.h"
#include "tests/driven_program.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

// Holds a whole program to a steady load and measures the processor time it takes. One large
// message is built once, then an HTTP server on the core's socket path in the program's home sends
// it again and again, a second apart. The program subscribes to that feed, and each benchmark
// iteration waits for one message on its channel. The first message is awaited before the clock is
// read, so start-up and subscription don't count.
std::string make_message() {
    std::string text = R"({"downloadTotal":1,"uploadTotal":1,"memory":1,"connections":[)";
    for (int i = 0; i < 5'000; ++i)
        text += fmt::format(
            R"({}{{"id":"5c0f2a9e-4b7c-9d21-8f00-{:012x}","metadata":{{"network":"tcp","type":"HTTPS",)"
            R"("sourceIP":"127.0.0.1","destinationIP":"93.184.216.{}","sourceGeoIP":null,"destinationGeoIP":null,)"
            R"("sourceIPASN":"","destinationIPASN":"","sourcePort":"{}","destinationPort":"443",)"
            R"("inboundIP":"127.0.0.1","inboundPort":"7897","inboundName":"DEFAULT-MIXED","inboundUser":"",)"
            R"("host":"www{}.example.com","dnsMode":"normal","uid":0,"process":"browser",)"
            R"("processPath":"/usr/lib/browser/browser","specialProxy":"","specialRules":"",)"
            R"("remoteDestination":"hk{}.example.com","dscp":0,"sniffHost":""}},"upload":{},"download":{},)"
            R"("start":"2025-03-01T08:05:09.123456789+08:00","chains":["🇭🇰 香港 {}","⚡ 自动选择","🚀 节点选择"],)"
            R"("providerChains":["","",""],"rule":"DomainSuffix","rulePayload":"example.com"}})",
            i ? "," : "", i, i % 256, 10'000 + i, i, i % 100, i * 1'000, i * 10'000, i % 100);
    return text + "]}";
}

// The processor time that a process has used, in seconds.
double time_used(pid_t process) {
    std::ifstream file(fmt::format("/proc/{}/stat", process));
    std::string text(std::istreambuf_iterator<char>(file), {});
    long user = 0, system = 0;
    // The name in the second field may itself hold spaces and parentheses, so parsing starts at
    // the last ')'. Eleven fields are skipped from there to reach fields 14 and 15, user and
    // system time.
    std::sscanf(text.c_str() + text.rfind(')'), ") %*c %*d %*d %*d %*d %*d %*u %*u %*u %*u %*u %lu %lu",
                &user, &system);
    // Both times are in clock ticks: at 100 ticks a second, 250 of them give 2.5 seconds.
    return static_cast<double>(user + system) / static_cast<double>(sysconf(_SC_CLK_TCK));
}

void feed(benchmark::State& state, std::string_view command) {
    auto const message = make_message();
    DrivenProgram program;
    program.shell("started");
    http::Server core(http::Listener::local(program.home() / "run/brask-tolmo/core.sock").take(),
                      [&](http::Incoming const&, Wait const&) {
                          // The handler refers to `message`, which is declared before the server
                          // and so outlives it.
                          return http::Answer{.talk = [&](http::WebSocket& page, Wait const& wait) {
                              while (page.send(message, wait) && sleep_for(1s, wait)) continue;
                          }};
                      });
    program.call(fmt::format("plugin:mihomo|{}", command), {{"onMessage", "__CHANNEL__:1"}});
    program.wait_for_message(1);
    auto before = time_used(program.pid());
    auto seconds = 0;
    // Messages come a second apart, so the number of iterations serves as the elapsed seconds: 0.4
    // s of processor time over 8 iterations gives 0.05 cores.
    for (auto _ : state) {
        program.wait_for_message(1);
        ++seconds;
    }
    state.counters["MB"] = static_cast<double>(message.size()) / 1e6;
    state.counters["cores"] = (time_used(program.pid()) - before) / seconds;
}
BENCHMARK_CAPTURE(feed, connections, "ws_connections")->Iterations(8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(feed, connections_count, "ws_connections_count")
    ->Iterations(8)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tolmo
