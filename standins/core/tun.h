// TUN mode, as far as it goes here: the right to it, a device's habits and, if the plan asks, a device that
// carries nothing.
#pragma once

#include <optional>
#include <string>

#include "base/clock.h"
#include "base/descriptor.h"
#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

class Tun {
public:
    // `plan` may deny it, ask for a real network device, and say how long an old device stays busy.
    explicit Tun(Value const& plan);

    // Takes the settings over: a device with others is replaced. Fails without CAP_NET_ADMIN, and while the
    // last device is busy.
    Result<> apply(Value const& settings);

    // What the device is called, if this configures the name; nothing if there is none on the machine.
    std::string device_name(std::string const& configured) const;

private:
    Result<> open(std::string const& name);

    std::string const planned_;
    Duration const stays_busy_;
    Value settings_;  // those of the open device
    std::optional<Descriptor> device_;
    Clock::time_point busy_until_;
};

}  // namespace tolmo::standin
