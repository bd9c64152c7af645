/*
 * Answers the requests to the core's HTTP interface. answer() notes a request, then follows the
 * plan, which may hold the answer back or replace it. An upgrade gets a feed and a path below
 * "/ui/" a page; the rest goes to reply_to(), which finds the route, lets match() draw the names
 * from the path and calls the handler with a Call. Handlers return JSON text or a failure, and
 * reply_to() alone turns these into a status.
 */
#include "standins/core/interface.h"

#include <csignal>
#include <map>

#include "base/number.h"
#include "data/json.h"
#include "http/encoding.h"
#include "standins/core/config.h"
#include "standins/core/feeds.h"
#include "standins/core/plan.h"
#include "standins/core/refusal.h"
#include "standins/core/wire.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
// What one request brings to its handler. It refers to the core and the wait without owning them,
// so it must not outlive answer(), which makes it.
struct Call {
    Core& core;
    std::vector<std::string> names;  // what stands in the place of "{}" in the path
    std::map<std::string, std::string> query;
    Value body;
    Wait const& wait;

    std::string asked(std::string const& key) const {
        auto found = query.find(key);
        return found == query.end() ? "" : found->second;
    }
    // The real core reads a node's timeout into 16 bits and a group's into 32.
    template <class Number>
    Result<std::chrono::milliseconds> timeout() const {
        // Read as 32 bits and then held against the signed limit: with std::int16_t, 32767 passes
        // and 32768 is refused.
        auto const number = parse_decimal<std::uint32_t>(asked("timeout"));
        if (!number || std::cmp_greater(*number, std::numeric_limits<Number>::max())) return body_invalid();
        return std::chrono::milliseconds(*number);
    }
};

// A reply's JSON text. An empty one is a success without a body.
using Reply = Result<std::string>;

Reply done(Result<> const& result) {
    if (!result) return result.failure();
    return "";
}

std::string delay(std::uint16_t milliseconds) { return fmt::format("{{\"delay\":{}}}", milliseconds); }

Reply select(Call const& call) {
    if (!call.body["name"].text()) return body_invalid();
    auto const& group = call.names[0];
    auto const node = text_in(call.body, "name");
    // First the choice, then the memory: a choice that fails returns here and isn't remembered.
    TRY(call.core.loaded()->nodes.select(group, node, call.wait));
    call.core.remember(group, node);
    return "";
}

Reply unfix(Call const& call) {
    TRY(call.core.loaded()->nodes.unfix(call.names[0]));
    call.core.remember(call.names[0], "");
    return "";
}

Reply test(Call const& call) {
    auto const loaded = call.core.loaded();
    // Called only for its failure: an unknown node is refused before the timeout is looked at.
    TRY(loaded->nodes.one(call.names[0]));
    Wait const limit(call.wait, TRY(call.timeout<std::int16_t>()));
    return delay(TRY(loaded->nodes.test(call.names[0], call.asked("url"), limit)));
}

Reply test_in_provider(Call const& call) {
    Wait const limit(call.wait, TRY(call.timeout<std::int16_t>()));
    return delay(TRY(
        call.core.loaded()->nodes.test_in_provider(call.names[0], call.names[1], call.asked("url"), limit)));
}

Reply test_group(Call const& call) {
    // Read before the choice is undone, so a wrong timeout leaves the group as it was.
    Wait const limit(call.wait, TRY(call.timeout<std::int32_t>()));
    (void)unfix(call);  // a Selector keeps its choice
    return call.core.loaded()->nodes.test_group(call.names[0], call.asked("url"), limit);
}

Reply load(Call const& call) {
    if (!call.body.mapping()) return body_invalid();
    std::filesystem::path const file = text_in(call.body, "path");
    if (!file.empty() && !file.is_absolute()) return Refusal{400, "path is not a absolute path"};
    // Wrapped in a Refusal to get status 400; a plain failure would become 500 in reply_to().
    if (auto loaded = call.core.reload(file, call.asked("force") == "true"); !loaded)
        return Refusal{400, loaded.failure().full()};
    return "";
}

Reply say_ok(Call const&) { return R"({"status":"ok"})"; }

Reply update_page(Call const& call) {
    TRY(call.core.update_page());
    return say_ok(call);
}

