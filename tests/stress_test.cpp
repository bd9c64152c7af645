// The program under random calls, signals and kills. These are short forms; for a real search use the presets
// `asan` and `tsan`, and set STRESS_SECONDS, STRESS_KILLS or STRESS_SEED. A seed fixes each caller's choices, but
// not how the callers interleave.
#include <csignal>
#include <set>

#include <gmock/gmock.h>

#include "brask-tolmo-service-ipc/installer.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "data/json.h"
#include "platform/processes.h"
#include "tests/agreement.h"
#include "tests/installed_copy.h"
#include "tests/program_home.h"
#include "tests/random_calls.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/scripted_service.h"
#include "tests/support/test_desktop.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace testing;

int setting(char const* variable, int otherwise) {
    return getenv(variable) ? std::stoi(getenv(variable)) : otherwise;
}

// Files leave out what the store has as null, and may leave out a flag that is filled in at loading.
Value without_defaults(Value const& value) {
    if (auto const* items = value.list()) {
        List kept;
        for (auto const& item : *items) kept.append(without_defaults(item));
        return kept;
    }
    if (!value.mapping()) return value;
    Mapping kept;
    for (auto const& [key, member] : *value.mapping())
        if (!member.is_null() && !(key == Value("allow_auto_update") && member == Value(true)))
            kept.set(key, without_defaults(member));
    return kept;
}

