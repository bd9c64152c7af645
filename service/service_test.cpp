// The three programs, really installed on the tests' own machine. Requests are made by curl, as the user
// in question.
#include <csignal>
#include <fstream>
#include <future>
#include <set>
#include <sstream>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <net/if.h>
#include <poll.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include "base/files.h"
#include "base/hex.h"
#include "brask-tolmo-service-ipc/client.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/installer.h"
#include "data/json.h"
#include "http/client.h"
#include "http/connect.h"
#include "platform/child.h"
#include "platform/listening.h"
#include "platform/sockets.h"
#include "platform/user.h"
#include "service/layout.h"
#include "service/runtime_folder.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/file_facts.h"
#include "tests/support/own_machine.h"

namespace tolmo::service {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;
using fs::path;
using testing::HasSubstr;
using testing::Not;

// Plain numbers, which `chown` and `setpriv` take without an account of that name.
constexpr uid_t alice = 1000, bob = 1001;
path const stage = "/run/test";
path const programs = stage / "programs";
path const secret = stage / "secret";  // root's alone

// A failed ASSERT leaves only this helper, and the calling test goes on with the file as it is.
void write(path const& file, std::string_view text, uid_t owner = 0, int mode = 0600) {
    std::ofstream(file) << text;
    ASSERT_EQ(chown(file.c_str(), owner, owner), 0);
    fs::permissions(file, fs::perms(mode));
}

// A zombie's command line is empty, so it counts as ended. So does an id that has meanwhile gone
// to a program without "tolmo" in its command line.
bool has_ended(pid_t process) { return !content(fmt::format("/proc/{}/cmdline", process)).contains("tolmo"); }

// For another user the call becomes `setpriv --reuid 1001 --regid 1001 --clear-groups curl ...`.
// The old path is put among the arguments before it is replaced. Throws only if the program can't
// be run; its exit code is left to the test.
ProgramResult run_as(uid_t user, Program program) {
    if (user != 0) {
        auto const id = std::to_string(user);
        program.arguments.insert(program.arguments.begin(),
                                 {"--reuid", id, "--regid", id, "--clear-groups", program.path});
        program.path = "/usr/bin/setpriv";
    }
    auto run = run_program(std::move(program), Wait(5min));
    if (!run) throw std::runtime_error(run.failure().full());
    return run.take();
}

// A user without a socket of their own, as Bob is before his approval, falls back to the public
// one.
path socket_for(uid_t user) {
    return is_missing(service_socket(user)) ? service_socket() : service_socket(user);
}

ProgramResult curl(uid_t user, ServiceRoute const& route, std::string body,
                   std::string_view phrase = magic_phrase) {
    // `-f` turns an HTTP error into a nonzero exit code. The empty `Expect:` keeps curl from
    // asking for leave before it sends a large body, and `@-` takes the body from the input.
    return run_as(
        user, {.path = "curl",
               .arguments = {"-sf", "--unix-socket", socket_for(user), "-X", std::string(route.method), "-H",
                             "Expect:", "-H", fmt::format("{}: 2.6", protocol_header), "-H",
                             fmt::format("{}: {}", magic_header, phrase), "-H",
                             fmt::format("{}: true", digest_header), "--data-binary", "@-",
                             fmt::format("http://localhost{}", route.path)},
               .input = std::move(body)});
}

// A user's program.
struct Owner {
    // The token's letter follows from the id: 1001 % 10 is 1, which gives 'b'. Building an owner
    // twice for the same user and folder is fine, since the folder may exist and the token comes
    // out the same.
    explicit Owner(uid_t user, std::string const& folder = "data")
        : uid(user), data(stage / fmt::format("{}-{}", folder, user)) {
        fs::create_directory(data);
        fs::permissions(data, fs::perms(0700));
        EXPECT_EQ(chown(data.c_str(), user, user), 0);
        std::string const token(owner_token_size, static_cast<char>('a' + user % 10));
        write(data / owner_token_file, token, user);
        // The file holds the raw token, while requests carry it in hex.
        credentials = {{{user_id(user)}}, data, to_hex(token)};
    }

    // Sends whatever session the owner holds, which is none before the first start. An empty
    // output, as after a hang-up, isn't JSON and throws.
    template <class Payload, class Data>
    Response<Data> ask(Route<Payload, Data> const& route, std::type_identity_t<Payload> payload = {}) const {
        auto const out =
            curl(uid, route, write_json(ServiceRequest<Payload>{credentials, session, payload})).out;
        auto reply = read_json<Response<Data>>(out);
        if (!reply) throw std::runtime_error(fmt::format("{}: {:?}", route.path, out));
        return reply.take();
    }

    // The reply's code.
    int start() {
        // The same token for each start, so sessions of one owner differ only by their generation.
        std::string const token(64, 'e');
        auto const reply = ask(routes::start, {runtime, token});
        message = reply.message;
        // A refused start leaves the earlier session in place, so a test can go on asking about
        // the core that still runs.
        if (reply.data) session = {reply.data->session.generation, token};
        return reply.code;
    }
    // Throws if the reply has no data, so a refused status can't pass for an idle one.
    ServiceStatusSnapshot status() const { return ask(routes::status).data.value(); }
    // 0 stands for no core. Check it before passing it to `kill`, for which 0 means the caller's
    // own process group.
    pid_t core() const { return status().core_pid.value_or(0); }
    std::string stage_runtime() const { return write_json(ask(routes::stage_runtime, runtime).data); }

    // Sends only a list of cores, without credentials. Who asks is known from the socket's peer
    // alone.
    std::string inspect(std::vector<ExpectedCore> const& cores = {{"tolmo-mihomo"}}) const {
        return write_json(read_json(curl(uid, routes::installation, write_json(cores)).out).take()["data"]);
    }
    // Goes past the service, straight to the core's own socket, and as root.
    Value ask_core(std::string const& target) const {
        return read_json(http::send({.url = "http://localhost" + target, .socket = service_core_socket(uid)},
                                    Wait(5min))
                             ->body)
            .take();
    }

    uid_t uid;
    path data;
    ServiceCredentials credentials;
    std::optional<SessionCredential> session;
    StageRuntimeRequest runtime{.yaml = "mixed-port: 17890", .core_path = programs / "tolmo-mihomo"};
    std::string message;
};

// Puts the programs on the stage but installs nothing, so that a test can begin with a bare
// machine.
class Service : public testing::Test {
protected:
    void SetUp() override {
        NEEDS_OWN_MACHINE;
        ASSERT_THAT(content("/proc/self/mounts"), HasSubstr("own-opt /var/opt "))
            << "run this through tests/own-machine";
        // Set only after both checks. `TearDown` runs after a skipped or failed `SetUp` too, and
        // must not uninstall or delete anything on a machine that isn't the tests' own.
        is_own_machine_ = true;
        fs::create_directories(programs);
        // Set explicitly, since the umask could keep other users out of folders made above.
        for (auto const& folder : {stage, programs}) fs::permissions(folder, fs::perms(0755));
        for (auto name : {service_program, service_installer_program, service_uninstaller_program,
                          service_cores[0], service_cores[1]}) {
            // Copies, because tests append to them, replace them or change their owner.
            fs::copy_file(*sibling_program(name), programs / name);
            fs::permissions(programs / name, fs::perms(0755));
        }
        write(secret, "root's secret");
    }

