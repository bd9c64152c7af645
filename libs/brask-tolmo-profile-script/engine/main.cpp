// The script engine: a program of its own, started for one script and ended with it. It reads its
// request from standard input and writes its answer to standard output; see protocol.h.
//
// JavaScriptCore can't interrupt every endless loop or allocation (promise chains, for example), but a
// process can always be ended.
#include <cstdlib>
#include <filesystem>

#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "brask-tolmo-profile-script/engine/answer.h"
#include "brask-tolmo-profile-script/engine/context.h"
#include "confine/confine.h"

namespace {

// Standard input is a file in memory.
std::string_view read_request() {
    struct stat info{};
    if (fstat(STDIN_FILENO, &info) != 0 || info.st_size == 0) return {};
    auto size = static_cast<std::size_t>(info.st_size);
    auto* start = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, STDIN_FILENO, 0);
    if (start == MAP_FAILED) return {};
    return {static_cast<char const*>(start), size};
}

// JavaScriptCore looks the time zone up repeatedly, which fails inside the sandbox unless TZ is set.
void fix_time_zone() {
    constexpr std::string_view zones = "/zoneinfo/";
    std::error_code no_link;
    auto zone = std::filesystem::read_symlink("/etc/localtime", no_link).string();
    if (auto at = zone.find(zones); at != zone.npos) setenv("TZ", zone.c_str() + at + zones.size(), 1);
}

}  // namespace

int main() {
    using namespace tolmo::engine;
    auto request = split(read_request());
    if (request.size() != 2) return 2;
    auto const &config = request[0], &scripts = request[1];

    fix_time_zone();
    setenv("JSC_useWasm", "0", 1);  // no part of the language
    watch_limits();
    Context context;
    context.evaluate("new Date().getTimezoneOffset()");  // reads the zone's file
    constexpr rlimit cpu_seconds{60, 60};                // of all threads together; our parent ends us sooner
    setrlimit(RLIMIT_CPU, &cpu_seconds);
    if (!tolmo::confine()) return 3;

    if (!config.empty()) context.bind_config(config);
    JSValueRef value = nullptr;
    for (auto script : scripts) value = context.evaluate(script);
    context.answer_with(value);
}
