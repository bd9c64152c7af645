#include "http/connect.h"

#include <fcntl.h>

#include "base/system_error.h"
#include "http/transfer.h"

namespace tolmo::http {

Result<Descriptor> connect(std::string const& host, std::string const& socket, Wait const& wait) {
    Transfer transfer("http://" + host, socket);
    transfer.set(CURLOPT_CONNECT_ONLY, 1L);
    TRY(transfer.run(wait));
    // libcurl closes its own descriptor; the copy lives on.
    Descriptor connection(fcntl(transfer.get<curl_socket_t>(CURLINFO_ACTIVESOCKET), F_DUPFD_CLOEXEC, 0));
    if (!connection) return SystemError();
    return connection;
}

}  // namespace tolmo::http