    void TearDown() override {
        if (!is_own_machine_) return;
        // Runs after tests that have already uninstalled too, so removing what isn't there must
        // succeed as well.
        EXPECT_EQ(uninstall().code, 0);
        fs::remove_all(stage);
    }

    // Runs as root with `PKEXEC_UID` naming the user it acts for. The fixed arguments go in front,
    // so `{"--core-only"}` becomes `--prepare-install --prompt Please --core-only`. `PRIVATE` is
    // there to be dropped: a test looks for it in the core's environment.
    static ProgramResult install(uid_t user, std::vector<std::string> more = {"--core", "tolmo-mihomo",
                                                                              programs / "tolmo-mihomo"}) {
        more.insert(more.begin(), {"--prepare-install", "--prompt", "Please"});
        return run_as(0, {.path = programs / service_installer_program,
                          .arguments = more,
                          .environment = {{"PKEXEC_UID", std::to_string(user)},
                                          {"TOLMO_CORE_PLAN", stage / "plan.yaml"},
                                          {"PRIVATE", "1"}}});
    }
    static ProgramResult uninstall() { return run_as(0, {.path = programs / service_uninstaller_program}); }
    // Readable by others, because the core that reads it may run as Alice.
    static void plan(std::string_view yaml) { write(stage / "plan.yaml", yaml, 0, 0644); }
    static pid_t service() { return query_service_process()->pid; }

private:
    bool is_own_machine_ = false;
};

class ServiceWithUsers : public Service {
protected:
    void SetUp() override {
        Service::SetUp();
        // A failed ASSERT or a skip ends only the base's `SetUp`, so both have to be asked for
        // here.
        if (HasFatalFailure() || IsSkipped()) return;
        // Giving the stage away and taking it back fails where only one id is mapped.
        if (chown(stage.c_str(), alice, 0) != 0 || chown(stage.c_str(), 0, 0) != 0)
            GTEST_SKIP() << "there is no second user";
        // Approves Alice alone. Bob stays a stranger until a test installs for him.
        auto const installed = install(alice);
        ASSERT_EQ(installed.code, 0) << installed.err;
    }
};

TEST_F(Service, RunsACoreFromInstallationToRemoval) {
    ASSERT_EQ(install(0).code, 0);
    ServiceClient client({.default_timeout = 30s});
    EXPECT_EQ(client.get_service_version(Wait(5min))->data->build_version, "2.8.2");
    // No systemd runs here, so `enable_service` had no link to report.
    EXPECT_EQ((*open_registered_service())->start_link, std::nullopt);
    Owner owner(0);
    EXPECT_FALSE(owner.status().is_active);
    ASSERT_EQ(owner.start(), 0) << owner.message;
    EXPECT_EQ(owner.ask_core("/configs")["mixed-port"], 17890);
    EXPECT_EQ(owner.status().active_generation, owner.session->generation);
    EXPECT_FALSE(client.check_sidecar_handoff_allowed(Wait(5min)));
    EXPECT_TRUE(core_execution_is_locked());
    EXPECT_THAT(owner.inspect(), HasSubstr(R"("core_busy":true)"));
    // The core's output reaches the service a moment after the start has been answered.
    EXPECT_TRUE(
        eventually([&] { return write_json(owner.ask(routes::logs).data).contains("listening at"); }));
    EXPECT_THAT(*from_hex(*owner.ask(routes::log_snapshot).data), HasSubstr("Start initial configuration"));
    EXPECT_THAT(write_json(owner.ask(routes::system_proxy).data), HasSubstr("direct_fallback"));

    // Kept aside, since the next start overwrites the owner's session.
    auto const first = *owner.session;
    EXPECT_EQ(owner.ask(routes::stop).code, 0);
    EXPECT_TRUE(acquire_core_execution_lock());
    // The first stop ended the session, so the second finds none.
    EXPECT_EQ(owner.ask(routes::stop).code, 1002);

    // A reinstall ends the core, and its successor gives other generations.
    ASSERT_EQ(owner.start(), 0);
    auto const core = owner.core();
    write(installed_program("tolmo-mihomo.tmp-7-x"), "left by a killed installer");
    ASSERT_EQ(install(0).code, 0);
    EXPECT_TRUE(is_missing(installed_program("tolmo-mihomo.tmp-7-x")));
    EXPECT_TRUE(has_ended(core));
    EXPECT_EQ(owner.ask(routes::status).code, 1002);
    ASSERT_EQ(owner.start(), 0);
    // The start before the reinstall may have had `first + 1`. Only a number above that shows that
    // the new service doesn't hand out an old generation again.
    EXPECT_GT(owner.session->generation, first.generation + 1);

    // Taken down now, since there will be no service to ask afterwards.
    auto const running = {owner.core(), service()};
    // `stop_service` sends SIGCONT after SIGTERM, so a halted service can still act on it, and
    // kills a service that hasn't ended after 5 s.
    freeze(service());
    EXPECT_EQ(uninstall().code, 0);
    EXPECT_THAT(running, testing::Each(testing::Truly(has_ended)));
    EXPECT_TRUE(is_missing(service_state_folder()) && is_missing(service_runtime_folder()));
}

TEST_F(Service, ReportsUnusableCoresOnlyOnceItRuns) {
    EXPECT_THAT(install(0, {"--core-only"}).err, HasSubstr("not installed"));
    // A core's name becomes part of a path, so one with ".." is turned down as wrong usage, before
    // anything is created.
    EXPECT_EQ(install(0, {"--core", "../../../etc/x", programs / "tolmo-mihomo"}).code, 2);
    EXPECT_TRUE(is_missing(service_state_folder()));

    ASSERT_EQ(mkfifo((stage / "pipe").c_str(), 0600), 0);
    // Mode 0757 lets others write: they could change the core after it was approved.
    write(stage / "open", "core", 0, 0757);
    // One good core goes along with a bad one each time. The installer has to name the bad one in
    // a typed error, and the good one must still be ready.
    for (auto const& [file, verdict] : {std::pair{"none", "missing"},
                                        {"pipe", "not a regular file"},
                                        {"open", "writable by other users"}}) {
        auto const installed = launch_service_installer(
            programs / service_installer_program,
            {{"tolmo-mihomo", programs / "tolmo-mihomo"}, {"tolmo-mihomo-alpha", stage / file}}, false, "",
            Wait(5min));
        ASSERT_TRUE(!installed && installed.failure().find<InstallationVerificationError>()) << file;
        EXPECT_THAT(installed.failure().message(),
                    testing::ContainsRegex(fmt::format("cores; tolmo-mihomo-alpha: .*{}", verdict)));
        EXPECT_THAT(Owner(0).inspect(), HasSubstr(R"("state":"ready")"));
    }
    // The core is there but doesn't have the digest that the caller expects.
    EXPECT_THAT(Owner(0).inspect({{"tolmo-mihomo", "00"}}), HasSubstr("digest_mismatch"));
}

TEST_F(Service, RunsOnlyTheCoreThatWasApproved) {
    ASSERT_EQ(install(0).code, 0);
    Owner owner(0);
    ASSERT_EQ(owner.start(), 0);
    auto const core = owner.core(), first_service = service();
    auto const original = owner.runtime.core_path;
    // A POSIX record lock is lost as soon as its process closes any descriptor of the file. With
    // such a lock, a service that opened this link as a core would seem to have ended.
    fs::create_symlink(service_pid_file(), stage / "tolmo-mihomo");
    // 1003 is for readable programs that aren't the approved one, and 1004 for paths that yield no
    // program: missing, relative, a device or a link.
    for (auto const& [file, code] :
         std::vector<std::pair<std::string, int>>{{programs / "tolmo-mihomo-alpha", 1003},
                                                  {"/bin/sh", 1003},
                                                  {programs / "none", 1004},
                                                  {"tolmo-mihomo", 1004},
                                                  {"/dev/zero", 1004},
                                                  {"/proc/self/exe", 1004},
                                                  {stage / "tolmo-mihomo", 1004}}) {
        owner.runtime.core_path = file;
        EXPECT_EQ(owner.start(), code) << file;
    }
    EXPECT_EQ(service(), first_service) << "reading its pid file has cost the service its lock";

    owner.runtime.core_path = original;
    // The path stays the same but the content no longer has the approved digest, so even staging
    // is refused.
    std::ofstream(original, std::ios::app) << "newer";
    EXPECT_EQ(owner.ask(routes::stage_runtime, owner.runtime).code, 1003);
    // Approves the new content without a restart of the service. The old core goes on, and staging
    // reports that only a new start would run the approved program.
    ASSERT_EQ(install(0, {"--core-only", "--core", "tolmo-mihomo", original}).code, 0);
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("core_path_changed"));
    EXPECT_EQ(owner.core(), core);
    EXPECT_EQ(owner.start(), 0);
}

