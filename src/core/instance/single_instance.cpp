#include "core/instance/single_instance.h"

#include <algorithm>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/files.h"
#include "base/print_error.h"
#include "base/secret.h"
#include "base/system_error.h"
#include "base/text_checks.h"
#include "brask-tolmo-logging/log.h"
#include "core/instance/hand_off.h"
#include "core/owner_identity/private_files.h"
#include "http/client.h"
#include "http/encoding.h"
#include "platform/child.h"
#include "platform/folders.h"
#include "platform/listening.h"
#include "utils/deep_link.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;
using std::filesystem::path;

struct Lock {
    path place;
    Descriptor opened;
};

// On a full or read-only disk that lacks the file, the folder itself is locked. The program must start there too:
// only it can turn off a proxy that a killed run has left on.
Result<Lock> open_lock(path const& file) {
    auto const made = make_private_folder(file.parent_path());
    auto opened = made ? open_user_lock_file(file) : made.failure();
    if (opened) return Lock{file, opened.take()};
    auto const& why = opened.failure();
    if (!is_system_error(why, ENOSPC) && !is_system_error(why, EDQUOT) && !is_system_error(why, EROFS))
        return why;
    auto folder = file.parent_path();
    while (is_missing(folder)) folder = folder.parent_path();
    Descriptor instead(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!instead) return why;
    return Lock{std::move(folder), std::move(instead)};
}

// Whether an instance that had no room for the file has locked this folder, or one above it that was there already.
bool is_locked_by_folder(path folder) {
    for (;; folder = folder.parent_path()) {
        Descriptor const opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        struct stat status{};
        if (!opened || fstat(opened.get(), &status) != 0 || status.st_uid != getuid()) return false;
        if (flock(opened.get(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK) return true;
        if (folder == folder.root_path()) return false;
    }
}

// Returns a closed descriptor while another process has the lock.
Result<Descriptor> try_lock(path const& file) {
    auto lock = TRY(open_lock(file).context("failed to initialize singleton lock"));
    if (flock(lock.opened.get(), LOCK_EX | LOCK_NB) == 0) {
        bool const is_ours = is_file_at(lock.opened, lock.place) &&
                             (lock.place != file || !is_locked_by_folder(file.parent_path()));
        return is_ours ? std::move(lock.opened) : Descriptor();
    }
    if (errno == EWOULDBLOCK) return Descriptor();
    return SystemError().context("failed to lock singleton file").context("failed to acquire singleton lock");
}

http::Headers hand_off_headers(std::string const& instance_token, std::string const& start_id) {
    http::Headers headers{
        {hand_off::token_header, instance_token},
        {hand_off::start_id_header, start_id},
        {hand_off::program_header, http::percent_encode(own_program().value_or("").native(), "/")}};
    for (auto const* variable : {"XDG_ACTIVATION_TOKEN", "DESKTOP_STARTUP_ID"}) {
        auto const* activation = std::getenv(variable);
        if (!activation || !*activation || !is_visible_ascii(activation)) continue;
        headers.emplace_back(hand_off::activation_header, activation);
        break;
    }
    return headers;
}

// Returns whether the running instance has accepted the request. Fails if there is no way to ask it.
Result<bool> probe_running_instance(path const& record_file, std::string_view first_argument,
                                    std::string const& start_id, Wait const& wait) {
    auto const record = TRY(
        read_instance_record(record_file).context("the program runs already, but this start can't reach it"));
    auto target = is_deep_link(first_argument)
                      ? fmt::format("{}?{}={}", hand_off::open_link_path, hand_off::link_key,
                                    http::form_encode(first_argument))
                      : std::string(hand_off::show_window_path);
    auto reply = http::send(
        {.url = fmt::format("http://127.0.0.1:{}{}", record.port, target),
         .headers = hand_off_headers(record.token, start_id),
         .check_peer =
             [&](pid_t, uid_t) { return check_own_server({*IpAddress::parse("127.0.0.1"), record.port}); }},
        wait);
    return reply && reply->status / 100 == 2;
}

// The previous port if it is free: the desktop and its clients may still hold a PAC address with it.
Result<http::Listener> reserve_port(Result<InstanceRecord> const& previous) {
    if (previous)
        if (auto listener = http::Listener::tcp("127.0.0.1", previous->port)) return listener;
    return http::Listener::tcp("127.0.0.1", 0).context("failed to reserve embedded server port");
}

Result<Instance> become_instance(Descriptor lock, path const& record_file) {
    auto const previous = read_instance_record(record_file);
    auto listener = TRY(reserve_port(previous));
    InstanceRecord record{.port = listener.port(), .token = random_token()};
    if (auto written = write_instance_record(record_file, record); !written) {
        print_error("[brask-tolmo] failed to persist singleton instance record: {}\n",
                    written.failure().full());
        // With what the file still says, a second start reaches this instance all the same.
        if (previous && previous->port == record.port) record = *previous;
    }
    return Instance{std::move(lock), std::move(listener), std::move(record)};
}

}  // namespace

Result<std::optional<Instance>> init_singleton(std::string_view first_argument, Wait const& wait) {
    log_debug(LogCategory::Setup, "开始检查单例实例...");
    auto const record_file =
        TRY(home_path(HomeEntry::InstanceRecord).context("failed to resolve singleton instance record path"));
    auto const lock_file = TRY(home_path(HomeEntry::InstanceLock));
    auto const start_id = random_token();
    Wait const limited(wait, 20s), for_record(wait, 3s);
    // On a busy machine, the instance may show its window long before its answer arrives. So each attempt waits longer.
    bool is_successor = false;
    for (Duration patience = 500ms;; patience = std::min<Duration>(2 * patience, 8s)) {
        if (auto lock = TRY(try_lock(lock_file))) {
            auto instance = TRY(become_instance(std::move(lock), record_file));
            instance.is_successor = is_successor;
            return instance;
        }
        is_successor = true;
        auto const accepted =
            probe_running_instance(record_file, first_argument, start_id, Wait(limited, patience));
        if (accepted && *accepted) return std::nullopt;
        if (!accepted && for_record.timed_out()) return accepted.failure();
        if (!sleep_for(50ms, limited)) return fail("another app instance is starting");
    }
}

void start_successor(Wait const& wait) {
    Wait const limited(wait, 1min);
    do {
        auto const program = own_program();
        auto const successor =
            program ? Child::start({.path = *program, .shares_our_streams = true, .outlives_us = true})
                    : program.failure();
        if (!successor) return log_failure(LogCategory::Window, successor.failure());
        (*successor)->leave_running();
        if (!(*successor)->wait_for_end(limited)) return;
    } while (sleep_for(1s, limited));
}

}  // namespace tolmo
