// Notices that the server at a TCP port of this machine ends, without connecting to it again and again:
//
//     PortWatch const watch(7897);
//     while (watch.wait_for_end(wait)) …                   // and see whether another listens there
//
// The kernel wakes the waiting thread for such an end only, however busy the network is.
#pragma once

#include <cstdint>

#include "base/descriptor.h"
#include "base/wait.h"

namespace tolmo {

class PortWatch {
public:
    // With a kernel that doesn't tell, no end is ever noticed.
    explicit PortWatch(std::uint16_t port);

    // Also returns for an end since the last call. Returns false if the wait ended. An end may be told twice.
    bool wait_for_end(Wait const& wait) const;

private:
    Descriptor messages_;
};

}  // namespace tolmo