TEST_F(Service, StagesFilesAndHandsThemBack) {
    ASSERT_EQ(install(0).code, 0);
    Owner owner(0);
    auto const home = core_home(0);
    // Five bytes more than 1 MiB, so it takes two chunks: 1,048,576 bytes, or 2 MiB of hex, and
    // then "ggggg", which is 6767676767.
    std::string const large((1 << 20) + 5, 'g');
    write(owner.data / "geoip.dat", large);
    write(owner.data / "key", "first key");
    owner.runtime.assets = {{owner.data / "geoip.dat", "geoip.dat"}, {owner.data / "key", "a/b/key"}};
    write(owner.data / "list", "the program's");
    // A provider has a destination, an address and the program's own copy, which fills the cache
    // as long as the service has none.
    owner.runtime.remote_providers = {{"cache.yaml", "http://one", owner.data / "list"}};
    ASSERT_EQ(owner.start(), 0) << owner.message;
    EXPECT_EQ(content(home / "a/b/key"), "first key");
    EXPECT_EQ(content(home / "cache.yaml"), "the program's");

    // `std::get` throws if the reply is another alternative, such as an absent file.
    auto chunk = [&](std::uint64_t offset) {
        return std::get<runtime_file::Chunk>(*owner.ask(routes::runtime_file, {"geoip.dat", offset}).data);
    };
    EXPECT_EQ(chunk(0).hex.size(), 2 << 20);
    EXPECT_EQ(chunk(1 << 20).hex, "6767676767");
    // An offset beyond the end is no error. The chunk is empty but still tells the whole length,
    // 1,048,581, and even the largest offset mustn't overflow a sum.
    auto const past_end = chunk(UINT64_MAX);
    EXPECT_EQ(past_end.hex, "");
    EXPECT_EQ(past_end.len, large.size());
    // The copy reports its source's time and not the moment of copying.
    EXPECT_EQ(past_end.mtime_ns, stamp_of(owner.data / "geoip.dat")->changed);
    EXPECT_THAT(write_json(owner.ask(routes::runtime_file, {"no/such"}).data), HasSubstr("absent"));

    // What the core has downloaded stays until its source changes.
    write(home / "geoip.dat", "updated by the core");
    write(home / "cache.yaml", "from one");
    // This source changes, unlike the other two, so it alone is copied again below.
    write(owner.data / "key", "second key");
    owner.runtime.yaml = "mode: global";
    EXPECT_EQ(owner.stage_runtime(),
              R"({"outcome":"staged","config_path":"/var/opt/brask-tolmo/home/0/brask-tolmo.yaml"})");
    EXPECT_EQ(content(runtime_config_file(0)), "mode: global");
    EXPECT_EQ(content(home / "geoip.dat"), "updated by the core");
    EXPECT_EQ(content(home / "cache.yaml"), "from one");
    EXPECT_EQ(content(home / "a/b/key"), "second key");
    // The change time would move even if equal bytes were written.
    auto const staged = stamp_of(runtime_config_file(0))->changed;
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
    EXPECT_EQ(stamp_of(runtime_config_file(0))->changed, staged) << "the same text was written again";

    // A new core might refuse its configuration with them.
    ASSERT_EQ(owner.start(), 0) << owner.message;
    // A start puts the asset back to its source, but keeps the provider's cache, whose address and
    // source are unchanged.
    EXPECT_EQ(content(home / "geoip.dat"), large);
    EXPECT_EQ(content(home / "cache.yaml"), "from one");
    // Now the program's copy is newer than the one the cache came from, so it wins over what the
    // core had downloaded.
    write(owner.data / "list", "downloaded without the service");
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
    EXPECT_EQ(content(home / "cache.yaml"), "downloaded without the service");
    write(home / "cache.yaml", "");  // as after a power cut
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
    EXPECT_EQ(content(home / "cache.yaml"), "downloaded without the service");
    // An empty source counts as no source, and doesn't replace a cache with content.
    write(owner.data / "list", "");
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
    EXPECT_EQ(content(home / "cache.yaml"), "downloaded without the service");

    write(home / "GeoIP.dat", "from the earlier configuration's address");
    // Takes `a/b/key` out of the list, so the staged file must go too.
    owner.runtime.assets.pop_back();
    // A cache belongs to its address. With the new one the old content must go, even though there
    // is nothing yet to put in its place.
    owner.runtime.remote_providers = {{"cache.yaml", "http://two", owner.data / "not downloaded yet"}};
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
    EXPECT_TRUE(is_missing(home / "GeoIP.dat"));
    EXPECT_TRUE(is_missing(home / "a/b/key"));
    EXPECT_TRUE(is_missing(home / "cache.yaml"));

    // A file may lie in a folder where another's file was, and the other way round.
    write(home / "cache.yaml", "from two");
    // Folders with content stand where a provider's file and an old download would be, so a plain
    // `unlink` wouldn't do.
    fs::create_directories(home / "providers.yaml/x");
    fs::create_directories(home / "GeoIP.dat/x");
    // "a" was a folder for `a/b/key`, and `cache.yaml` is a file that now has to become a folder.
    // Staging has to clear both out of the way.
    owner.runtime.assets = {{owner.data / "key", "a"}};
    owner.runtime.remote_providers = {{"cache.yaml/inner.yaml", "http://two"},
                                      {"providers.yaml", "http://two"}};
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
    EXPECT_TRUE(is_directory(home / "cache.yaml"));
    EXPECT_TRUE(is_missing(home / "providers.yaml") && is_missing(home / "GeoIP.dat"));
    EXPECT_EQ(content(home / "a"), "second key");
}

