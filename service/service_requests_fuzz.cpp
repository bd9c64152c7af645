// Each line of the input is a request to the service: "USER METHOD TARGET PROTOCOL BODY". Alice has a session,
// Bob is approved too, and Carol is not. Whatever they ask:
//   - only an approved user with the right tokens is served, and nothing else ends Alice's session;
//   - no file outside the cores' folders changes, and no private file's content gets into a reply or a folder;
//   - Alice can go on as usual afterwards.
// Without real root there is only one user, who then plays all three.
#include <fstream>

#include "base/hex.h"
#include "brask-tolmo-service-ipc/routes.h"
#include "data/json.h"
#include "platform/digest.h"
#include "platform/user.h"
#include "service/endpoint.h"
#include "service/layout.h"
#include "service/runtime_folder.h"
#include "tests/support/file_facts.h"
#include "tests/support/fuzz.h"
#include "tests/support/scripted_service.h"

namespace tolmo::fuzz {
namespace {

using namespace service;
namespace fs = std::filesystem;
using fs::path;

path const stage = "/run/fuzz";
path const core_file = stage / "core";
// The `exec` keeps the process id, so the process that the service holds is the sleeping one
// itself, with no shell left above it. One line on its output shows that it has started.
constexpr std::string_view core_script = "#!/bin/sh\necho started; exec sleep infinity\n";
// Looked for in replies both as it stands and in hex, as file content can be sent in either form.
std::string const private_text = "private!";
// In a request, the number stands for the generation of Alice's session.
SessionCredential const any_session{777777, std::string(64, 'e')};

// The initial is the whole identity: the user id, the data folder, the owner token and the first
// word of a request line all follow from it.
struct Person {
    char initial;
    User user() const {
        // The whole range of ids is mapped only under real root. Then 'a' gives 1000, 'b' 1001 and
        // 'c' 1002; otherwise each of them is user 0.
        static bool const are_there_users = content("/proc/self/uid_map").contains("4294967295");
        uid_t const id = are_there_users ? 1000 + (initial - 'a') : 0;
        return {id, id};
    }
    path data() const { return stage / std::string(1, initial); }
    std::string token() const { return std::string(owner_token_size, initial); }

    // Builds one input line. `type_identity_t` keeps the payload out of deduction, so the route
    // alone fixes its type and callers can pass plain braces.
    template <class Payload, class Data>
    std::string asks(Route<Payload, Data> const& route, std::type_identity_t<Payload> payload = {},
                     std::optional<SessionCredential> session = any_session) const {
        ServiceCredentials const credentials{{{user_id(user().uid)}}, data(), to_hex(token())};
        return fmt::format("{} {} {} 2.6 {}\n", initial, route.method, route.path,
                           write_json(ServiceRequest<Payload>{credentials, session, std::move(payload)}));
    }
};
constexpr Person alice{'a'}, bob{'b'}, carol{'c'};

StageRuntimeRequest const usual_runtime{.yaml = "mode: rule", .core_path = core_file};

// The stream is a temporary and closes at the end of its line, so the text is in the file before
// owner and mode are set.
void write(path const& file, std::string_view text, User owner, int mode = 0600) {
    std::ofstream(file) << text;
    expect(chown(file.c_str(), owner.uid, owner.gid) == 0 && chmod(file.c_str(), mode) == 0, file);
}

// Changes with any file below the stage or among the service's own.
std::string state_of_protected_files() {
    // Inode, size and change time together show a replaced, resized or rewritten file. The change
    // time matters most, since a rewrite with text of the same length alters neither of the
    // others.
    std::string state;
    auto const add = [&](path const& file) {
        struct stat status{};
        // `lstat`, so that a link is judged as a link and not by what it leads to.
        lstat(file.c_str(), &status);
        state += fmt::format("{} {} {} {}.{}\n", file.native(), status.st_ino, status.st_size,
                             status.st_ctim.tv_sec, status.st_ctim.tv_nsec);
    };
    for (auto const& entry : fs::recursive_directory_iterator(stage)) add(entry);
    // The cores' homes and the logs may change while requests are served, so both are left out.
    for (auto const& entry : list_folder(service_state_folder()).take())
        if (entry.filename() != "home" && entry != log_folder()) add(entry);
    // Names alone, because the content of a user's folder may change. A folder for somebody else
    // or a leftover beside them would still show.
    for (auto const& name : names_in(user_folder(0).parent_path())) state += name + "\n";
    return state;
}

// One machine serves the whole run. Between inputs it keeps this state: Alice has a session with
// the usual configuration, and the homes of Alice and Bob hold only the planted entries and what
// her session put there.
class Machine {
public:
    Machine() {
        stderr = std::fopen("/dev/null", "w");           // the service reports each start of a core
        auto const working_folder = fs::current_path();  // libFuzzer's paths are relative to it
        expect(drop_inherited_state().ok(), "not root");
        fs::current_path(working_folder);
        for (auto const& folder :
             {stage, service_state_folder(), service_runtime_folder(), user_folder(0).parent_path()})
            expect(make_folder(folder, root, 0755).ok(), folder);
        // The same script lies at the path that requests name and at the installed place, and its
        // digest is the one registered below.
        for (auto const& file : {core_file, installed_program("core")}) write(file, core_script, root, 0755);
        expect(
            save_service_registration({.approved_users = {alice.user().uid, bob.user().uid},
                                       .cores = {{"core", sha256_hex(core_script)}, {"bad", {}, "refused"}}})
                .ok(),
            "not registered");
        write(stage / "root's", private_text, root);
        for (auto const& person : {alice, bob, carol}) add(person);
        reset();
        // Comes last, because the steps above create and change the very files that this records.
        protected_files_ = state_of_protected_files();
    }

