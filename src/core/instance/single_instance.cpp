#include "core/instance/single_instance.h"

#include <sys/file.h>

#include "base/secret.h"
#include "base/system_error.h"
#include "brask-tolmo-logging/log.h"
#include "core/instance/hand_off.h"
#include "core/owner_identity/private_files.h"
#include "http/client.h"
#include "http/encoding.h"
#include "platform/folders.h"
#include "utils/deep_link.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;
using std::filesystem::path;

Result<Descriptor> open_lock(path const& file) {
    TRY(make_private_folder(file.parent_path()));
    return open_user_lock_file(file);
}

// Returns a closed descriptor while another process has the lock.
Result<Descriptor> try_lock(path const& file) {
    auto lock = TRY(open_lock(file).context("failed to initialize singleton lock"));
    if (flock(lock.get(), LOCK_EX | LOCK_NB) == 0)
        return is_file_at(lock, file) ? std::move(lock) : Descriptor();
    if (errno == EWOULDBLOCK) return Descriptor();
    return Failure(SystemError())
        .context("failed to lock singleton file")
        .context("failed to acquire singleton lock");
}

// Returns whether the running instance has accepted the request.
bool probe_running_instance(path const& record_file, std::string_view first_argument,
                            std::string const& start_id, Wait const& wait) {
    auto record = read_instance_record(record_file);
    if (!record) return false;
    auto target = is_deep_link(first_argument)
                      ? fmt::format("{}?{}={}", hand_off::open_link_path, hand_off::link_key,
                                    http::form_encode(first_argument))
                      : std::string(hand_off::show_window_path);
    auto reply = http::send(
        {.url = fmt::format("http://127.0.0.1:{}{}", record->port, target),
         .headers = {{hand_off::token_header, record->token}, {hand_off::start_id_header, start_id}}},
        Wait(wait, 500ms));
    return reply && reply->status / 100 == 2;
}

// The previous port if it is free: the desktop and its clients may still hold a PAC address with it.
Result<http::Listener> reserve_port(path const& record_file) {
    if (auto previous = read_instance_record(record_file))
        if (auto listener = http::Listener::tcp("127.0.0.1", previous->port)) return listener;
    return http::Listener::tcp("127.0.0.1", 0).context("failed to reserve embedded server port");
}

Result<Instance> become_instance(Descriptor lock, path const& record_file) {
    auto listener = TRY(reserve_port(record_file));
    InstanceRecord record{.port = listener.port(), .token = random_token()};
    TRY(write_instance_record(record_file, record).context("failed to persist singleton instance record"));
    return Instance{std::move(lock), std::move(listener), std::move(record)};
}

}  // namespace

Result<std::optional<Instance>> init_singleton(std::string_view first_argument, Wait const& wait) {
    log_debug(LogCategory::Setup, "开始检查单例实例...");
    auto const record_file =
        TRY(home_path(HomeEntry::InstanceRecord).context("failed to resolve singleton instance record path"));
    auto const lock_file = TRY(home_path(HomeEntry::InstanceLock));
    auto const start_id = random_token();
    Wait const limited(wait, 20s);
    do {
        if (auto lock = TRY(try_lock(lock_file))) return TRY(become_instance(std::move(lock), record_file));
        if (probe_running_instance(record_file, first_argument, start_id, limited)) return std::nullopt;
    } while (sleep_for(50ms, limited));
    return fail("another app instance is starting");
}

}  // namespace tolmo
