// One running program for each data folder. This runs before anything else reads or writes there.
//
//     auto instance = TRY(init_singleton(first_argument, wait));
//     if (!instance) return 0;      // the running instance has shown its window, or taken the link
#pragma once

#include "base/descriptor.h"
#include "core/instance/instance_record.h"
#include "http/listener.h"

namespace tolmo {

// What the only instance holds.
struct Instance {
    Descriptor lock;            // released when the process ends or restarts
    http::Listener listener;    // InstanceServer takes it
    InstanceRecord record;      // as published
    bool is_successor = false;  // another one has ended for this start, or just before it
};

// Returns nothing if a running instance has accepted this start's request. Waits up to 20 seconds for an
// instance that is starting or ending.
Result<std::optional<Instance>> init_singleton(std::string_view first_argument, Wait const& wait);

// Starts this program once more, to take the place of this instance, which gives way to it. Returns when that has failed for
// a minute: amid an update, the new libraries may not fit together yet.
void start_successor(Wait const& wait);

}  // namespace tolmo
