// Finding out whether a port is free, by taking it the way a server would.
#pragma once

#include "base/descriptor.h"
#include "base/wait.h"
#include "platform/address.h"

namespace tolmo {

enum class ListenerTransport : std::uint8_t { Tcp, Udp };

// Holds the port until the descriptor goes. Fails with SystemError: EADDRINUSE also if a socket listens
// on all addresses, but not for a port whose last server has just gone. An address of version 6 never
// stands for one of version 4.
Result<Descriptor> try_listen(SocketAddress const& address, ListenerTransport transport);

// Whether connecting is refused, because nothing listens there.
bool refuses_connections(SocketAddress const& address, Wait const& wait);

// Succeeds if it is a process of this user that takes connections to this address of this machine. Once a server has
// ended, any user's process can take its port.
Result<> check_own_server(SocketAddress const& address);

}  // namespace tolmo