Reply restart(Call const& call) {
    kill(getpid(), restart_signal);
    return say_ok(call);
}

Reply close_all(Call const& call) {
    call.core.connections().close_all();
    return "";
}

Reply close(Call const& call) {
    call.core.connections().close(call.names[0]);
    return "";
}

Reply nothing(Call const&) { return ""; }

struct Route {
    std::string_view method, path;
    Reply (*reply)(Call const&);
};

// The first route that fits in path and method wins, so "/providers/proxies/{}/healthcheck" must
// stand before "/providers/proxies/{}/{}", which would take "healthcheck" for a name.
constexpr Route routes[] = {
    {"GET", "/version",
     [](Call const&) -> Reply { return write_json(Mapping{{"meta", true}, {"version", version()}}); }},
    {"GET", "/configs", [](Call const& call) -> Reply { return call.core.settings(); }},
    {"PUT", "/configs", load},
    {"PATCH", "/configs", [](Call const& call) { return done(call.core.patch(call.body)); }},
    {"POST", "/configs/geo", nothing},
    {"POST", "/restart", restart},
    {"POST", "/upgrade", say_ok},
    {"POST", "/upgrade/ui", update_page},
    {"POST", "/upgrade/geo", nothing},
    {"POST", "/cache/dns/flush", nothing},
    {"POST", "/cache/fakeip/flush", nothing},
    {"GET", "/proxies", [](Call const& call) -> Reply { return call.core.loaded()->nodes.all(); }},
    {"GET", "/proxies/{}", [](Call const& call) { return call.core.loaded()->nodes.one(call.names[0]); }},
    {"PUT", "/proxies/{}", select},
    {"DELETE", "/proxies/{}", unfix},
    {"GET", "/proxies/{}/delay", test},
    {"GET", "/group", [](Call const& call) -> Reply { return call.core.loaded()->nodes.groups(); }},
    {"GET", "/group/{}", [](Call const& call) { return call.core.loaded()->nodes.group(call.names[0]); }},
    {"GET", "/group/{}/delay", test_group},
    {"GET", "/providers/proxies",
     [](Call const& call) -> Reply { return call.core.loaded()->nodes.providers(); }},
    {"GET", "/providers/proxies/{}",
     [](Call const& call) { return call.core.loaded()->nodes.provider(call.names[0]); }},
    {"PUT", "/providers/proxies/{}",
     [](Call const& call) {
         return done(call.core.loaded()->nodes.update_provider(call.names[0], call.wait));
     }},
    {"GET", "/providers/proxies/{}/healthcheck",
     [](Call const& call) {
         return done(call.core.loaded()->nodes.test_provider(call.names[0], call.wait));
     }},
    {"GET", "/providers/proxies/{}/{}",
     [](Call const& call) {
         return call.core.loaded()->nodes.one_in_provider(call.names[0], call.names[1]);
     }},
    {"GET", "/providers/proxies/{}/{}/healthcheck", test_in_provider},
    {"GET", "/providers/rules",
     [](Call const& call) -> Reply { return call.core.loaded()->rules.providers(); }},
    {"PUT", "/providers/rules/{}",
     [](Call const& call) {
         return done(call.core.loaded()->rules.update_provider(call.names[0], call.wait));
     }},
    {"GET", "/rules", [](Call const& call) -> Reply { return call.core.loaded()->rules.all(); }},
    {"GET", "/connections", [](Call const& call) -> Reply { return call.core.connections().json(); }},
    {"DELETE", "/connections", close_all},
    {"DELETE", "/connections/{}", close},
};

// The names in a path, if it is the route's. A "/" within a name comes as a percent code.
std::optional<std::vector<std::string>> match(std::string_view route, std::string_view path) {
    std::vector<std::string> names;
    // Goes through both piece by piece: "/proxies/{}/delay" and "/proxies/a%2Fb/delay" agree in
    // the first and last, and give the name "a/b".
    while (!route.empty() && !path.empty()) {
        // Without another "/", find() gives npos, and npos - 1 is still large enough to mean the
        // rest.
        auto wanted = route.substr(1, route.find('/', 1) - 1), given = path.substr(1, path.find('/', 1) - 1);
        if (wanted == "{}")
            names.push_back(http::percent_decode(given));
        else if (wanted != given)
            return std::nullopt;
        route.remove_prefix(wanted.size() + 1);
        path.remove_prefix(given.size() + 1);
    }
    // Both must end together: "/proxies/" does not fit "/proxies", but fits "/proxies/{}" with an
    // empty name.
    if (!route.empty() || !path.empty()) return std::nullopt;
    return names;
}

