// Which clients the core's proxy ports serve.
#pragma once

#include "data/value.h"

namespace tolmo {

// Lets this machine's programs in without a password, whatever "authentication", "lan-allowed-ips" and
// "lan-disallowed-ips" say: the desktop's proxy setting and the program's own downloads have none.
void let_this_machine_in(Mapping& config);

}  // namespace tolmo
