#include "http/transfer.h"

#include <chrono>
#include <new>
#include <stop_token>

#include <unistd.h>

#include "base/system_error.h"
#include "http/trust_store.h"

namespace tolmo::http {

using namespace std::chrono_literals;

namespace {
constexpr int an_hour = 3'600'000;

NoReply::Reason reason_of(CURLcode code, long system_error, std::string_view text) {
    using enum NoReply::Reason;
    switch (code) {
        case CURLE_URL_MALFORMAT:
        case CURLE_UNSUPPORTED_PROTOCOL:
            return bad_request;
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_RESOLVE_PROXY:
            return unknown_host;
        case CURLE_COULDNT_CONNECT:
            return system_error == ECONNREFUSED || system_error == ENOENT ? refused : unreachable;
        case CURLE_TOO_MANY_REDIRECTS:
            return too_many_redirects;
        case CURLE_SSL_CONNECT_ERROR:
            // OpenSSL's words for a server that refuses our versions, and for one that answers with an old one.
            return text.contains("alert protocol version") || text.contains("unsupported protocol")
                       ? legacy_tls
                       : broken;
        case CURLE_SSL_CERTPROBLEM:
        case CURLE_SSL_CIPHER:
        case CURLE_PEER_FAILED_VERIFICATION:
        case CURLE_SSL_CACERT_BADFILE:
        case CURLE_SSL_ISSUER_ERROR:
        case CURLE_SSL_INVALIDCERTSTATUS:
            return tls;
        default:
            return broken;
    }
}
}  // namespace

Transfer::Transfer(std::string const& url, std::string socket)
    : socket_(std::move(socket)), multi_(curl_multi_init()), easy_(curl_easy_init()) {
    if (!multi_ || !easy_) throw std::bad_alloc();
    set(CURLOPT_URL, url.c_str());
    if (!socket_.empty()) set(CURLOPT_UNIX_SOCKET_PATH, socket_.c_str());
    set(CURLOPT_ERRORBUFFER, error_.data());
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L);  // otherwise a stopped transfer waits for its name look-up
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    set(CURLOPT_PROXY, "");
    set(CURLOPT_NOPROXY, "");
}

Transfer::~Transfer() {
    curl_easy_cleanup(easy_);
    curl_multi_cleanup(multi_);
}

void Transfer::set_tls(Tls const& tls) {
    set(CURLOPT_SSLVERSION, static_cast<long>(CURL_SSLVERSION_TLSv1_2));
    if (!tls.check_server) {
        set(CURLOPT_SSL_VERIFYPEER, 0L);
        set(CURLOPT_SSL_VERIFYHOST, 0L);
    }
    // The core takes the system's roots from there, too, if the file exists.
    if (auto const* file = std::getenv("SSL_CERT_FILE"); file && access(file, R_OK) == 0)
        set(CURLOPT_CAINFO, file);
    if (!tls.roots.empty()) trust_only(easy_, tls.roots);
}

Result<> Transfer::run(Wait const& wait) {
    for (;;) {
        auto code = perform(wait);
        if (code == CURLE_OK) return {};
        if (code && !found_full_queue(*code)) return failure(*code);
        if (!code || !sleep_for(50ms, wait)) return wait.failure();
    }
}

// Nothing if the wait ended first.
std::optional<CURLcode> Transfer::perform(Wait const& wait) {
    // Removed only now, not after an earlier transfer: libcurl would forget the connection that connect() asks for.
    curl_multi_remove_handle(multi_, easy_);
    curl_multi_add_handle(multi_, easy_);
    std::stop_callback wake(wait.token(), [this] { curl_multi_wakeup(multi_); });
    for (;;) {
        int count = 0;
        curl_multi_perform(multi_, &count);
        if (auto* message = curl_multi_info_read(multi_, &count)) return message->data.result;
        if (wait.ended()) return std::nullopt;
        curl_multi_poll(multi_, nullptr, 0, an_hour, nullptr);
    }
}

// A local server that is there, but can't take one more connection yet: the only connect that fails
// without an error of the system. Nothing was sent.
bool Transfer::found_full_queue(CURLcode code) const {
    return code == CURLE_COULDNT_CONNECT && !socket_.empty() && get<long>(CURLINFO_OS_ERRNO) == 0;
}

Failure Transfer::failure(CURLcode code) const {
    std::string text = error_[0] ? error_.data() : curl_easy_strerror(code);
    if (code == CURLE_OPERATION_TIMEDOUT) return Failure(TimedOut{}).context(text);
    // Newer versions of libcurl also give this code for a proxy that was reached, but refused the tunnel.
    if (code == CURLE_COULDNT_CONNECT && get<long>(CURLINFO_HTTP_CONNECTCODE) >= 300) code = CURLE_RECV_ERROR;
    auto system_error = get<long>(CURLINFO_OS_ERRNO);
    if (code == CURLE_COULDNT_CONNECT && !socket_.empty())
        text = fmt::format("could not connect to \"{}\": {}", socket_, SystemError(system_error).message());
    return NoReply{reason_of(code, system_error, text), text, static_cast<int>(system_error),
                   static_cast<int>(get<long>(CURLINFO_RESPONSE_CODE))};
}

}  // namespace tolmo::http
