/*
 * Keeps at most one TUN device, as the settings ask. `apply` lets go of the old one, notes until
 * when it stays busy, and has `open` check that time, the right and the name before it makes
 * another. Unless the plan says "device", an empty descriptor in `device_` stands for the open
 * device.
 */
#include "standins/core/tun.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>

#include "base/ascii_lower.h"
#include "base/system_error.h"
#include "data/core_boolean.h"
#include "platform/child.h"
#include "standins/core/config.h"
#include "standins/core/plan.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
// As the real core's, but for a network that nothing uses, so that the traffic goes on as before.
void add_routes(std::string const& device) {
    auto const add = [](std::vector<std::string> arguments) {
        (void)run_program({.path = "ip", .arguments = std::move(arguments)}, Wait(5s)).ok();
    };
    // Table 2022 gets the default route, and the rule sends only these networks, reserved for
    // documentation, to it.
    for (auto const& [family, unused] : {std::pair("-4", "192.0.2.0/24"), std::pair("-6", "2001:db8::/32")}) {
        add({family, "route", "add", "default", "dev", device, "table", "2022"});
        // It may be there already, since it outlasts a killed core.
        add({family, "rule", "add", "priority", "9002", "to", unused, "lookup", "2022"});
    }
}

bool may_configure_network() {
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct sets[_LINUX_CAPABILITY_U32S_3]{};
    // CAP_NET_ADMIN is number 12, so it is in the first of the two sets of 32 bits.
    return syscall(SYS_capget, &header, sets) == 0 && (sets[0].effective & CAP_TO_MASK(CAP_NET_ADMIN));
}

// The stacks of the system let go of their device at once.
bool lets_go_late(Value const& settings) {
    auto const stack = ascii_lower(text_in(settings, "stack"));
    return stack != "system" && stack != "mixed";
}
}  // namespace

Tun::Tun(Value const& plan)
    : planned_(text_in(plan, "tun")), stays_busy_(time_in(plan, "tun-busy").value_or(3s)) {}

Result<> Tun::apply(Value const& settings) {
    bool const wanted = core_boolean(settings["enable"]).value_or(false);
    if (device_ && wanted && settings == settings_) return {};
    // This must look at the old `settings_` and come before the reset. The time outlasts a failed
    // `open`, so a retry is refused until it is over.
    if (device_ && lets_go_late(settings_)) busy_until_ = Clock::now() + stays_busy_;
    // Closing the descriptor also removes a real device, since it isn't made persistent.
    device_.reset();
    if (!wanted) return {};
    TRY(open(text_in(settings, "device")).context("configure tun interface"));
    settings_ = settings;
    return {};
}

std::string Tun::device_name(std::string const& configured) const {
    if (planned_ != "device") return "";
    return configured.empty() ? "Meta" : configured;
}

Result<> Tun::open(std::string const& name) {
    if (Clock::now() < busy_until_) return fail("device or resource busy");
    if (planned_ == "denied" || (planned_ != "device" && !may_configure_network()))
        return fail("operation not permitted");
    // IFNAMSIZ is 16 with the final zero, so 15 characters are the most.
    if (name.size() >= IFNAMSIZ) return fail("numerical result out of range");
    device_.emplace();
    if (planned_ != "device") return {};
    Descriptor tun(::open("/dev/net/tun", O_RDWR | O_CLOEXEC));
    ifreq request{};
    request.ifr_flags = IFF_TUN | IFF_NO_PI;
    device_name(name).copy(request.ifr_name, IFNAMSIZ - 1);
    bool const is_made = tun && ioctl(tun.get(), TUNSETIFF, &request) == 0;
    // The request still holds the name, so the same one brings the device up. This call takes an
    // ordinary socket, not the TUN descriptor.
    request.ifr_flags = IFF_UP;
    Descriptor const any(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!is_made || ioctl(any.get(), SIOCSIFFLAGS, &request) != 0) {
        device_.reset();
        return SystemError();
    }
    // Comes after the device is up, as the kernel refuses routes through one that is down.
    add_routes(device_name(name));
    device_ = std::move(tun);
    return {};
}

}  // namespace tolmo::standin