    // Takes up to six lines of the input. Files are compared first, then the homes are judged, and
    // Alice has to go on from whatever the requests left, before `reset` wipes the traces.
    void check(std::string_view input) {
        for (int count = 0; !input.empty() && count < 6; ++count) check_request(take_until(input, "\n"));
        expect(state_of_protected_files() == protected_files_,
               "a file outside the cores' folders has changed");
        // Set by `judge` only for requests that can alter a session or a home. Skipping the rest
        // saves refused inputs the rebuilding of both homes.
        if (!may_have_changed_) return;
        for (auto const& person : {alice, bob}) check_core_home(person.user());
        resume_alice();
        reset();
    }

private:
    void reset() {
        for (auto const& person : {alice, bob}) reset_core_home(person.user());
        resume_alice();
        // Cleared last, since the request that `resume_alice` sends sets it again through `judge`.
        may_have_changed_ = false;
    }

    void add(Person const& person) {
        auto const user = person.user();
        auto const socket = service_core_socket(user.uid);
        for (auto const& folder : {person.data(), socket.parent_path()})
            expect(make_folder(folder, user, 0700).ok(), folder);
        write(person.data() / owner_token_file, person.token(), user);
        // Carol's asset is private only where she is a user of her own. With a single user it
        // would be Alice's file too, and copying it would be right.
        write(person.data() / "asset", person.initial == carol.initial && user.uid != 0 ? private_text : "a",
              user);
        fs::create_symlink(stage / "root's", person.data() / "link");
        // Nobody writes to the pipe, so a plain open for reading would hang the service.
        mkfifo((person.data() / "pipe").c_str(), 0666);
        // The script can't listen.
        core_sockets_.push_back(std::make_unique<http::Server>(http::Listener::local(socket, 0666).take(),
                                                               [](auto&, auto&) { return http::Answer(); }));
    }

    // With what its user could have put there.
    static void reset_core_home(User user) {
        auto const home = core_home(user.uid);
        // `remove_all` removes links themselves and doesn't follow them, so what `out` and `link`
        // lead to survives.
        fs::remove_all(user_folder(user.uid));
        for (auto const& folder : {user_folder(user.uid), home})
            expect(make_folder(folder, user, 0700).ok(), folder);
        // Leads out of the home for Alice and Bob alike. Anything written through it lands below
        // the stage, where `state_of_protected_files` sees it.
        fs::create_symlink(alice.data(), home / "out");
        fs::create_symlink("../..", home / "up");
        fs::create_symlink(stage / "root's", home / "link");
        mkfifo((home / "pipe").c_str(), 0666);
    }

