#include "core/instance/instance_server.h"

#include "base/secret.h"
#include "base/text_checks.h"
#include "brask-tolmo-logging/log.h"
#include "core/instance/hand_off.h"
#include "core/proxy_control/proxy_target.h"
#include "http/encoding.h"
#include "platform/processes.h"
#include "platform/tcp_sockets.h"

namespace tolmo {

namespace {

http::Answer plain_text(int status, std::string text) {
    return {.status = status,
            .headers = {{"Content-Type", "text/plain; charset=utf-8"}},
            .body = std::move(text)};
}

// Any user of this machine can connect, and idle connections must not keep out the desktop or a second start. A link
// needs more room than the head of an ordinary request.
constexpr http::Limits limits{
    .largest_body = 1 << 20, .connections = 64, .replace_idle = true, .time_limit = std::chrono::seconds(5)};

constexpr std::string_view forward_path = "/commands/forward";

// The core runs as this user too, but connects for everyone who uses its ports.
bool is_own_program(http::Incoming const& request, std::uint16_t server_port) {
    auto const client = find_local_client(request.client_port, server_port);
    if (!client || client->user != geteuid()) return false;
    auto const processes = running_processes();
    return processes && std::ranges::none_of(*processes, [&](RunningProcess const& process) {
               return std::ranges::count(core_builds, process.name) > 0 && has_socket(process.pid, *client);
           });
}

}  // namespace

InstanceServer::InstanceServer(Needs needs)
    : needs_(std::move(needs)),
      server_(std::make_unique<http::Server>(
          std::move(needs_.instance.listener),
          [this](http::Incoming const& request, Wait const&) { return answer(request); },
          [](auto const&) { return limits; })) {}

void InstanceServer::shutdown_embedded_server() {
    log_info(LogCategory::Window, "shutting down embedded server");
    std::unique_lock lock(mutex_);
    auto const ending = std::move(server_);
    lock.unlock();  // the handlers that its destructor waits for may need the mutex
}

http::Answer InstanceServer::answer(http::Incoming const& request) {
    std::string_view const target = request.target;
    auto const path = target.substr(0, target.find('?'));
    auto const query = target.substr(std::min(path.size() + 1, target.size()));
    if (path == pac_path) return pac_route(request);
    if (path == forward_path) return forward_route(request, query);

    // Without the token, a guarded path looks like an unknown one.
    auto const* token = http::find(request.headers, hand_off::token_header);
    if (token && !is_visible_ascii(*token)) return {.status = 400};
    if (!token || !is_same_secret(*token, needs_.instance.record.token)) return {.status = 404};
    if (auto const* activation = http::find(request.headers, hand_off::activation_header))
        needs_.accept_activation(*activation);
    if (path == hand_off::show_window_path) return visible_route(request);
    if (path == hand_off::open_link_path) return scheme_route(request, query);
    return {.status = 404};
}

http::Answer InstanceServer::visible_route(http::Incoming const& request) {
    if (!takes_requests()) return plain_text(503, "starting");
    // The second start goes on asking until it can take this instance's place.
    auto const* program = http::find(request.headers, hand_off::program_header);
    if (needs_.gives_way_to(program ? http::percent_decode(*program) : "")) return plain_text(503, "ending");
    needs_.show_window();
    return plain_text(200, "ok");
}

http::Answer InstanceServer::scheme_route(http::Incoming const& request, std::string_view query) {
    auto links = http::parse_query(query);
    std::erase_if(links, [](auto const& pair) { return pair.first != hand_off::link_key; });
    if (links.size() != 1) return plain_text(400, "Invalid query string");
    if (!takes_requests()) return plain_text(503, "starting");
    if (needs_.gives_way_to({})) return plain_text(503, "ending");
    if (!is_repeated(request)) needs_.open_link(std::move(links.front().second));
    return plain_text(200, "ok");
}

bool InstanceServer::is_repeated(http::Incoming const& request) {
    auto const* start_id = http::find(request.headers, hand_off::start_id_header);
    std::lock_guard guard(mutex_);
    return start_id && !served_starts_.insert(*start_id).second;
}

std::string InstanceServer::hide_url(std::string url) {
    auto const key = random_token();
    auto const now = Clock::now();
    std::lock_guard guard(mutex_);
    std::erase_if(hidden_urls_, [&](auto const& each) { return each.second.expires < now; });
    hidden_urls_[key] = {std::move(url), now + std::chrono::minutes(5)};
    return fmt::format("http://127.0.0.1:{}{}?{}", embedded_server_port(), forward_path, key);
}

http::Answer InstanceServer::forward_route(http::Incoming const& request, std::string_view key) {
    std::unique_lock lock(mutex_);
    auto const hidden = hidden_urls_.find(key);
    if (hidden == hidden_urls_.end() || hidden->second.expires < Clock::now()) return {.status = 404};
    auto const url = hidden->second.url;
    lock.unlock();
    if (!is_own_program(request, embedded_server_port())) return {.status = 404};
    lock.lock();
    if (hidden_urls_.erase(std::string(key)) == 0) return {.status = 404};  // used meanwhile
    return {
        .status = 303,
        .headers = {{"Location", url}, {"Cache-Control", "no-store"}, {"Referrer-Policy", "no-referrer"}}};
}

http::Answer InstanceServer::pac_route(http::Incoming const& request) const {
    // A browser reads the script as soon as its address has been written, before the change is committed.
    auto const settings = needs_.config.settings.latest();
    // No web page may read the user's script, be it under a host name of its own that now leads to this machine,
    // or by loading it as a script of the page.
    if (auto const* host = http::find(request.headers, "Host")) {
        auto const name = std::string_view(*host).substr(0, host->rfind(':'));
        if (name != "127.0.0.1" && name != "localhost" &&
            name != value_of<&ITolmo::proxy_host>(*settings).view())
            return {.status = 404};
    }
    if (!needs_.core_running) return {.status = 503, .body = "PAC endpoint is inactive"};
    return {.headers = {{"Content-Type", "application/x-ns-proxy-autoconfig"},
                        {"X-Content-Type-Options", "nosniff"}},
            .body = pac_script(*settings, needs_.config.get_effective_mixed_port())};
}

}  // namespace tolmo