class Stress : public Test {
protected:
    Stress() {
        home.write("profiles.yaml", fmt::format(R"(
current: L1
items:
  - {{uid: L1, type: local, name: One, file: L1.yaml}}
  - {{uid: R1, type: remote, name: Two, file: R1.yaml, url: "{}"}}
)",
                                                server.url("/sub")));
        home.write("profiles/L1.yaml", RandomCalls::profile("A"));
        home.write("profiles/R1.yaml", RandomCalls::profile("B"));
    }
    void SetUp() override { NEEDS_OWN_MACHINE; }
    void TearDown() override {
        if (IsSkipped()) return;
        program.reset();
        (void)run_program({.path = built_programs() / service_uninstaller_program}, Wait(5min));
    }

    void start() {
        auto const folder = home.path() / "work";  // for garbage that is taken as a relative path
        create_directory(folder);
        DriverOptions options{
            .command = {"/usr/bin/env", "-C", folder, built_programs() / "brask-tolmo-driver"}};
        for (auto const* host : {"TOLMO_RELEASE_HOST", "TOLMO_RELEASE_MIRROR_1", "TOLMO_RELEASE_MIRROR_2",
                                 "TOLMO_CORE_RELEASES", "TOLMO_MEDIA_ORIGIN"})
            options.environment[host] = server.url("");
        program.emplace(home.path(), options);
        program->shell("started");
    }
    Value call(std::string_view command, Mapping arguments = {}) { return program->call(command, arguments); }
    // Eight callers, until the result is destroyed. One whose call isn't answered fails the test, unless
    // `program_ends` is set.
    std::vector<std::jthread> start_callers() {
        std::vector<std::jthread> callers;
        for (int i = 0; i < 8; ++i)
            callers.emplace_back([this, seed = random()](std::stop_token const& stop) {
                try {
                    for (RandomCalls calls(*program, server.url("/sub"), seed); !stop.stop_requested();) {
                        auto const outcome = calls.make_one();
                        std::lock_guard guard(mutex);
                        ++(outcome.succeeded ? successes : refusals)[outcome.name];
                    }
                } catch (std::exception const& failure) {
                    if (!program_ends) ADD_FAILURE() << failure.what();
                }
            });
        return callers;
    }
    std::jthread start_cancelling_dialogs() {
        return std::jthread([this](std::stop_token const& stop) {
            for (int newest = 0; !stop.stop_requested(); std::this_thread::sleep_for(50ms)) {
                program->discard_events();
                for (auto const& line : program->other_lines())
                    if (auto const dialog = line["dialog"].integer<int>(); dialog > newest) try {
                            program->ask(
                                {{"shell", "answer"}, {"dialog", newest = *dialog}, {"value", Value()}});
                        } catch (std::exception const&) {
                            return;  // the callers report it
                        }
            }
        });
    }
    static std::jthread start_counting_cores() {
        return std::jthread([](std::stop_token const& stop) {
            for (; !stop.stop_requested(); std::this_thread::sleep_for(10ms))
                if (several_cores_run()) return ADD_FAILURE() << "two cores run";
        });
    }

    // Kills the core or the service, or freezes it for up to two seconds.
    void disturb() {
        std::this_thread::sleep_for(random() % 1500 * 1ms);
        auto const cores = running_core_pids();
        bool const service = random() % 3 == 0, freeze = random() % 2;
        pid_t const victim = service         ? query_service_process().value_or(ServiceProcess{}).pid
                             : cores.empty() ? 0
                                             : *cores.begin();
        if (victim <= 0 || kill(victim, freeze ? SIGSTOP : SIGKILL) != 0) return;
        ++signals[fmt::format("{} {}", service ? "service" : "core", freeze ? "frozen" : "killed")];
        if (!freeze) return;
        std::this_thread::sleep_for(random() % 2000 * 1ms);
        kill(victim, SIGCONT);
    }

    // The state in which threads and descriptors are counted: a sidecar, no feeds, no guard.
    void return_to_plain_state() {
        call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", false},
                                                        {"enable_proxy_guard", false},
                                                        {"enable_system_proxy", false}}}});
        call("create_profile", {{"item", Mapping{{"type", "local"}, {"name", "Plain"}}},
                                {"fileData", RandomCalls::profile("A")}});
        if (call("get_runtime_state")["service"] != Value("notInstalled")) call("uninstall_service");
        call("restart_core");
        call("plugin:mihomo|clear_all_ws_connections");
    }
    std::vector<std::string> thread_names() const {
        std::vector<std::string> names;
        for (auto const& task : fs::directory_iterator(fmt::format("/proc/{}/task", program->pid())))
            names.push_back(read_bytes(task.path() / "comm").value_or(""));
        return names;
    }
    std::vector<std::string> descriptors() const {
        std::vector<std::string> targets;
        std::error_code closed;
        for (auto const& link : fs::directory_iterator(fmt::format("/proc/{}/fd", program->pid())))
            targets.push_back(read_symlink(link, closed));
        return targets;
    }

    void expect_store_and_files_agree() {
        auto stored_settings = [&](Value const& settings) {
            auto plain = *without_defaults(settings).mapping();
            for (auto const* encrypted : {"webdav_url", "webdav_username", "webdav_password"})
                plain.remove(encrypted);
            return Value(plain);
        };
        auto expect_same = [](auto store, auto file) {
            if (!eventually([&] { return store() == file(); })) {  // a task may still be saving
                EXPECT_EQ(store(), file());
            }
        };
        expect_same([&] { return stored_settings(call("get_tolmo_config")); },
                    [&] { return stored_settings(home.document("tolmo.yaml")); });
        expect_same([&] { return without_defaults(call("get_profiles")); },
                    [&] { return without_defaults(home.document("profiles.yaml")); });
        expect_same([&] { return call("get_brask_info")["mixed_port"]; },
                    [&] { return home.document("config.yaml")["mixed-port"]; });
        expect_same([&] { return call("get_brask_info")["mixed_port"]; },
                    [&] { return call("get_tolmo_config")["tolmo_mixed_port"]; });
        expect_listed_files_exist();
    }
    void expect_listed_files_exist() const {
        auto const list = home.document("profiles.yaml");
        for (auto const& item : *list["items"].list())
            EXPECT_TRUE(exists(home / "profiles" / item["file"].text()->str())) << write_json(item);
    }

    ServiceFolders const service_folders;
    WebServer server{{.body = RandomCalls::profile("B")}};
    ProgramHome const home;
    TestDesktop const desktop{home.path()};
    std::optional<DrivenProgram> program;
    std::mt19937 random{unsigned(setting("STRESS_SEED", 1))};
    std::atomic<bool> program_ends = false;

    std::mutex mutex;
    std::map<std::string, int> successes, refusals, signals;
};

