// Sockets on which a server waits for connections.
#pragma once

#include <cstdint>
#include <string>

#include "base/descriptor.h"
#include "base/failure.h"
#include "base/wait.h"

namespace tolmo::http {

class Listener {
public:
    // A socket file that only its owner can reach. One that a dead server left behind is replaced, and
    // the file goes with the listener.
    static Result<Listener> local(std::string path);
    // `address` is numeric, such as "127.0.0.1" or "::". Port 0 lets the system choose.
    static Result<Listener> tcp(std::string const& address, std::uint16_t port);
    // One that is already bound and listening.
    explicit Listener(Descriptor socket) : socket_(std::move(socket)) {}

    Listener(Listener&& other) noexcept;
    Listener& operator=(Listener&&) = delete;
    ~Listener();

    std::uint16_t port() const;
    // The next connection, not blocking; fails only when the wait ends.
    Result<Descriptor> accept(Wait const& wait) const;

private:
    Descriptor socket_;
    std::string file_;
    std::uint64_t file_number_ = 0;  // somebody else may have replaced the file since
};

}  // namespace tolmo::http
