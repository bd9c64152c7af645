// The stand-in core where the driven program looks for its own:
//
//     DrivenProgram program;
//     RunningCore core(program, "proxies: …");
//     core.plan("answers: [{request: GET /rules, status: 500}]");
//     EXPECT_THAT(core.requests(), ElementsAre("GET /rules "));
//
// standins/core/README.md tells what a plan can say.
#pragma once

#include "platform/child.h"
#include "tests/driven_program.h"

namespace tolmo {

// What the journal of all cores in this home says of such events: "start", "request", …
std::vector<Value> core_journal(std::filesystem::path const& home, std::string_view event);

class RunningCore {
public:
    RunningCore(DrivenProgram& program, std::string_view config, std::string_view plan = "");

    // What it answers from now on.
    void plan(std::string_view yaml) const;

    // Method, target and body of each request so far, and what the journal says of other events.
    std::vector<std::string> requests() const;
    std::vector<Value> journal(std::string_view event) const {
        return core_journal(folder_.parent_path(), event);
    }

    pid_t pid() const { return core_->pid(); }
    // Kills it, and starts it again on the same socket.
    void kill();
    void start();

private:
    std::filesystem::path const folder_;
    std::string const socket_;
    std::shared_ptr<Child> core_;
};

}  // namespace tolmo
