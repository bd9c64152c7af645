#include <linux/netlink.h>
#include <sys/socket.h>

#include "base/system_error.h"
#include "platform/netlink.h"

namespace tolmo {

std::string netlink_message(std::uint16_t type, std::uint16_t flags, std::string_view content) {
    nlmsghdr const header{.nlmsg_len = static_cast<std::uint32_t>(sizeof(nlmsghdr) + content.size()),
                          .nlmsg_type = type,
                          .nlmsg_flags = static_cast<std::uint16_t>(NLM_F_REQUEST | flags),
                          .nlmsg_seq = 0,
                          .nlmsg_pid = 0};
    auto text = bytes_of(header) + std::string(content);
    text.resize(NLMSG_ALIGN(text.size()));
    return text;
}

std::string netlink_attribute(std::uint16_t type, std::string_view value) {
    nlattr const header{static_cast<std::uint16_t>(sizeof(nlattr) + value.size()), type};
    auto text = bytes_of(header) + std::string(value);
    text.resize(NLA_ALIGN(text.size()));  // the next one begins there
    return text;
}

Netlink::Netlink(int protocol) : socket_(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, protocol)) {}

Result<std::vector<std::string>> Netlink::ask(std::string_view request) const {
    std::vector<std::string> replies;
    if (!socket_ || send(socket_.get(), request.data(), request.size(), 0) < 0) return SystemError();
    std::vector<char> buffer(64 << 10);
    for (;;) {
        auto const size = recv(socket_.get(), buffer.data(), buffer.size(), 0);
        if (size < 0) return SystemError();
        std::string_view rest(buffer.data(), size);
        for (nlmsghdr header{}; rest.size() >= sizeof header;
             rest.remove_prefix(std::min<std::size_t>(rest.size(), NLMSG_ALIGN(header.nlmsg_len)))) {
            std::memcpy(&header, rest.data(), sizeof header);
            auto const content = rest.substr(sizeof header, header.nlmsg_len - sizeof header);
            if (header.nlmsg_type == NLMSG_DONE) return replies;
            if (header.nlmsg_type == NLMSG_ERROR) {
                nlmsgerr error{};
                std::memcpy(&error, content.data(), sizeof error);
                if (error.error != 0) return SystemError(-error.error);
                return replies;
            }
            replies.emplace_back(content);
        }
    }
}

std::optional<std::string_view> attribute_in(std::string_view reply, std::size_t header_size,
                                             std::uint16_t type) {
    for (auto rest = reply.substr(std::min(reply.size(), NLMSG_ALIGN(header_size)));
         rest.size() >= sizeof(nlattr);) {
        auto const found = header_of<nlattr>(rest);
        if (found.nla_len < sizeof found) break;
        if (found.nla_type == type) return rest.substr(sizeof found, found.nla_len - sizeof found);
        rest.remove_prefix(std::min<std::size_t>(rest.size(), NLA_ALIGN(found.nla_len)));
    }
    return std::nullopt;
}

std::optional<std::uint32_t> number_in(std::string_view reply, std::size_t header_size, std::uint16_t type) {
    auto const value = attribute_in(reply, header_size, type);
    return value && value->size() == sizeof(std::uint32_t) ? std::optional(header_of<std::uint32_t>(*value))
                                                           : std::nullopt;
}

}  // namespace tolmo
