// Bare connections, for callers that speak their own protocol over them.
#pragma once

#include <string>

#include "base/descriptor.h"
#include "base/failure.h"
#include "base/wait.h"

namespace tolmo::http {

struct Tls;

// Connects to a socket file, or over the network to "HOST:PORT" if `socket` is empty. Doesn't block
// later. Fails with NoReply (http/client.h) or the ended wait's failure.
Result<Descriptor> connect(std::string const& host, std::string const& socket, Wait const& wait);

// Makes a TLS handshake with "HOST:PORT", through a tunnel if `proxy` ("http://HOST:PORT") isn't empty, and
// closes the connection without sending anything more. Returns how long it took to get that far.
Result<Duration> connect_tls(std::string const& host, std::string const& proxy, Tls const& tls,
                             Wait const& wait);

}  // namespace tolmo::http