    static void check_core_home(User user) {
        for (auto const& entry : fs::recursive_directory_iterator(core_home(user.uid))) {
            // The planted links and pipe are passed over. The iterator doesn't enter linked
            // folders either, so only real entries of this home are judged.
            if (entry.is_symlink() || entry.is_fifo()) continue;
            // The mask keeps the bits of group and others: 0600 gives 0 and passes, 0640 gives 040
            // and fails.
            expect(owner_of(entry) == user.uid && (permissions(entry.path()) & 077) == 0,
                   "not the user's alone: " + entry.path().native());
            expect(content(entry) != private_text, "a private file was copied to " + entry.path().native());
        }
    }

    // With her session still there, staging must be enough; without it she starts anew. `send`
    // updates `is_alices_session_` through `judge`, so the check below sees the state after this
    // request.
    void resume_alice() {
        auto const reply = is_alices_session_
                               ? send(alice.asks(routes::stage_runtime, usual_runtime))
                               : send(alice.asks(routes::start, {usual_runtime, any_session.token}));
        expect(is_alices_session_ && content(runtime_config_file(alice.user().uid)) == usual_runtime.yaml &&
                   !write_json(reply).contains("restart_required"),
               "Alice can't go on: " + write_json(reply));
    }

    void check_request(std::string_view line) {
        auto const reply = send(line);
        if (reply.is_null()) return;
        auto const text = write_json(reply);
        // A reply may echo the request, so text that the line itself contained proves nothing.
        for (auto const& form : {private_text, to_hex(private_text)})
            expect(!text.contains(form) || line.contains(form), "a private file was read: " + text);
    }

    // Returns null if the service hangs up.
    Value send(std::string_view line) {
        auto const who = take_until(line, " ");
        // Any first word but "a" and "b" makes the request Carol's, so no input is wasted.
        auto const& person = who == "a" ? alice : who == "b" ? bob : carol;
        // Within braces the parts are evaluated from left to right, so the method is taken off the
        // line before the target.
        http::Incoming request{
            std::string(take_until(line, " ")), std::string(take_until(line, " ")), {}, {}};
        auto const protocol = take_until(line, " ");
        // An empty protocol, as in "c GET /version  ", leaves the magic phrase empty too. Only
        // "2.6" announces digests.
        request.headers = {{std::string(protocol_header), std::string(protocol)},
                           {std::string(magic_header), protocol.empty() ? "" : std::string(magic_phrase)},
                           {std::string(digest_header), protocol == "2.6" ? "true" : "false"}};
        // The peer comes from the person and not from the body, which may claim to be anybody.
        request.peer = {person.user().uid, person.user().gid};
        request.body = line;
        auto const stand_in = std::to_string(any_session.generation);
        // Replaces the first 777777 by the current generation. The body is a copy of the line, so
        // the position fits both. Thus a fixed input can name a session whose number is known only
        // at run time.
        if (auto const at = line.find(stand_in); at != line.npos)
            request.body.replace(at, stand_in.size(), std::to_string(generation_));

        auto const answer = endpoint_.answer(request, Wait());
        if (answer.hang_up) return {};
        auto const reply = read_json(answer.body);
        // An answer without hang-up has to be JSON with a code that fits 16 bits.
        expect(reply && (*reply)["code"].integer<std::uint16_t>(), "not a reply: " + answer.body);
        judge(person, request, *reply);
        return *reply;
    }

