// Servers on the loopback address for tests of downloads.
//
//     WebServer server({.body = "proxies: []"});
//     download(server.url("/sub"));
//     EXPECT_EQ(server.requests()[0].target, "/sub");
#pragma once

#include <algorithm>

#include <poll.h>
#include <sys/socket.h>

#include "base/files.h"
#include "http/connect.h"
#include "http/server.h"
#include "platform/child.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {

// Gives the answers that the test has set, and keeps the requests.
class WebServer {
public:
    explicit WebServer(http::Answer first = {}, std::uint16_t port = 0)
        : answers_{std::move(first)},
          server_(http::Listener::tcp("127.0.0.1", port).take(), std::bind_front(&WebServer::serve, this)) {}

    // For the next requests in turn; the last one stays.
    void answer(std::deque<http::Answer> answers) {
        std::lock_guard guard(mutex_);
        answers_ = std::move(answers);
    }
    // While the server holds, requests are kept but not answered.
    void hold(bool holds) {
        std::lock_guard guard(mutex_);
        holds_ = holds;
        changed_.notify_all();
    }

    std::uint16_t port() const { return server_.port(); }
    std::string url(std::string_view target = "/") const {
        return fmt::format("http://127.0.0.1:{}{}", port(), target);
    }

    // Waits until at least so many have come; throws if that takes a minute.
    std::vector<http::Incoming> requests(std::size_t at_least = 0) {
        std::unique_lock lock(mutex_);
        if (!wait_until(changed_, lock, Wait(std::chrono::minutes(5)),
                        [&] { return requests_.size() >= at_least; }))
            throw std::runtime_error("the request didn't come");
        return requests_;
    }

private:
    http::Answer serve(http::Incoming const& request, Wait const& wait) {
        std::unique_lock lock(mutex_);
        requests_.push_back(request);
        changed_.notify_all();
        wait_until(changed_, lock, wait, [&] { return !holds_; });
        auto answer = answers_.front();
        if (answers_.size() > 1) answers_.pop_front();
        return answer;
    }

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<http::Answer> answers_;
    std::vector<http::Incoming> requests_;
    bool holds_ = false;
    http::Server server_;
};

// Answers every request with these bytes, whatever they are, then repeats `endlessly` or hangs up.
class RawServer {
public:
    explicit RawServer(std::string bytes, std::string endlessly = {})
        : thread_("raw-server", [=, this](Wait const& wait) {
              while (auto connection = listener_.accept(wait)) {
                  std::array<char, 8192> request;
                  if (wait_ready(connection->get(), POLLIN, wait))
                      recv(connection->get(), request.data(), request.size(), 0);
                  write(connection->get(), bytes, wait);
                  while (!endlessly.empty() && write(connection->get(), endlessly, wait)) {
                  }
              }
          }) {}

    std::uint16_t port() const { return listener_.port(); }
    std::string url(std::string_view target = "/") const {
        return fmt::format("http://127.0.0.1:{}{}", port(), target);
    }

private:
    static bool write(int socket, std::string_view bytes, Wait const& wait) {
        while (!bytes.empty()) {
            auto sent = wait_ready(socket, POLLOUT, wait)
                            ? ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL)
                            : -1;
            if (sent < 0) return false;
            bytes.remove_prefix(sent);
        }
        return true;
    }

    http::Listener const listener_ = *http::Listener::tcp("127.0.0.1", 0);
    LoopThread thread_;
};

// `openssl s_server` with a self-signed certificate for "localhost". Every path has a status page.
class TlsServer {
public:
    // Take a port below 32768, which the system gives to no connection by itself.
    explicit TlsServer(std::uint16_t port, std::vector<std::string> options = {}) : port_(port) {
        Wait const limit(std::chrono::minutes(10));
        std::string const certificate = folder_.path() / "certificate", key = folder_.path() / "key";
        (void)run_program(
            {.path = "openssl",
             .arguments = {"req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes",
                           "-subj", "/CN=localhost", "-addext", "subjectAltName=DNS:localhost", "-keyout",
                           key, "-out", certificate}},
            limit);
        options.insert(options.begin(), {"s_server", "-accept", std::to_string(port), "-cert", certificate,
                                         "-key", key, "-quiet"});
        if (std::ranges::count(options, "-HTTP") == 0) options.push_back("-www");
        server_ = Child::start({.path = "openssl", .arguments = std::move(options), .folder = folder_.path()})
                      .take();
        while (!http::connect(fmt::format("127.0.0.1:{}", port), "", limit))
            if (!sleep_for(std::chrono::milliseconds(10), limit))
                throw std::runtime_error("openssl doesn't listen");
    }
    // Speaks only TLS 1.1.
    static TlsServer legacy(std::uint16_t port) {
        return TlsServer(port, {"-tls1_1", "-cipher", "ALL:@SECLEVEL=0"});
    }

    std::string url(std::string_view target = "/") const {
        return fmt::format("https://localhost:{}{}", port_, target);
    }
    // With the option "-HTTP": the whole answer, head included, to a request for "/NAME".
    void serve(std::string_view name, std::string_view answer) const {
        auto const saved = save_file_atomically(folder_.path() / name, answer);
        if (!saved) throw std::runtime_error(saved.failure().full());
    }
    std::string certificate() const { return read_bytes(folder_.path() / "certificate").take(); }

private:
    TemporaryFolder const folder_;
    std::uint16_t const port_;
    std::shared_ptr<Child> server_;
};

}  // namespace tolmo
