// The one place where calls from pages arrive: decides whether a call may be made, finds the
// command, runs it, and answers.
//
//     CommandDispatch commands(grants, services, all_commands(), pool);
//     commands.handle(std::move(call));
#pragma once

#include <unordered_map>

#include "base/threads.h"
#include "context/grants.h"
#include "ipc/command.h"

namespace tolmo {

class CommandDispatch {
public:
    // Throws when two commands have one name, or a command a service that isn't there.
    CommandDispatch(CommandGrantTable const& grants, Services services,
                    std::vector<std::span<Command const>> const& commands, ThreadPool& pool);

    // On the event loop's thread, where commands that can't wait are carried out at once.
    void handle(PageCall call);

private:
    void run(Command const& command, PageCall call, Wait const& wait) const;

    CommandGrantTable const& grants_;
    Services const services_;
    std::unordered_map<std::string_view, Command const*> commands_;
    Tasks tasks_;
};

}  // namespace tolmo
