// A registered, running "service" whose answers a test writes, for what the real one never does.
//
//     ScriptedService service;
//     service.answer("/version", R"({"code":3,"message":"busy"})");
//     …
//     EXPECT_THAT(service.targets(), ElementsAre("/magic", "/version"));
#pragma once

#include <csignal>
#include <map>

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/vfs.h>
#include <sys/wait.h>

#include "brask-tolmo-service-ipc/registration.h"
#include "http/server.h"
#include "platform/child.h"
#include "platform/sockets.h"
#include "tests/support/own_machine.h"

namespace tolmo {

// The service's folders can't be moved, so a test that fills them needs tests/own-machine.
class ServiceFolders {
public:
    ServiceFolders() {
        if (!has_own_machine()) return;  // the test is about to be skipped
        struct statfs where = {};
        if (statfs(service_state_folder().parent_path().c_str(), &where) != 0 || where.f_type != TMPFS_MAGIC)
            throw std::runtime_error("this test must run under tests/own-machine");
    }
    ~ServiceFolders() {
        if (!has_own_machine()) return;
        std::error_code failed;
        remove_all(service_state_folder(), failed);
        remove_all(service_runtime_folder(), failed);
    }

    void register_service(std::optional<std::string> const& start_link = {}) const {
        create_directories(service_state_folder());
        create_directories(service_runtime_folder());
        if (!save_service_registration({.start_link = start_link, .approved_users = {}, .cores = {}}))
            throw std::runtime_error("the service can't be registered");
    }
};

// A process of the registered service's that hasn't come to its pid file and sockets yet.
inline std::shared_ptr<Child> start_silent_service() {
    auto const program = service_state_folder() / service_program;
    copy_file("/bin/sleep", program);
    auto service = Child::start({.path = program, .arguments = {"1000"}}).take();
    while (query_windows_service_status()->has_value()) std::this_thread::yield();
    return service;
}

class ScriptedService {
public:
    using Script = std::function<std::string(http::Incoming const&, Wait const&)>;

    ScriptedService() {
        folders_.register_service();
        server_.emplace(http::Listener(listen_as_service()), [this](auto const& request, Wait const& wait) {
            std::unique_lock lock(mutex_);
            requests_.push_back(request);
            auto const script = scripts_[request.target];
            lock.unlock();
            if (!script) return http::Answer{.status = 404};
            return http::Answer{.body = script(request, wait)};
        });
    }
    ~ScriptedService() {
        kill(holder_, SIGKILL);
        waitpid(holder_, nullptr, 0);
    }

    void script(std::string const& target, Script script) {
        std::lock_guard guard(mutex_);
        scripts_[target] = std::move(script);
    }
    void answer(std::string const& target, std::string body) {
        script(target, [body](auto&, auto&) { return body; });
    }

    std::vector<http::Incoming> requests() {
        std::lock_guard guard(mutex_);
        return requests_;
    }
    void forget_requests() {
        std::lock_guard guard(mutex_);
        requests_.clear();
    }
    std::vector<std::string> targets() {
        std::vector<std::string> targets;
        for (auto const& request : requests()) targets.push_back(request.target);
        return targets;
    }
    pid_t pid() const { return holder_; }

private:
    // A process can't see its own lock, and clients take the one that called listen() for the server. So a
    // child does both, and the test accepts on the socket that they share.
    Descriptor listen_as_service() {
        Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        service_socket().native().copy(address.sun_path, sizeof address.sun_path - 1);
        auto const pid_file = service_pid_file();
        if (bind(listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
            throw std::runtime_error("the service's socket is taken");
        holder_ = fork();
        if (holder_ == 0) {
            listen(listener.get(), 64);
            close_range(3, ~0U, 0);
            struct flock lock = {};
            lock.l_type = F_WRLCK;
            fcntl(open(pid_file.c_str(), O_WRONLY | O_CREAT, 0644), F_SETLK, &lock);
            for (;;) pause();
        }
        while (query_service_process()->state != ServiceProcess::State::Running) std::this_thread::yield();
        return listener;
    }

    ServiceFolders const folders_;
    pid_t holder_ = 0;
    std::mutex mutex_;
    std::map<std::string, Script> scripts_;
    std::vector<http::Incoming> requests_;
    std::optional<http::Server> server_;
};

}  // namespace tolmo
