/*
 * Opens connections through libcurl without sending a request over them. One function keeps the
 * connected socket and hands it to the caller; the other only measures the time until the TLS
 * handshake is done.
 */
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

Result<Duration> connect_tls(std::string const& host, std::string const& proxy, Tls const& tls,
                             Wait const& wait) {
    Transfer transfer("https://" + host, "");
    transfer.set(CURLOPT_CONNECT_ONLY, 1L);
    transfer.set(CURLOPT_PROXY, proxy.c_str());
    transfer.set(CURLOPT_HTTPPROXYTUNNEL, 1L);
    transfer.set_tls(tls);
    auto const begin = Clock::now();
    auto const connected = transfer.run(wait);
    if (connected) return Clock::now() - begin;
    auto const* why = connected.failure().find<NoReply>();
    // The code is the proxy's answer to CONNECT: 200 for an open tunnel, 403 for a refusal, 0 if
    // it hung up without one. With 200 the failure lies behind the tunnel and keeps its own
    // message.
    bool const has_no_tunnel = !proxy.empty() && why && why->reason == NoReply::Reason::broken &&
                               transfer.get<long>(CURLINFO_HTTP_CONNECTCODE) != 200;
    return has_no_tunnel ? connected.failure().context("Proxy CONNECT failed") : connected.failure();
}

}  // namespace tolmo::http
