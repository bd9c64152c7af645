// The order in which locks are taken: a thread that holds one takes only later ones. This is the one place that
// lists them, whatever library they belong to.
#pragma once

#include <cstdint>

namespace tolmo {

enum class LockRank : std::uint8_t {
    LargeRequest,  // an HTTP server takes them one after the other
    Quitting,
    CoreUpgrading,
    ConfigUpdate,   // of these the page may make one at a time (Config::begin_update)
    Change,         // of what the core and the desktop follow (config/change.h)
    LayerEdit,      // a short edit of the list of profiles
    CoreLifecycle,  // a start, stop or replacement of the core
    RuntimeCheck,   // the core checks a configuration
    ProxyWrite,     // of the desktop's setting
    ServiceHandshake,
    GroupOrder,       // a group of the core is told which node to use
    UpdateCache,      // taken with none of the others held
    PictureDrawing,   // the same; of a picture from outside
    ServiceSessions,  // in the companion service
    CoreLoading,      // in the stand-in core
    CoreListening,
};

}  // namespace tolmo
