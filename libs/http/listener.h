// Sockets on which a server waits for connections.
#pragma once

#include <cstdint>
#include <string>

#include <sys/types.h>

#include "base/descriptor.h"
#include "base/failure.h"
#include "base/wait.h"

namespace tolmo::http {

class Listener {
public:
    // A socket file, by default one that only its owner can reach. A file that a dead server left behind is
    // replaced, and the file goes with the listener.
    static Result<Listener> local(std::string path, mode_t mode = 0600);
    // `address` is numeric, such as "127.0.0.1" or "::". Port 0 lets the system choose.
    static Result<Listener> tcp(std::string const& address, std::uint16_t port);
    // One that is already bound and listening.
    explicit Listener(Descriptor socket) : socket_(std::move(socket)) {}

    Listener(Listener&& other) noexcept;
    Listener& operator=(Listener&&) = delete;
    ~Listener();

    // The socket file stays when the listener goes.
    void leave_file() { file_.clear(); }

    std::uint16_t port() const;
    // The next connection, not blocking; fails only when the wait ends.
    Result<Descriptor> accept(Wait const& wait) const;

private:
    Descriptor socket_;
    std::string file_;
    std::uint64_t file_number_ = 0;  // another server may have replaced the file since
};

}  // namespace tolmo::http
