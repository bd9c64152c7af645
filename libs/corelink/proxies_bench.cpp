// How long the list of all nodes takes on its way from the core to the page, against the bare scan of
// the same text: `get_proxies` for 20,000 nodes with 10 delays each.
#include <benchmark/benchmark.h>
#include <boost/json/basic_parser_impl.hpp>

#include "corelink/proxy.h"

namespace tolmo::corelink {
namespace {

std::string make_reply() {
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
    return text + "}}";
}
std::string const reply = make_reply();

struct Events {
    static constexpr std::size_t max_object_size = -1, max_array_size = -1, max_key_size = -1,
                                 max_string_size = -1;
    using Text = boost::json::string_view;
    using Error = boost::json::error_code;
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

void scan(benchmark::State& state) {
    for (auto _ : state) {
        boost::json::basic_parser<Events> parser{boost::json::parse_options()};
        boost::json::error_code error;
        benchmark::DoNotOptimize(parser.write_some(false, reply.data(), reply.size(), error));
    }
    state.SetBytesProcessed(state.iterations() * reply.size());
}
BENCHMARK(scan)->Unit(benchmark::kMillisecond);

void read(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(read_json<Proxies>(reply));
    state.SetBytesProcessed(state.iterations() * reply.size());
}
BENCHMARK(read)->Unit(benchmark::kMillisecond);

void read_and_write(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(write_json(*read_json<Proxies>(reply)));
    state.SetBytesProcessed(state.iterations() * reply.size());
}
BENCHMARK(read_and_write)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tolmo::corelink