TEST_F(Stress, RandomCallsWhileCoreAndServiceAreKilledAndFrozen) {
    start();
    // Idle threads of the pool end after a while. Two stay: one follows the sidecar, one checks for updates.
    // Where gdk-pixbuf decodes pictures by glycin, that has a few more, which come and go.
    auto const of_glycin = std::ranges::count(thread_names(), "gly-global-exec\n") ? 4 : 0;
    auto const threads = 2 + of_glycin + std::ranges::count_if(thread_names(), [](auto& name) {
                             return !name.starts_with("brask-tolmo-run");
                         });
    auto const open_files = descriptors().size();
    call("install_service");
    call("restart_core");
    for (Wait const run(setting("STRESS_SECONDS", 5) * 1s); !run.ended() && !HasFailure();) {
        {
            auto const counter = start_counting_cores();
            auto const dialogs = start_cancelling_dialogs();
            auto callers = start_callers();
            for (int disturbances = 0; disturbances < 3; ++disturbances) disturb();
            for (auto& caller : callers) caller.request_stop();
        }
        expect_agreement(*program);
    }
    for (auto const& [kind, counts] :
         {std::pair{"ok", &successes}, {"refused", &refusals}, {"signal", &signals}})
        for (auto const& [name, count] : *counts) RecordProperty(fmt::format("{} {}", kind, name), count);
    ASSERT_FALSE(HasFailure());

    call("get_app_dir");
    expect_store_and_files_agree();
    return_to_plain_state();
    EXPECT_EQ(running_core_pids().size(), 1);
    program->pass(10min);
    EXPECT_TRUE(eventually([&] { return std::ssize(thread_names()) <= threads; }))
        << threads << " at first, now " << PrintToString(thread_names());
    EXPECT_TRUE(eventually([&] { return descriptors().size() <= open_files; }))
        << open_files << " at first, now " << PrintToString(descriptors());
    RecordProperty("threads", fmt::format("{} then {}", threads, thread_names().size()));
    RecordProperty("descriptors", fmt::format("{} then {}", open_files, descriptors().size()));

    call("patch_tolmo_config",
         {{"payload", Mapping{{"enable_system_proxy", true}, {"proxy_auto_config", false}}}});
    EXPECT_EQ(desktop.get("http port"), write_json(call("plugin:mihomo|get_base_config")["mixedPort"]));
    EXPECT_EQ(program->end(), 0);
    EXPECT_EQ(desktop.get("mode"), "'none'");
    EXPECT_THAT(running_core_pids(), IsEmpty());
}

TEST_F(Stress, StoreAndFilesAgreeAfterRestoringABackupThatLacksASetting) {
    start();
    call("create_local_backup");
    auto const backup = (*call("list_local_backup").list())[0]["filename"];
    call("patch_tolmo_config", {{"payload", Mapping{{"app_log_level", "warn"}}}});
    call("restore_local_backup", {{"filename", backup}});
    expect_store_and_files_agree();
}

// In the sanitizers' builds the services are then destroyed, with their tasks under way.
TEST_F(Stress, TheProgramEndsAmidRandomCalls) {
    Wait const run(setting("STRESS_SECONDS", 0) * 1s);
    int round = 0;
    for (; (round < 2 || !run.ended()) && !HasFailure(); ++round) {
        start();
        expect_agreement(*program);
        program_ends = false;
        auto const dialogs = start_cancelling_dialogs();
        auto const callers = start_callers();
        std::this_thread::sleep_for(random() % 1500 * 1ms);
        program_ends = true;
        if (round % 2) {
            program->ask({{"shell", "tray-click"}, {"item", "tray_exit"}});
            std::this_thread::sleep_for(random() % 500 * 1ms);
        }
        kill(program->pid(), SIGTERM);
        EXPECT_EQ(program->wait_for_end(), 0);
        expect_listed_files_exist();
    }
    RecordProperty("rounds", round);
}

