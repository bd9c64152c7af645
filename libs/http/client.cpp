/*
 * Sends one request through libcurl and gathers its reply. An Exchange sets the options and runs
 * the transfer, during which libcurl calls it back for header lines, pieces of the body and, if
 * the peer is to be judged, the socket. A callback can only tell libcurl to abort, so it leaves
 * the reason in a member, and run() looks at these members before the outcome of the transfer.
 * libcurl holds the address of the Exchange, which therefore must not move meanwhile.
 */
#include "http/client.h"

#include <algorithm>
#include <exception>
#include <memory>

#include <sys/socket.h>

#include "base/system_error.h"
#include "base/text_checks.h"
#include "http/cookie_jar.h"
#include "http/transfer.h"

namespace tolmo::http {

namespace {

// What one request hands to libcurl and gets back from it.
class Exchange {
public:
    explicit Exchange(Request const& request) : request_(request), transfer_(request.url, request.socket) {}
    Result<Reply> run(Wait const& wait);

private:
    Result<> set_headers();
    void set_method_and_body();
    void set_peer_check();
    Result<> check_peer() const;
    Result<> take(std::string_view piece);
    void read_head();

    static int on_socket(void* self, curl_socket_t socket, curlsocktype);
    static int on_connected(void* self, char*, char*, int, int);
    static std::size_t on_header(char* line, std::size_t, std::size_t size, void* self);
    static std::size_t on_body(char* data, std::size_t, std::size_t size, void* self);

    struct FreeList {
        void operator()(curl_slist* list) const { curl_slist_free_all(list); }
    };

    Request const& request_;
    Reply reply_;
    curl_socket_t socket_ = CURL_SOCKET_BAD;
    std::uint64_t received_ = 0;
    std::size_t head_size_ = 0;
    bool is_enough_ = false;          // the caller needs no body
    std::optional<Failure> refused_;  // why the peer or the body was refused
    std::exception_ptr thrown_;
    // libcurl keeps only a pointer to this list. As transfer_ is declared later, it is destroyed
    // first.
    std::unique_ptr<curl_slist, FreeList> headers_;
    Transfer transfer_;
};

Result<Reply> Exchange::run(Wait const& wait) {
    transfer_.set(CURLOPT_PATH_AS_IS, 1L);
    transfer_.set(CURLOPT_BUFFERSIZE, 256L << 10);
    transfer_.set(CURLOPT_TCP_KEEPALIVE, 1L);
    // Otherwise a proxy's answer to CONNECT would pass through on_header(), where its blank line
    // could be taken for the end of the reply's head.
    transfer_.set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    // An empty string, unlike an option left unset, also keeps libcurl from using a proxy named by
    // the environment.
    transfer_.set(CURLOPT_PROXY, request_.proxy.c_str());
    transfer_.set(CURLOPT_FOLLOWLOCATION, request_.redirects > 0 ? 1L : 0L);
    transfer_.set(CURLOPT_MAXREDIRS, static_cast<long>(request_.redirects));
    if (request_.stay_on_https && same_name(request_.url.substr(0, 6), "https:"))
        transfer_.set(CURLOPT_REDIR_PROTOCOLS_STR, "https");
    if (request_.only_http1) transfer_.set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
    if (request_.cookies) request_.cookies->attach_to(transfer_);
    transfer_.set(CURLOPT_HEADERFUNCTION, &Exchange::on_header);
    transfer_.set(CURLOPT_HEADERDATA, this);
    transfer_.set(CURLOPT_WRITEFUNCTION, &Exchange::on_body);
    transfer_.set(CURLOPT_WRITEDATA, this);
    set_method_and_body();
    transfer_.set_tls(request_.tls);
    if (auto limit = request_.connect_limit)
        transfer_.set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(*limit / std::chrono::milliseconds(1)));
    // A limit of zero turns this check off.
    transfer_.set(CURLOPT_LOW_SPEED_LIMIT, static_cast<long>(request_.least_speed));
    transfer_.set(CURLOPT_LOW_SPEED_TIME, 30L);
    if (request_.check_peer) set_peer_check();
    TRY(set_headers());

    auto done = transfer_.run(wait);
    // A callback that stopped the transfer makes `done` a failure too, so its own reason has to
    // come first. With is_enough_ that failure is expected and dropped.
    if (thrown_) std::rethrow_exception(thrown_);
    if (refused_) return *refused_;
    if (!is_enough_) TRY(std::move(done));
    // Needed for replies without a body, for which take() never ran.
    read_head();
    reply_.through_proxy = !request_.proxy.empty();
    return std::move(reply_);
}

void Exchange::set_method_and_body() {
    auto const& [method, body] = std::tie(request_.method, request_.body);
    if (method == "HEAD") {
        transfer_.set(CURLOPT_NOBODY, 1L);
        return;
    }
    if (body || method == "POST" || method == "PUT" || method == "PATCH") {
        // Without a size and a text, libcurl would ask its read callback for the body of a POST.
        // It doesn't copy the bytes, so the request must outlive the transfer.
        transfer_.set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body ? body->size() : 0));
        transfer_.set(CURLOPT_POSTFIELDS, body ? body->data() : "");
    }
    // A redirected POST may turn into a GET, unless its method is set explicitly.
    if (method != "GET" && method != "POST") transfer_.set(CURLOPT_CUSTOMREQUEST, method.c_str());
    // Setting a body made this a POST for libcurl; the method's name is put back.
    if (method == "GET" && body) transfer_.set(CURLOPT_CUSTOMREQUEST, "GET");
    // libcurl would repeat such a method without its body, and so store an empty file for a PUT.
    if (method != "POST") transfer_.set(CURLOPT_POSTREDIR, static_cast<long>(CURL_REDIR_POST_ALL));
}

