#include "standins/core/tun.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <sys/syscall.h>

#include "base/system_error.h"

namespace tolmo::standin {

namespace {
bool may_configure_network() {
    __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct sets[_LINUX_CAPABILITY_U32S_3]{};
    return syscall(SYS_capget, &header, sets) == 0 && (sets[0].effective & CAP_TO_MASK(CAP_NET_ADMIN));
}
}  // namespace

Result<Descriptor> open_tun(std::string const& device, std::string_view planned) {
    if (planned != "device") {
        if (planned == "denied" || !may_configure_network()) return SystemError(EPERM);
        return Descriptor();
    }
    Descriptor tun(open("/dev/net/tun", O_RDWR | O_CLOEXEC));
    ifreq request{};
    request.ifr_flags = IFF_TUN | IFF_NO_PI;
    device.copy(request.ifr_name, IFNAMSIZ - 1);
    if (!tun || ioctl(tun.get(), TUNSETIFF, &request) != 0) return SystemError();
    return tun;
}

}  // namespace tolmo::standin
