// Ends a program's TCP connections from addresses that the machine no longer has, as soon as it is in another network. The
// kernel keeps them for many minutes. The core would send all requests through such a connection to its node, if several
// share one, as over gRPC; and ending only what a user's program has asked for leaves that open.
//
//     StaleConnections const stale(core->pid(), log);      // as long as the core runs
//
// Needs to run as root, or as the program's parent and user. Even a parent may not if the program's file has capabilities, or
// if the kernel lets only root trace programs.
#pragma once

#include <functional>
#include <string>

#include <sys/types.h>

#include "base/descriptor.h"
#include "base/failure.h"
#include "platform/network_moves.h"

namespace tolmo {

class StaleConnections {
public:
    // `report` gets what fails, on a thread of this object's.
    StaleConnections(pid_t program, std::function<void(std::string const&)> report);

private:
    Result<> end() const;

    pid_t const program_;
    Descriptor const process_;  // another program may get the number once this one has ended
    NetworkMoveWatch const moves_;
};

}  // namespace tolmo
