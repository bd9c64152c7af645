/*
 * Looks up a test's instructions in a YAML file and appends events to a journal, both named by
 * environment variables. read_plan() reads the file at each call, so that a changed plan takes
 * effect in a running process; time_in() and answer_in() work on a plan that the caller has read.
 */
#include "standins/core/plan.h"

#include <cstdlib>
#include <map>
#include <mutex>

#include <fcntl.h>
#include <unistd.h>

#include "base/descriptor.h"
#include "base/files.h"
#include "data/json.h"
#include "data/yaml.h"
#include "standins/core/config.h"

namespace tolmo::standin {

Value read_plan() {
    auto const* file = std::getenv("TOLMO_CORE_PLAN");
    if (!file) return {};
    auto text = read_text(file);
    if (!text) return {};
    auto plan = read_yaml(*text);
    if (plan) return plan.take();
    // A file that can't be read counts as no plan, but one that can't be parsed ends the process,
    // so that a test doesn't run on without its instructions.
    fmt::print(stderr, "the plan {} is unusable: {}\n", file, plan.failure().full());
    std::_Exit(3);
}

std::optional<std::chrono::milliseconds> time_in(Value const& plan, std::string_view key) {
    auto time = plan[key].integer<std::uint32_t>();
    if (!time) return std::nullopt;
    return std::chrono::milliseconds(*time);
}

Value answer_in(Value const& plan, std::string_view method, std::string_view target) {
    static std::mutex mutex;
    static std::map<std::string, int> used;
    auto request = fmt::format("{} {}", method, target);
    for (auto const& rule : list_in(plan, "answers")) {
        if (!request.starts_with(text_in(rule, "request"))) continue;
        auto times = rule["times"].integer<int>();
        if (!times) return rule;
        std::lock_guard guard(mutex);
        // Counted by the rule's JSON, as the plan is read anew each time and has no lasting
        // objects. With "times" 2 the rule answers at counts 0 and 1; after that the search goes
        // on to later rules. Identical rules share a count.
        if (used[write_json(rule)]++ < *times) return rule;
    }
    return {};
}

std::string version() {
    auto planned = text_in(read_plan(), "version");
    return planned.empty() ? "stand-in" : planned;
}

void note(std::string_view event, Mapping details) {
    auto const* file = std::getenv("TOLMO_CORE_JOURNAL");
    if (!file) return;
    Mapping line{{"event", event}, {"pid", getpid()}};
    for (auto const& [key, value] : details) line.set(key, value);
    auto text = write_json(line) + "\n";
    Descriptor journal(open(file, O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
    // One write for each line, so that several cores can share a journal.
    if (!journal || write(journal.get(), text.data(), text.size()) != static_cast<ssize_t>(text.size())) {
        fmt::print(stderr, "could not write the journal {}\n", file);
        std::_Exit(3);
    }
}

}  // namespace tolmo::standin
