// Bare connections, for whoever speaks over them himself.
#pragma once

#include <string>

#include "base/descriptor.h"
#include "base/failure.h"
#include "base/wait.h"

namespace tolmo::http {

// Connects to a socket file, or over the network to "HOST:PORT" if `socket` is empty. Doesn't block
// later. Fails with NoReply (http/client.h) or the ended wait's failure.
Result<Descriptor> connect(std::string const& host, std::string const& socket, Wait const& wait);

}  // namespace tolmo::http