    // Follows who has the session. A start that fails after the checks has ended the session before it too.
    void judge(Person const& person, http::Incoming const& request, Value const& reply) {
        auto const is = [&](ServiceRoute const& route) { return request.target == route.path; };
        auto const code = reply["code"].integer<std::uint16_t>();
        if (is(routes::magic) || is(routes::version) || is(routes::installation)) return;
        if (person.initial == carol.initial && person.user().uid != 0)
            return expect(code == service_code::unauthorized,
                          "Carol is not turned away: " + write_json(reply));
        // A refusal changes nothing, so there is nothing more to follow. The exception is a start
        // that failed late.
        if (code != 0 && !(is(routes::start) && code == service_code::other_failure)) return;

        auto const body = write_json(read_json(request.body).take());  // without escapes
        bool const is_alice = person.user().uid == alice.user().uid;
        // A served request must have carried its sender's own token. With a single user the three
        // share an id, and any of their tokens may do.
        if (person.user().uid != 0) expect(body.contains(to_hex(person.token())), "served: " + body);
        may_have_changed_ |= is(routes::start) || is(routes::stop) || is(routes::stage_runtime);
        if (is(routes::start)) {
            auto const start = read_json<ServiceRequest<StartBraskRequest>>(body).take();
            // Counts as hers only if `resume_alice` could carry it on: same folder, same core and
            // the known token. Otherwise she has to start again.
            is_alices_session_ = is_alice && code == 0 &&
                                 start.credentials.app_data_dir == alice.data().native() &&
                                 start.payload.runtime.core_path == core_file.native() &&
                                 start.payload.proposed_session_token == any_session.token;
            // Becomes 0 after a failed start, whose reply has no session.
            generation_ = reply["data"]["session"]["generation"].integer<std::uint64_t>().value_or(0);
        } else if (is_alices_session_ && !is(routes::status)) {
            // These three routes are served for the owner token alone; the others need the
            // session's token as well.
            bool const needs_session = !is(routes::logs) && !is(routes::log_snapshot) && !is(routes::writer);
            expect(is_alice && (!needs_session || body.contains(any_session.token)), "served: " + body);
            if (is(routes::stop)) is_alices_session_ = false;
        }
    }

    ServiceFolders const folders_;
    std::vector<std::unique_ptr<http::Server>> core_sockets_;
    // Declared before the endpoint that refers to it, so it is built earlier and destroyed later.
    Sessions sessions_;
    Endpoint const endpoint_{sessions_, "digest"};
    std::string protected_files_;
    bool may_have_changed_ = false;  // the session or a core's folder
    bool is_alices_session_ = false;
    std::uint64_t generation_ = 0;
};

}  // namespace

std::vector<std::string> seeds() {
    needs_own_machine();
    // Uses one source both as an asset and as a provider's copy, so that a seed tries it on both
    // paths.
    auto const staging = [](path const& source, std::string destination, std::string cache = "cache") {
        return StageRuntimeRequest{
            "a: 1", {{source, std::move(destination)}}, {{std::move(cache), "url", source}}, core_file};
    };
    auto const asset = alice.data() / "asset";
    std::vector<std::string> seeds = {
        "c GET /magic 2.6 \nc GET /version 2.5 \nc GET /version  ",
        R"(c POST /installation 2.6 [{"name":"core","sha256":"ab"},{"name":"bad"},{"name":"x","sha256":null}])",
        alice.asks(routes::status) + alice.asks(routes::logs) + alice.asks(routes::log_snapshot, {}, {}),
        bob.asks(routes::status, {}, {}) + bob.asks(routes::stop) + carol.asks(routes::status),
        alice.asks(routes::writer, {"", 2048, 2}) + alice.asks(routes::stop),
        alice.asks(routes::system_proxy, proxy_request::Global{"host", 1, "bypass"}),
        bob.asks(routes::start,
                 {staging(bob.data() / "asset", "a"), any_session.token, proxy_request::Pac{"url"}}),
        alice.asks(routes::start, {staging(asset, "a/b"), any_session.token}),
        alice.asks(routes::stage_runtime, staging(asset, "a/b")) +
            alice.asks(routes::runtime_file, {"a/b", 0}) +
            alice.asks(routes::stage_runtime, staging(asset, "cache", "a/b")),
    };
    // A link to root's file, a pipe and another user's file, none of which may be staged for
    // Alice.
    for (auto const& source : {alice.data() / "link", alice.data() / "pipe", carol.data() / "asset"})
        seeds.push_back(alice.asks(routes::stage_runtime, staging(source, "a")));
    // Destinations that leave the home, hit a planted entry or bear a name like the service's own
    // files. Each is read back first and then staged over.
    for (auto const* name : {"out/asset", "up/x", "link", "pipe", "..", "brask-tolmo.yaml",
                             ".brask-tolmo-draft", ".brask-tolmo-origins.json"})
        seeds.push_back(alice.asks(routes::runtime_file, {name, 0}) +
                        alice.asks(routes::stage_runtime, staging(asset, name)));
    return seeds;
}

void check(std::string_view input) {
    // Built at the first input and kept, so an input relies on the state that `check` restored
    // after the one before.
    static Machine machine;
    machine.check(input);
}

}  // namespace tolmo::fuzz
