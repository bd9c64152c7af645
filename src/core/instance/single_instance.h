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
    Descriptor lock;          // released when the process ends or restarts
    http::Listener listener;  // InstanceServer takes it
    InstanceRecord record;    // as published
};

// Returns nothing if a running instance has accepted this start's request. Waits up to 20 seconds for an
// instance that is starting or ending.
Result<std::optional<Instance>> init_singleton(std::string_view first_argument, Wait const& wait);

}  // namespace tolmo