TEST_F(Stress, KillsDuringSavesRefreshesAndRestoresLeaveEachDocumentOldOrNew) {
    // Two versions of everything, long enough to be caught half written.
    std::array<std::string, 2> const names = {"A", "B"};
    auto long_text = [&](int version) { return std::string(100'000, names[version][0]); };
    auto profile = [&](int version) {
        return RandomCalls::profile(names[version]) + "# " + long_text(version) + "\n";
    };
    auto save = [&](int version) {
        call("save_profile_file", {{"index", "L1"}, {"fileData", profile(version)}});
        call("patch_tolmo_config", {{"payload", Mapping{{"pac_file_content", long_text(version)}}}});
        call("patch_profile", {{"index", "L1"}, {"profile", Mapping{{"desc", long_text(version)}}}});
        call("patch_brask_config", {{"payload", Mapping{{"ipv6", version == 1}}}});
    };
    auto refresh = [&](int version) {
        server.answer({{.body = profile(version)}});
        call("update_profile", {{"index", "R1"}});
    };
    auto restore = [&](int version) {
        call("restore_local_backup", {{"filename", names[version] + ".zip"}});
    };
    std::array<std::function<void(int)>, 3> const changes = {save, refresh, restore};

    start();
    call("patch_tolmo_config", {{"payload", Mapping{{"auto_backup_on_change", false}}}});
    for (int version : {0, 1}) {
        save(version);
        refresh(version);
        call("create_local_backup");
        auto const backups = call("list_local_backup");
        for (auto const& backup : *backups.list())
            if (fs::path const file = backup["path"].text()->str(); file.filename() != "A.zip")
                rename(file, file.parent_path() / (names[version] + ".zip"));
    }
    std::array<Duration, 3> times;
    for (int kind : {0, 1, 2}) {
        auto const begin = Clock::now();
        changes[kind](0);
        times[kind] = Clock::now() - begin;
    }

    auto is_a_version = [](auto const& found, auto version) {
        return found == version(0) || found == version(1);
    };
    int kills = 0;
    for (; kills < setting("STRESS_KILLS", 6) && !HasFailure(); ++kills) {
        SCOPED_TRACE(fmt::format("kill {}", kills));
        program->kill_after(times[kills % 3] * (random() % 1000) / 500);
        try {
            for (auto version = random();; ++version) changes[kills % 3](version % 2);
        } catch (std::runtime_error const& failure) {
            EXPECT_THAT(failure.what(), StartsWith("the program"));  // not a refusal
        }
        EXPECT_EQ(program->wait_for_end(), 128 + SIGKILL);

        EXPECT_TRUE(is_a_version(home.read("profiles/L1.yaml"), profile));
        EXPECT_TRUE(is_a_version(home.read("profiles/R1.yaml"), profile));
        EXPECT_TRUE(is_a_version(home.document("tolmo.yaml")["pac_file_content"], long_text));
        EXPECT_TRUE(is_a_version((*home.document("profiles.yaml")["items"].list())[0]["desc"], long_text));
        EXPECT_TRUE(home.document("config.yaml")["ipv6"].is_boolean());
        EXPECT_TRUE(home.document("dns_config.yaml").contains("dns"));
        expect_listed_files_exist();

        ASSERT_TRUE(eventually([] { return running_core_pids().empty(); }));
        start();
        expect_agreement(*program);
        auto const group = call("plugin:mihomo|get_group_by_name", {{"groupName", "Main"}});
        EXPECT_THAT(home.read("profiles/L1.yaml"),
                    StartsWith(RandomCalls::profile((*group["all"].list())[0].text()->str())));
    }
    RecordProperty("kills", kills);
}

}  // namespace
}  // namespace tolmo