// on_socket() notes the descriptor as soon as it exists. on_connected() comes after the connection
// but before the request is sent, so a refusal still keeps the request from going out.
void Exchange::set_peer_check() {
    transfer_.set(CURLOPT_SOCKOPTFUNCTION, &Exchange::on_socket);
    transfer_.set(CURLOPT_SOCKOPTDATA, this);
    transfer_.set(CURLOPT_PREREQFUNCTION, &Exchange::on_connected);
    transfer_.set(CURLOPT_PREREQDATA, this);
}

int Exchange::on_socket(void* self, curl_socket_t socket, curlsocktype) {
    static_cast<Exchange*>(self)->socket_ = socket;
    return CURL_SOCKOPT_OK;
}

int Exchange::on_connected(void* self, char*, char*, int, int) {
    auto& exchange = *static_cast<Exchange*>(self);
    try {
        auto checked = exchange.check_peer();
        if (checked) return CURL_PREREQFUNC_OK;
        exchange.refused_ = checked.failure();
    } catch (...) {
        exchange.thrown_ = std::current_exception();
    }
    return CURL_PREREQFUNC_ABORT;
}

Result<> Exchange::check_peer() const {
    ucred peer{};
    socklen_t size = sizeof peer;
    if (getsockopt(socket_, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return SystemError();
    return request_.check_peer(peer.pid, peer.uid);
}

Result<> Exchange::set_headers() {
    auto add = [&](std::string const& line) {
        // If this fails, the old list is still owned and gets freed. If it succeeds, the result
        // can be the same head as before, so reset() without the release would free the list just
        // extended.
        auto* list = curl_slist_append(headers_.get(), line.c_str());
        if (!list) throw std::bad_alloc();
        (void)headers_.release();
        headers_.reset(list);
    };
    for (auto const& [name, value] : request_.headers) {
        // A line break in a value would start another header, and a colon or semicolon in a name
        // would change how libcurl reads the line.
        if (name.empty() || !is_visible_ascii(name) || name.find_first_of(" \t:;") != name.npos ||
            !is_visible_ascii(value))
            return NoReply{NoReply::Reason::bad_request, "failed to parse header value"};
        // libcurl sends "Name;" as a header with an empty value, whereas "Name:" would remove the
        // header.
        add(value.empty() ? name + ";" : fmt::format("{}: {}", name, value));
    }
    // A name without a value removes a header that libcurl adds by itself.
    if (!find(request_.headers, "Content-Type")) add("Content-Type:");
    // With this header libcurl would hold a larger body back until the server agrees or a delay is
    // over.
    if (!find(request_.headers, "Expect")) add("Expect:");
    transfer_.set(CURLOPT_HTTPHEADER, headers_.get());
    return {};
}

std::size_t Exchange::on_header(char* line, std::size_t, std::size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    // With HTTP/1.1, more headers can follow a body. libcurl keeps them all, and to list many short ones takes it long.
    constexpr std::size_t largest_head = 2 << 20, cost_of_line = 500;
    // The sum runs on through redirects. A line of 6 bytes counts as 506, so 4144 of them pass and
    // the next one is refused.
    if ((exchange.head_size_ += size + cost_of_line) > largest_head) {
        exchange.refused_ = NoReply{NoReply::Reason::too_large, "the response has too many headers"};
        return CURL_WRITEFUNC_ERROR;
    }
    auto const& wants_body = exchange.request_.wants_body;
    if (!wants_body || std::string_view(line, size) != "\r\n") return size;
    auto status = exchange.transfer_.get<long>(CURLINFO_RESPONSE_CODE);
    // Interim answers such as 100 end in a blank line too, so wants_body is asked only from status
    // 200 on.
    exchange.is_enough_ = status >= 200 && !wants_body(static_cast<int>(status));
    return exchange.is_enough_ ? CURL_WRITEFUNC_ERROR : size;
}

std::size_t Exchange::on_body(char* data, std::size_t, std::size_t size, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    try {
        auto taken = exchange.take({data, size});
        if (taken) return size;
        exchange.refused_ = taken.failure();
    } catch (...) {
        exchange.thrown_ = std::current_exception();  // it must not pass through libcurl
    }
    return CURL_WRITEFUNC_ERROR;
}

Result<> Exchange::take(std::string_view piece) {
    // The head is complete once the first piece arrives, and on_body is promised it.
    if (received_ == 0) read_head();
    received_ += piece.size();
    // A body of exactly largest_body passes. The piece that goes over the limit is not handed on.
    if (received_ > request_.largest_body)
        return NoReply{NoReply::Reason::too_large,
                       fmt::format("response exceeded the {} byte limit", request_.largest_body)};
    if (request_.on_body) return request_.on_body(reply_, piece);
    reply_.body.append(piece);
    return {};
}

void Exchange::read_head() {
    auto* easy = transfer_.handle();
    reply_.status = static_cast<int>(transfer_.get<long>(CURLINFO_RESPONSE_CODE));
    if (auto const* url = transfer_.get<char const*>(CURLINFO_EFFECTIVE_URL)) reply_.url = url;
    // The head may be read twice, by take() and at the end of run(); without this each header
    // would then be listed twice.
    reply_.headers.clear();
    // The -1 stands for the last request, so headers of the redirects before it are left out.
    for (curl_header* header = nullptr; (header = curl_easy_nextheader(easy, CURLH_HEADER, -1, header));)
        reply_.headers.push_back({header->name, header->value});
}

}  // namespace

bool is_connection_refused(Failure const& failure) {
    auto const* why = failure.find<NoReply>();
    return why && why->reason == NoReply::Reason::refused;
}

Result<Reply> send(Request const& request, Wait const& wait) { return Exchange(request).run(wait); }

}  // namespace tolmo::http