TEST_F(Service, StartsALostCoreAgainUntilItGivesUp) {
    ASSERT_EQ(install(0).code, 0);
    Owner owner(0);
    ASSERT_EQ(owner.start(), 0);
    kill(owner.core(), SIGKILL);
    ASSERT_TRUE(eventually([&] { return owner.status().restart_count == 1; }));
    EXPECT_EQ(owner.status().last_core_exit_reason, "signal 9");
    EXPECT_EQ(owner.status().service_state, ServiceState::Running);

    // From here on a new core soon ends by itself with code 3, so restarting doesn't help.
    plan("{exit-after: 1, exit-code: 3}");
    // `core()` gives 0 while the lost core is being replaced, and `kill(0, SIGKILL)` would end the
    // tests themselves.
    if (auto core = owner.core()) kill(core, SIGKILL);
    ASSERT_TRUE(eventually([&] { return owner.status().service_state == ServiceState::Fatal; }));
    auto const status = owner.status();
    // Giving up keeps the session: its owner can still ask what happened, though there is no core.
    EXPECT_TRUE(status.is_active && !status.core_pid);
    // One restart after the first kill and three more before the service gave up.
    EXPECT_EQ(status.restart_count, 4);
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("core_not_running"));
    EXPECT_THAT(owner.inspect(), HasSubstr(R"("core_busy":false)"));
    EXPECT_TRUE(acquire_core_execution_lock());
}

TEST_F(Service, LeavesNothingHeldAfterAFailedStartOrAStubbornCore) {
    ASSERT_EQ(install(0).code, 0);
    Owner owner(0);
    {
        // Held by the test in the place of a core that runs without the service. The end of the
        // block releases it.
        auto const sidecar = acquire_core_execution_lock();
        EXPECT_EQ(owner.start(), 1010);
    }
    owner.runtime.yaml = "mode: nonsense";
    EXPECT_NE(owner.start(), 0);
    // The core's own complaint has to reach the user, not just the fact that it ended.
    EXPECT_THAT(owner.message, HasSubstr("invalid mode"));
    EXPECT_TRUE(acquire_core_execution_lock());

    owner.runtime.yaml = "mode: rule";
    ASSERT_EQ(owner.start(), 0) << owner.message;
    // A frozen core can't act on a polite request to end. The stop must succeed all the same and
    // leave the lock free.
    freeze(owner.core());
    EXPECT_EQ(owner.ask(routes::stop).code, 0);
    EXPECT_TRUE(acquire_core_execution_lock());
}

// At the end of a session the program doesn't wait for a slow core.
TEST_F(Service, EndsACoreWhoseProgramHasGoneDuringItsStart) {
    ASSERT_EQ(install(0).code, 0);
    Owner const owner(0);
    // Delays the core, so that the program can vanish while its start is still under way.
    plan("start-after: 1000");
    ServiceClient client({.default_timeout = 30s});
    // Stopping this makes the client give up its request, as if the program had ended.
    Wait const program;
    auto start = std::async(std::launch::async, [&] {
        return client.send(routes::start, owner.credentials, nullptr,
                           {owner.runtime, std::string(64, 'e'), {}}, program);
    });
    // Waits until there is a core. Stopping earlier could end the request before there was
    // anything to clean up.
    ASSERT_TRUE(eventually([] { return !ensure_no_running_core(); }));
    program.stop();
    EXPECT_FALSE(start.get());
    // Nobody is left to stop this core, so the service has to notice the lost client and end it.
    EXPECT_TRUE(eventually([] { return acquire_core_execution_lock().ok(); }));
}

// The program holds its lifecycle lock while the installer waits.
TEST_F(Service, InstallerStopsWaitingForAServiceThatHasEnded) {
    // Ends at once, so it can't answer the installer's questions.
    write(programs / service_program, "#!/bin/sh\nexit 1\n", 0, 0755);
    auto const begin = Clock::now();
    EXPECT_THAT(install(0).err, HasSubstr("the service did not start"));
    // `start_service` would go on asking for 30 s. Less than 25 s shows that it noticed the end of
    // its child and gave up early.
    EXPECT_LT(Clock::now() - begin, 25s * slowness);
}

TEST_F(Service, HasOneCoreAfterStartsAndInstallationsAtOnce) {
    // Two installers at once have to take turns, and the later one must cope with what the earlier
    // one left.
    auto other = std::async(std::launch::async, [] { return install(0); });
    EXPECT_EQ(install(0).code, 0);
    EXPECT_EQ(other.get().code, 0);
    // Four programs of one user, each with its own folder and token file. The vector is full
    // before the threads take references into it.
    std::vector<Owner> owners;
    for (auto folder : {"a", "b", "c", "d"}) owners.emplace_back(0, folder);
    std::vector<std::future<int>> starts;
    for (auto& owner : owners)
        starts.push_back(std::async(std::launch::async, [&] { return owner.start(); }));
    for (auto& start : starts) EXPECT_EQ(start.get(), 0);
    // Each start replaced the session before it, so only the last one's owner still has something
    // to stop.
    EXPECT_EQ(
        std::ranges::count_if(owners, [](Owner const& owner) { return owner.ask(routes::stop).code == 0; }),
        1);
    EXPECT_TRUE(ensure_no_running_core());
}