http::Answer refuse(int status, std::string_view message) {
    return {.status = status,
            .headers = {{"Content-Type", "application/json"}},
            .body = on_the_wire(write_json(Mapping{{"message", message}}))};
}

http::Answer unknown_path() {
    return {.status = 404,
            .headers = {{"Content-Type", "text/plain; charset=utf-8"}},
            .body = "404 page not found\n"};
}

// An empty text becomes 204, a Refusal keeps its own status, and another failure is 500. A known
// path with the wrong method ends as 404, like an unknown one.
http::Answer reply_to(Call& call, std::string_view method, std::string_view path) {
    for (auto const& route : routes) {
        auto names = match(route.path, path);
        if (!names || route.method != method) continue;
        call.names = std::move(*names);
        auto reply = route.reply(call);
        if (reply && reply->empty()) return {.status = 204};
        if (reply) return {.headers = {{"Content-Type", "application/json"}}, .body = on_the_wire(*reply)};
        auto const* refusal = reply.failure().find<Refusal>();
        return refuse(refusal ? refusal->status : 500, reply.failure().message());
    }
    return unknown_path();
}

void note_request(http::Incoming const& request) {
    Mapping headers;
    for (auto const& [name, value] : request.headers) headers.set(name, value);
    note("request", {{"method", request.method},
                     {"target", request.target},
                     {"headers", headers},
                     {"body", request.body}});
}
}  // namespace

// The note comes before the plan, so that requests left hanging or answered by the plan are noted
// too.
http::Answer answer(Core& core, http::Incoming const& request, Wait const& wait) {
    note_request(request);
    auto planned = answer_in(read_plan(), request.method, request.target);
    // A year stands for no answer at all; the sleep is given `wait`, to end with it.
    if (planned["silent"].boolean(false)) sleep_for(24h * 365, wait);
    if (auto delay = time_in(planned, "after")) sleep_for(*delay, wait);
    // A planned status replaces the whole answer, and the core isn't touched. Without a planned
    // body, the client gets the message as JSON.
    if (auto status = planned["status"].integer<int>()) {
        if (auto const* body = planned["body"].text()) return {.status = *status, .body = body->str()};
        return refuse(*status, text_in(planned, "message"));
    }

    std::string_view target = request.target;
    auto path = target.substr(0, target.find('?'));
    // Without a "?" the path is the whole target, and one past it would make substr() throw: for
    // "/rules" that is 7 of 6, so min() gives 6 and an empty query.
    auto query = http::parse_query(target.substr(std::min(path.size() + 1, target.size())));
    // A body that can't be read as JSON counts as empty; handlers that need one refuse it
    // themselves.
    Call call{core, {}, {query.begin(), query.end()}, read_json(request.body).value_or({}), wait};
    if (http::find(request.headers, "Upgrade")) {
        auto const level = call.asked("level");
        // A wrong name shows by coming back different after its way to a Level and back. An empty
        // one passes, and the test holds for any feed, not only the log.
        if (!level.empty() && name_of(level_named(level)) != level) return refuse(400, "Body invalid");
        if (auto run_feed = feed(core, std::string(path), level))
            return {.status = 426, .on_websocket = std::move(run_feed)};
        return unknown_path();
    }
    // Needs the last slash: "/ui" alone goes on to the routes and ends as 404.
    constexpr std::string_view page = "/ui/";
    if (path.starts_with(page))
        return {.headers = {{"Content-Type", "text/html; charset=utf-8"}},
                .body = core.page(http::percent_decode(path.substr(page.size())))};
    auto reply = reply_to(call, request.method, path);
    // Unlike "after", this waits when the work is done, so the core has already changed while the
    // client still waits for the reply.
    if (auto delay = time_in(planned, "late")) sleep_for(*delay, wait);
    return reply;
}

}  // namespace tolmo::standin