TEST_F(Service, KeepsSecretsOutOfTheCoresLog) {
    ASSERT_EQ(install(0).code, 0);
    // An error like those of a failed download, with a secret in the address's query.
    plan(R"(says: 'pull error: Get "http://a/b?token=hush": EOF')");
    Owner owner(0);
    ASSERT_EQ(owner.start(), 0);
    auto lines = [&] { return write_json(owner.ask(routes::logs).data); };
    ASSERT_TRUE(eventually([&] { return lines().contains("pull error"); }));
    // The lines kept for the program and the file on disk are both checked, as each could leak on
    // its own.
    for (auto const& log : {lines(), content(log_folder() / "core-0_latest.log")}) {
        EXPECT_THAT(log, HasSubstr("token=***"));
        EXPECT_THAT(log, Not(HasSubstr("hush")));
    }
}

TEST_F(Service, KeepsTheCoresLogWithinItsLimits) {
    ASSERT_EQ(install(0).code, 0);
    plan("print: true");
    Owner owner(0);
    // Asked before any start, so the limits apply to the core's log from its first line.
    EXPECT_EQ(owner.ask(routes::writer, {.directory = stage, .max_log_size = 4096, .max_log_files = 2}).code,
              0);
    ASSERT_EQ(owner.start(), 0);
    // Counts whatever lies in the log folder, the service's own log included.
    auto files = [] { return std::distance(fs::directory_iterator(log_folder()), {}); };
    // Waits until at least two logs were set aside. The core goes on printing until the stop, so a
    // missing limit would show as more than four files.
    ASSERT_TRUE(eventually([&] { return files() >= 4; }));
    EXPECT_EQ(owner.ask(routes::stop).code, 0);
    EXPECT_EQ(files(), 4) << "two set aside, the current one, and the service's own";
    // The 200 bytes leave room for the line that passes the limit.
    EXPECT_LT(fs::file_size(log_folder() / "core-0_latest.log"), 4096 + 200);
}

TEST_F(Service, InstallsAUnitWhereSystemdRuns) {
    if (is_missing("/usr/bin/systemd-analyze")) GTEST_SKIP() << "no systemd to judge the unit";
    // It runs what the unit says, as systemd would, and leaves the files to the real one.
    fs::copy_file("/usr/bin/systemctl", stage / "real-systemctl");
    // Notes its arguments, passes `enable` and `disable` to the real program in offline mode, and
    // for `restart` runs the unit's ExecStart in a session of its own. `stop` is only noted, so
    // `stop_service` has to end the process with its own signals.
    write(stage / "systemctl", R"sh(#!/bin/sh
        echo "$*" >>/run/test/asked
        case $1 in enable | disable) SYSTEMD_OFFLINE=1 /run/test/real-systemctl "$@" ;; esac
        [ "$1" != restart ] || setsid -f $(sed -n 's/^ExecStart=//p' /etc/systemd/system/$2) >/dev/null 2>&1)sh",
          0, 0755);
    // Mounted over the real path, so it is found however it is called. The copy above had to be
    // made first, since afterwards this path shows the script.
    ASSERT_EQ(mount((stage / "systemctl").c_str(), "/usr/bin/systemctl", nullptr, MS_BIND, nullptr), 0);
    // An empty folder over the machine's units, so that only this one is there and nothing stays
    // behind.
    ASSERT_EQ(mount("units", "/etc/systemd/system", "tmpfs", 0, nullptr), 0);
    // The folder that `has_systemd` looks for. Without it the installer would start the service
    // directly.
    fs::create_directories("/run/systemd/system");
    path const unit = "/etc/systemd/system/brask-tolmo-service.service";

    EXPECT_EQ(install(0).code, 0);
    auto const start_link = open_registered_service()->value_or(ServiceRegistration()).start_link;
    ASSERT_TRUE(start_link && fs::is_symlink(*start_link));
    auto const verdict = run_as(0, {.path = "systemd-analyze", .arguments = {"verify", unit}});
    EXPECT_EQ(verdict.code, 0) << verdict.err;
    // The verifier may pass a unit and still warn about it, so its output must not mention this
    // one.
    EXPECT_THAT(verdict.err, Not(HasSubstr("brask-tolmo")));
    EXPECT_EQ(uninstall().code, 0);
    EXPECT_TRUE(is_missing(unit));
    EXPECT_FALSE(fs::is_symlink(*start_link));
    // The order matters: the unit is loaded and enabled before the old service is stopped and the
    // new one started, and removal stops it before it disables the unit.
    EXPECT_EQ(content(stage / "asked"),
              fmt::format(
                  "daemon-reload\nenable {0}\nstop {0}\nrestart {0}\nstop {0}\ndisable {0}\ndaemon-reload\n",
                  unit.filename().native()));

    // Goes first, so that the uninstaller in `TearDown` doesn't take this for a machine with
    // systemd.
    fs::remove_all("/run/systemd");
    umount("/etc/systemd/system");
    umount("/usr/bin/systemctl");
}

TEST_F(ServiceWithUsers, RunsTheCoreAsItsOwnerWithOnlyWhatTunNeeds) {
    Owner owner(alice);
    // Port 80 is below 1024 and a TUN device changes the network. A plain user may do neither
    // without capabilities.
    owner.runtime.yaml = "{mixed-port: 80, tun: {enable: true}}";
    ASSERT_EQ(owner.start(), 0) << owner.message;
    auto const core = owner.core();
    auto const status = content(fmt::format("/proc/{}/status", core));
    // 0x3400 has bits 10, 12 and 13 set: CAP_NET_BIND_SERVICE, CAP_NET_ADMIN and CAP_NET_RAW.
    // Real, effective, saved and file system ids are all Alice's, and no group of root's is left.
    for (auto line : {"Uid:\t1000\t1000\t1000\t1000\n", "Gid:\t1000\t1000\t1000\t1000\n", "Groups:\t \n",
                      "CapPrm:\t0000000000003400\n", "NoNewPrivs:\t1\n"})
        EXPECT_THAT(status, HasSubstr(line));
    // The installer was given both variables. The first has to get through to the core, the second
    // mustn't.
    EXPECT_THAT(content(fmt::format("/proc/{}/environ", core)),
                testing::AllOf(HasSubstr("TOLMO_CORE_PLAN"), Not(HasSubstr("PRIVATE"))));
    // The approved copy runs, not the file at the path that the user named, which could change
    // after the check.
    EXPECT_EQ(fs::read_symlink(fmt::format("/proc/{}/exe", core)), installed_program("tolmo-mihomo"));
    EXPECT_EQ(owner.ask_core("/configs")["tun"]["enable"], true);
    EXPECT_EQ(owner.ask_core("/configs")["mixed-port"], 80);

    auto reach_core = [](uid_t user) {
        return run_as(user, {.path = "curl",
                             .arguments = {"-s", "--unix-socket", service_core_socket(alice),
                                           "http://localhost/version"}})
                   .code == 0;
    };
    EXPECT_TRUE(reach_core(alice));
    EXPECT_FALSE(reach_core(bob));
    EXPECT_NE(run_as(bob, {.path = "ls", .arguments = {user_folder(alice)}}).code, 0);

    // SIGKILL leaves the service no chance to clean up, so the core's end can't depend on its
    // help.
    kill(service(), SIGKILL);
    EXPECT_TRUE(eventually([&] { return has_ended(core); }));
}

TEST_F(Service, NeedsLittleMemoryWhateverItIsHanded) {
    ASSERT_EQ(install(0).code, 0);
    Owner owner(0);
    auto const files = owner.runtime;
    owner.runtime.core_path = owner.data / "tolmo-mihomo";
    write(owner.runtime.core_path, "", 0, 0755);
    // 512 MiB are 524,288 KB, more than the limit below. A service that read the file into memory
    // as a whole would fail the test.
    fs::resize_file(owner.runtime.core_path, 512 << 20);  // takes no room on the disk
    EXPECT_EQ(owner.start(), 1003);
    owner.runtime = files;
    // Many small entries, which take far more room once parsed than their text does.
    for (int i = 0; i < 300'000; ++i) owner.runtime.remote_providers.push_back({std::to_string(i), ""});
    EXPECT_EQ(owner.start(), 1005);

    auto const status = content(fmt::format("/proc/{}/status", service()));
    // The process's peak of resident memory since its start, so a short burst shows as well.
    constexpr std::string_view peak = "VmHWM:";
#ifdef __SANITIZE_ADDRESS__  // which keeps 256 MB of what has been freed
    // The usual 400,000 plus 256,000 for the freed memory that the sanitizer holds back.
    constexpr int most = 656'000;
#else
    constexpr int most = 400'000;
#endif
    // `stoi` skips the blanks after the colon and stops before the unit.
    EXPECT_LT(std::stoi(status.substr(status.find(peak) + peak.size())), most) << "KB";
}

TEST_F(ServiceWithUsers, LetsTheCoreCreateARealTunDevice) {
    // Distributions open the device to everyone; some containers don't.
    struct stat device{};
    // Makes a second node with the real device's number, so that its mode can be opened up without
    // touching the original.
    if (stat("/dev/net/tun", &device) != 0 || mknod((stage / "tun").c_str(), S_IFCHR, device.st_rdev) != 0)
        GTEST_SKIP() << "no TUN here";
    fs::permissions(stage / "tun", fs::perms(0666));
    // A container can let the node be made and still refuse to open it.
    if (!Descriptor(open((stage / "tun").c_str(), O_RDWR))) GTEST_SKIP() << "no TUN here";
    ASSERT_EQ(mount((stage / "tun").c_str(), "/dev/net/tun", nullptr, MS_BIND, nullptr), 0);
    plan("tun: device");
    // Only the resolver's folder. `has_systemd` looks for `/run/systemd/system`, so the service
    // still counts as started directly.
    fs::create_directories("/run/systemd/resolve");
    fs::create_directory(stage / "tools");
    // It remembers each device's domains. As NetworkManager does, the network's has been given all names, and the network
    // claims others' too. Like the real one, it takes what begins with "-" for an option, does nothing and ends with 0.
    write(stage / "tools/resolvectl", R"(#!/bin/sh
case " $*" in " -- "*) shift ;; *" -"*) exit ;; esac
case "$*" in
domain) ! rm /run/test/vanishing 2>/dev/null || exit 1; cat /run/test/links/*; exit ;;
domain*) n=$2; shift 2; echo "Link $n (x): $*" >/run/test/links/$n; set domain $n "$@" ;;
esac
echo $* >>/run/test/asked
)",
          0, 0755);
    fs::create_directory(stage / "links");
    // "-help" gets past the script only after a "--", and the second line shows whether a wrapped
    // list is read to its end.
    write(stage / "links/900", "Link 900 (eth0): ~. -help co.uk\n        office.example\n", 0,
          0644);  // long lists are wrapped
    // In `lowerdir` the leftmost folder lies on top, so the script hides a real `resolvectl` while
    // the other programs stay reachable.
    ASSERT_EQ(mount("tools", "/usr/sbin", "overlay", MS_RDONLY, "lowerdir=/run/test/tools:/usr/sbin"), 0);

    Owner owner(alice);
    owner.runtime.yaml = "tun: {enable: true, device: tolmo0}";
    EXPECT_EQ(owner.start(), 0);
    EXPECT_EQ(owner.ask_core("/configs")["tun"]["enable"], true);
    // The orders name devices by index, which isn't known before the device exists.
    auto const link = if_nametoindex("tolmo0");
    EXPECT_NE(link, 0);

    // The system's resolver asks only the core's DNS server while the device has an address.
    auto const address = [](auto what) {
        EXPECT_EQ(
            run_as(0, {.path = "ip", .arguments = {"addr", what, "198.18.0.1/30", "dev", "tolmo0"}}).code, 0);
    };
    address("add");
    auto const taken = fmt::format(
        "domain 900 -help office.example\ndomain {0} ~.\ndefault-route {0} true\n"
        "dnsovertls {0} no\ndnssec {0} no\ndns {0} 198.18.0.2\n",
        link);
    // What was taken comes back at the end of the link's list, which changes the order but not the
    // names.
    auto const given_back = fmt::format("revert {}\ndomain 900 -help office.example ~. co.uk\n", link);
    // Compares the whole record so far, so an extra order fails as well as a missing one.
    auto const is_asked = [&](std::string const& what) {
        EXPECT_TRUE(eventually([&] { return content(stage / "asked") == what; })) << content(stage / "asked");
    };
    is_asked(taken);
    address("del");
    is_asked(taken + given_back);
    address("add");
    is_asked(taken + given_back + taken);

    write(stage / "vanishing", "");  // resolvectl fails if a device vanishes while it lists them
    EXPECT_EQ(owner.ask(routes::stop).code, 0);
    // The core's end can interrupt an order, which is then given again.
    auto const orders_in = [](std::string const& text) {
        // A set, because a repeated order counts once and the sequence may differ after an
        // interruption.
        std::istringstream lines(text);
        std::set<std::string> orders;
        for (std::string line; std::getline(lines, line);) orders.insert(line);
        return orders;
    };
    // Skips the three stretches already checked and looks only at what followed the stop.
    auto const last_orders = [&] {
        return orders_in(content(stage / "asked").substr((taken + given_back + taken).size()));
    };
    EXPECT_TRUE(eventually([&] { return last_orders() == orders_in(given_back); }));
    EXPECT_EQ(if_nametoindex("tolmo0"), 0);
    // Detached, since a process may still be using something below the mount.
    umount2("/usr/sbin", MNT_DETACH);
    fs::remove_all("/run/systemd");
    umount2("/dev/net/tun", MNT_DETACH);
}

TEST_F(ServiceWithUsers, ServesEachUserOnlyWhatIsTheirs) {
    Owner first(alice), second(bob);
    ASSERT_EQ(first.start(), 0);
    // Anyone may ask for the version, but only with the right phrase; without it the service hangs
    // up and sends nothing.
    EXPECT_EQ(curl(bob, routes::version, "").code, 0);
    EXPECT_EQ(curl(bob, routes::version, "", "another phrase").code, 52) << "curl's code for an empty reply";
    EXPECT_THAT(second.inspect(), HasSubstr(R"("state":"missing")"));
    EXPECT_EQ(second.start(), 1001);

    // Approves Bob without a restart, so Alice's core and session live on for the checks below.
    ASSERT_EQ(install(bob, {"--core-only"}).code, 0);
    EXPECT_THAT(second.inspect(), HasSubstr(R"("state":"ready")"));
    // Bob is told that nothing runs, not that somebody else's core does.
    EXPECT_FALSE(second.status().is_active || second.status().core_pid);
    EXPECT_EQ(second.ask(routes::logs).code, 1002);
    EXPECT_EQ(second.ask(routes::log_snapshot).code, 1002);
    EXPECT_EQ(second.ask(routes::writer).code, 1002);

    // Even with all of the first user's secrets.
    auto thief = second;
    // Step by step Bob borrows more: first Alice's session with his own credentials, then her
    // credentials too, and last her folder and token under his identity. Each mix is refused with
    // its own code.
    thief.session = first.session;
    EXPECT_EQ(thief.ask(routes::stop).code, 1002);
    EXPECT_EQ(thief.ask(routes::runtime_file, {"brask-tolmo.yaml"}).code, 1002);
    thief.credentials = first.credentials;
    EXPECT_EQ(thief.ask(routes::stop).code, 1001);
    thief.credentials.identity = second.credentials.identity;
    EXPECT_EQ(thief.ask(routes::stop).code, 1012);

    auto careless = first;
    // The generation is still right and only the secret is wrong, so the number alone opens
    // nothing.
    careless.session->token[0] = 'f';
    EXPECT_EQ(careless.ask(routes::stop).code, 1008);
    EXPECT_EQ(careless.ask(routes::runtime_file, {"x"}).code, 1008);
    EXPECT_EQ(careless.ask(routes::stage_runtime, first.runtime).code, 1002);
    // Bob's token, no token and an empty one have to fail alike. An empty one mustn't count as a
    // match.
    for (auto const& token :
         {second.credentials.token, std::optional<std::string>(), std::optional<std::string>("")}) {
        careless.credentials.token = token;
        EXPECT_EQ(careless.ask(routes::status).code, 1001);
    }

    auto const core = first.core();
    // Another approved user's start takes over: the service has one core at a time, and Alice's
    // session ends with hers.
    ASSERT_EQ(second.start(), 0) << second.message;
    EXPECT_TRUE(has_ended(core));
    EXPECT_EQ(first.ask(routes::status).code, 1002);
}

TEST_F(ServiceWithUsers, LendsRootsRightsToNoPath) {
    Owner owner(alice);
    ASSERT_EQ(owner.start(), 0);
    auto const core = owner.core();
    auto const home = core_home(alice), data = owner.data;
    write(data / "mine", "mine", alice);
    fs::create_symlink(secret, data / "link");
    // The path is Alice's and it is no link, but the file behind it is still root's. Only the
    // file's owner gives it away.
    fs::create_hard_link(secret, data / "hard");
    // These are things that Alice's core could create in its own home. The service must neither
    // write nor read through them.
    fs::create_symlink(stage, home / "out");
    fs::create_symlink("../..", home / "up");
    fs::create_symlink(secret, home / "link");
    write(home / "roots", "root's secret");
    for (auto const& folder : {data, home}) ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0666), 0);

    auto const mine = (data / "mine").native();
    // The entries up to the one with the zero byte vary the source, the later ones the
    // destination. That byte matters because a C call would stop there and open "mine", a file
    // that is allowed.
    for (auto const& asset : std::vector<StagedAsset>{{secret, "x"},
                                                      {data / "../secret", "x"},
                                                      {data / "link", "x"},
                                                      {data / "hard", "x"},
                                                      {data / "pipe", "x"},
                                                      {"/etc/passwd", "x"},
                                                      {"mine", "x"},
                                                      {data, "x"},
                                                      {mine + std::string("\0x", 2), "x"},
                                                      {mine, secret},
                                                      {mine, "../x"},
                                                      {mine, "a/../../x"},
                                                      {mine, "out/secret"},
                                                      {mine, "up/x"},
                                                      {mine, ""},
                                                      {mine, "a/"},
                                                      {mine, "./x"}}) {
        owner.runtime.assets = {asset};
        // One refusal with two codes: 1005 from a start and 1003 from staging.
        EXPECT_EQ(owner.start(), 1005) << debug_text(asset);
        EXPECT_EQ(owner.ask(routes::stage_runtime, owner.runtime).code, 1003) << debug_text(asset);
    }
    owner.runtime.assets = {};
    // A provider's destination has to obey the same rules as an asset's.
    owner.runtime.remote_providers = {{"out/secret", "http://x"}};
    EXPECT_EQ(owner.start(), 1005);
    for (auto name : {"link", "out/secret", "../../../service.json", "../brask-tolmo.yaml", "/etc/passwd",
                      "roots", "pipe"})
        EXPECT_EQ(owner.ask(routes::runtime_file, {name}).code, 1005) << name;
    // The refused starts were turned down before the running session was touched.
    EXPECT_EQ(owner.core(), core);

    // Unlike an asset, a provider's copy is optional. One that can't be had is left out and
    // staging goes on, since the core can download the list itself.
    for (auto const& source :
         {secret, data / "../secret", data / "link", data / "hard", data / "pipe", data}) {
        owner.runtime.remote_providers = {{"list", "http://x", source}};
        EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
        EXPECT_TRUE(is_missing(home / "list")) << source;
    }

    // A link in a destination's place is itself replaced.
    owner.runtime.remote_providers = {};
    owner.runtime.assets = {{mine, "link"}};
    EXPECT_THAT(owner.stage_runtime(), HasSubstr("staged"));
    // Read as Alice, because a copy that remained root's would be of no use to her core.
    EXPECT_EQ(run_as(alice, {.path = "cat", .arguments = {home / "link"}}).out, "mine\n");

    // The installer runs as root but has to read the core with the rights of the user it acts for,
    // and Alice can't read what the link leads to.
    EXPECT_THAT(install(alice, {"--core-only", "--core", "tolmo-mihomo-alpha", data / "link"}).out,
                HasSubstr("Permission denied"));
    EXPECT_TRUE(is_missing(installed_program("tolmo-mihomo-alpha")));
    EXPECT_EQ(uninstall().code, 0);
    // The uninstaller met links to this file as well, and must have removed the links alone.
    EXPECT_EQ(content(secret), "root's secret");
}

// A TCP connection whose last close() blocks for as long as data is left that the other end doesn't take.
Descriptor lingering_connection(Descriptor const& never_read) {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    auto* const place = reinterpret_cast<sockaddr*>(&address);
    // Asks the listener for its address, so the caller needn't pass the port along.
    getsockname(never_read.get(), place, &size);
    Descriptor connection(socket(AF_INET, SOCK_STREAM, 0));
    EXPECT_EQ(connect(connection.get(), place, size), 0);
    linger const long_time{.l_onoff = 1, .l_linger = 100};
    setsockopt(connection.get(), SOL_SOCKET, SO_LINGER, &long_time, sizeof long_time);
    // Fills the buffers of both ends in pieces of 64 KiB until the kernel takes no more. That
    // leaves the unread data for which `close` waits up to 100 s.
    std::string const data(1 << 16, 'x');
    while (send(connection.get(), data.data(), data.size(), MSG_DONTWAIT) > 0) continue;
    return connection;
}

// Newer systems refuse it, which is fine.
void pass_descriptor(Descriptor const& socket, Descriptor passed) {
    char byte = 'x';
    iovec data{.iov_base = &byte, .iov_len = 1};
    // Room for one descriptor with its header and padding, aligned as the header needs it.
    alignas(cmsghdr) std::array<char, CMSG_SPACE(sizeof(int))> control{};
    msghdr message{
        .msg_iov = &data, .msg_iovlen = 1, .msg_control = control.data(), .msg_controllen = control.size()};
    auto* const rights = CMSG_FIRSTHDR(&message);
    *rights = {.cmsg_len = CMSG_LEN(sizeof(int)), .cmsg_level = SOL_SOCKET, .cmsg_type = SCM_RIGHTS};
    int const number = passed.get();
    // Copied bytewise, as the data behind the header needn't be aligned for an int.
    memcpy(CMSG_DATA(rights), &number, sizeof number);
    // Once sent, the message holds a reference of its own. The close at the end of this function
    // is then not the last one and doesn't block.
    if (sendmsg(socket.get(), &message, MSG_NOSIGNAL) > 0) return;
    linger const none{.l_onoff = 1, .l_linger = 0};  // or closing it here would block
    setsockopt(number, SOL_SOCKET, SO_LINGER, &none, sizeof none);
}

TEST_F(ServiceWithUsers, StaysReachableWhileAStrangerFloodsIt) {
    // Valid JSON that is almost nothing but blanks, so only its size can be the reason for a
    // refusal.
    std::string const large = "[" + std::string(100'000, ' ') + "]";
    // A stranger's large request gets no answer, while an approved user is told the reason.
    EXPECT_NE(curl(bob, routes::installation, large).code, 0);
    EXPECT_THAT(curl(alice, routes::installation, large).out, HasSubstr("too large"));
    EXPECT_EQ(curl(alice, routes::installation, large).code, 0);
    // No body, one without the needed fields, and brackets nested 100,000 deep, which would
    // exhaust the stack of a parser that recurses without a limit.
    for (auto const& junk : {std::string(), std::string("{}"), std::string(100'000, '[')})
        EXPECT_THAT(curl(alice, routes::start, junk).out, HasSubstr(R"("code":1006)"));

    std::vector<Descriptor> silent;
    // The kernel notes the effective user when a Unix socket connects, so these connections count
    // as Bob's though the tests run as root.
    ASSERT_EQ(seteuid(bob), 0);
    for (int i = 0; i < 300; ++i)
        if (auto connection = http::connect("localhost", service_socket(), Wait(5min)))
            silent.push_back(connection.take());
    ASSERT_EQ(seteuid(0), 0);
    ASSERT_EQ(silent.size(), 300);
    // Listens but doesn't accept, so nothing sent to it is ever read.
    auto const never_read = try_listen(*SocketAddress::parse("127.0.0.1:7"), ListenerTransport::Tcp).take();
    pass_descriptor(silent.back(), lingering_connection(never_read));

    // With 300 silent connections open, one of which carries the lingering descriptor, Alice must
    // still be served in reasonable time.
    auto const begin = Clock::now();
    Owner owner(alice);
    EXPECT_EQ(owner.start(), 0);
    EXPECT_EQ(owner.ask(routes::stop).code, 0);
    EXPECT_LT(Clock::now() - begin, 60s * slowness);
    // Bob can't even connect to Alice's own socket, so he can't fill it.
    EXPECT_NE(
        run_as(bob, {.path = "curl", .arguments = {"--unix-socket", service_socket(alice), "http://x"}}).code,
        0);
    // Readable without a request having been sent: the service doesn't keep silent connections for
    // good.
    for (auto const& connection : silent) ASSERT_TRUE(wait_ready(connection.get(), POLLIN, Wait(5min)));
}

TEST_F(ServiceWithUsers, LetsNoStrangerFillItsMemoryOrItsLog) {
    std::string const chunked = "POST /x HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n";
    // Rejected requests mustn't be noted one by one, or a stranger could fill the disk.
    auto const log = content(log_folder() / "service.log");
    // A request's beginning, what is repeated for 900 KB, and its end.
    for (auto const& [head, piece, end] :
         std::vector<std::array<std::string, 3>>{{chunked + "1;", "a", "\r\nx\r\n0\r\n\r\n"},
                                                 {chunked + "0\r\n", "a: a\r\n", "\r\n"},
                                                 {"GET /x HTTP/1.1\r\n", "a: a\r\n", "\r\n"},
                                                 {"GET /x HTTP/1.1\r\na: ", "a", "\r\n\r\n"}}) {
        // An endless chunk extension, endless trailers, endless headers and one endless header.
        // None of them is body, so a limit on the body alone wouldn't stop them.
        auto request = head;
        while (request.size() < 900'000) request += piece;
        request += end;
        ASSERT_EQ(seteuid(bob), 0);
        auto const connection = http::connect("localhost", service_socket(), Wait(5min));
        ASSERT_EQ(seteuid(0), 0);
        ASSERT_TRUE(connection);
        // Otherwise a full buffer would end `send` early, and that would look like a refusal.
        fcntl(connection->get(), F_SETFL, 0);  // blocking
        // Less than the whole, or an error, shows that the service closed the connection midway
        // and didn't take in all 900 KB.
        EXPECT_LT(send(connection->get(), request.data(), request.size(), MSG_NOSIGNAL), std::ssize(request))
            << head;
    }
    EXPECT_EQ(content(log_folder() / "service.log"), log);
}

TEST_F(ServiceWithUsers, IsRemovedWhileAUserKeepsWriting) {
    ASSERT_EQ(Owner(alice).start(), 0);
    // A loop as Alice that keeps adding files and folders to her core's home, which the shell gets
    // as `$0`. A folder that was just emptied can thus be full again before it is removed.
    auto const writer =
        Child::start(
            {.path = "setpriv",
             .arguments =
                 {"--reuid", "1000", "--clear-groups", "sh", "-c",
                  "cd $0 && mkdir -p a/b && cd a && while :; do echo >b/$((i += 1)); mkdir -p c/$i; done",
                  core_home(alice)},
             .drops_output = true})
            .take();
    // Waits for a hundred rounds, so that the removal has a real tree to deal with while it grows.
    ASSERT_TRUE(eventually([] { return !is_missing(core_home(alice) / "a/c/100"); }));
    // As FUSE lets the user do.
    for (auto const* folder : {"mounted", "a/b"}) {
        // A mount point can't be removed as a folder, so the uninstaller has to undo the mount
        // first. "a/b" is also where the loop writes.
        fs::create_directory(core_home(alice) / folder);
        ASSERT_EQ(mount("test", (core_home(alice) / folder).c_str(), "tmpfs", 0, nullptr), 0);
    }
    // What an uninstaller has left that was killed.
    fs::create_directories(user_folder(alice).native() + ".removed-0/x");
    auto const removed = uninstall();
    EXPECT_EQ(removed.code, 0) << removed.err;
    EXPECT_TRUE(is_missing(service_state_folder()) && is_missing(service_runtime_folder()));
}

TEST_F(ServiceWithUsers, InstallsNoServiceThatTheUserCannotReadOrAnotherCanWrite) {
    auto const before = content(installed_program(service_program));
    // Bob could change the program at any time, so it mustn't become root's service on Alice's
    // behalf. When Bob himself installs, his own file is accepted.
    ASSERT_EQ(chown((programs / service_program).c_str(), bob, bob), 0);
    EXPECT_THAT(install(alice).err, HasSubstr("belongs to neither root nor"));
    EXPECT_EQ(install(bob).code, 0);
    fs::permissions(programs / service_program, fs::perms::all);
    EXPECT_THAT(install(alice).err, HasSubstr("writable by other users"));
    fs::remove(programs / service_program);
    // The link leads to a file that only root can read. The installer mustn't lend Alice that
    // right.
    fs::create_symlink(secret, programs / service_program);
    EXPECT_THAT(install(alice).err, HasSubstr("Permission denied"));
    // Compared inside EXPECT_TRUE, so a failure doesn't print two whole programs.
    EXPECT_TRUE(content(installed_program(service_program)) == before);
}

TEST_F(ServiceWithUsers, ChangesNothingWithoutTheAdministrator) {
    auto const before = std::pair(service(), content(service_registration_file()));
    // The first stands for a dismissed prompt, for which pkexec ends with 126. The second runs the
    // program without giving it any rights, and the program mustn't go round in circles or believe
    // it is root.
    for (auto pkexec : {"exit 126", "exec \"$@\""}) {
        write(programs / "pkexec", fmt::format("#!/bin/sh\n{}", pkexec), 0, 0755);
        for (auto program : {Program{.path = programs / service_installer_program,
                                     .arguments = {"--prepare-install", "--prompt", "x"}},
                             Program{.path = programs / service_uninstaller_program}}) {
            // A search path with only this folder, so the script is found in place of the real
            // pkexec.
            program.environment = {{"PATH", programs}};
            auto const run = run_as(bob, program);
            EXPECT_EQ(run.code, 1);
            EXPECT_THAT(run.err, HasSubstr("not granted"));
        }
    }
    // Same process and same registration after the four attempts, so nothing was stopped or
    // rewritten before the rights were checked.
    EXPECT_EQ(std::pair(service(), content(service_registration_file())), before);
}

}  // namespace
}  // namespace tolmo::service
