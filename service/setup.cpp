#include "service/setup.h"

#include <algorithm>

#include <fcntl.h>
#include <poll.h>
#include <pwd.h>
#include <sys/file.h>

#include "base/files.h"
#include "base/folder.h"
#include "base/number.h"
#include "base/print_error.h"
#include "base/system_error.h"
#include "brask-tolmo-service-ipc/installer.h"
#include "platform/digest.h"
#include "platform/elevation.h"
#include "platform/sockets.h"
#include "platform/tun_leftovers.h"
#include "service/approved_cores.h"
#include "service/layout.h"
#include "service/service_process.h"

namespace tolmo::service {

namespace {

using namespace std::chrono_literals;
using std::filesystem::path;

constexpr auto time_limit = 2min;  // without the password prompt
// Marks the second run, so that an elevation that didn't elevate isn't tried for ever.
constexpr char elevated_option[] = "--elevated";

struct InstallOrder {
    bool core_only = false;
    std::vector<CoreEntry> cores;
};

// Makes the paths among the arguments absolute: the elevated run starts in another folder.
Result<InstallOrder> read_order(std::vector<std::string>& arguments) {
    auto const usage = fail("usage: {} --prepare-install [--core-only] --prompt TEXT [--core NAME PATH]...",
                            service_installer_program);
    if (arguments.empty() || arguments.front() != "--prepare-install") return usage;
    InstallOrder order;
    for (std::size_t i = 1; i < arguments.size(); ++i) {
        auto const left = arguments.size() - i - 1;
        if (arguments[i] == "--core-only") {
            order.core_only = true;
        } else if (arguments[i] == "--prompt" && left >= 1) {
            ++i;  // pkexec shows a text of its own
        } else if (arguments[i] == "--core" && left >= 2) {
            auto const& name = arguments[++i];
            // The name becomes that of a file in root's folder.
            if (std::ranges::count(service_cores, name) == 0)
                return fail("{:?} is not the name of a core", name);
            auto& file = arguments[++i];
            std::error_code ignored;
            file = std::filesystem::absolute(file, ignored);
            order.cores.push_back({name, file});
        } else if (arguments[i] != elevated_option) {
            return usage;
        }
    }
    return order;
}

Result<int> run_again_elevated(std::vector<std::string> arguments) {
    if (!arguments.empty() && arguments.back() == elevated_option) return RightsNotGranted();
    arguments.emplace_back(elevated_option);
    std::error_code failed;
    auto const self = std::filesystem::read_symlink("/proc/self/exe", failed);
    if (failed) return SystemError(failed.value());
    auto const run = TRY(run_program_elevated(
        {.path = self, .arguments = std::move(arguments), .shares_our_streams = true}, Wait()));
    print_error("{}", run.err);
    if (run.code == not_elevated_code) return RightsNotGranted();
    return *run.code;
}

// pkexec and sudo set these themselves; the user can't.
Result<User> user_to_approve() {
    for (auto const* variable : {"PKEXEC_UID", "SUDO_UID"}) {
        auto const* text = std::getenv(variable);
        if (!text) continue;
        auto const uid = parse_decimal<uid_t>(text);
        if (!uid) return fail("{} is not a user id", variable);
        auto const* account = getpwuid(*uid);
        return User{*uid, account ? account->pw_gid : *uid};
    }
    return root;
}

// One installer or uninstaller at a time. No user can open the file, so none can hold it.
Result<Descriptor> lock_state_folder() {
    auto const file = service_state_folder() / "setup.lock";
    for (;;) {
        TRY(make_folder(service_state_folder(), root, 0755));
        Descriptor lock(open(file.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
        struct stat status{};
        if (!lock || flock(lock.get(), LOCK_EX) != 0 || fstat(lock.get(), &status) != 0)
            return SystemError().context("failed to lock {}", file.string());
        if (status.st_nlink > 0) return lock;  // else an uninstaller has removed it meanwhile
    }
}

// Half-written copies that a killed installer has left.
void remove_stale_drafts() {
    for (auto const& file : list_folder(service_state_folder()).value_or({}))
        if (file.extension().native().starts_with(".tmp-")) unlink(file.c_str());
}

Result<> install_program(std::string_view name, std::string_view bytes) {
    auto const file = installed_program(name);
    TRY(save_file_atomically(file, bytes));
    if (chmod(file.c_str(), 0755) != 0) return SystemError();
    return {};
}

// With the user's rights, or the copy, which everyone can read, would give away any file.
Result<std::string> read_program(User user, path const& file) {
    auto const rights = TRY(UserRights::take(user));
    return TRY(open_program_file(rights, file)).read_all(largest_program);
}

Result<std::string> read_service_program(User user) {
    auto const file = TRY(sibling_program(service_program));
    auto const rights = TRY(UserRights::take(user));
    auto const program = TRY(open_program_file(rights, file));
    // The program will run as root, so its owner gets root's rights.
    if (program.status.st_uid != 0 && program.status.st_uid != user.uid)
        return fail("it belongs to neither root nor the user who installs it");
    return program.read_all(largest_program);
}

Result<> install_core(User user, CoreEntry const& core, ServiceRegistration& registration) {
    std::erase_if(registration.cores, [&](RegisteredCore const& old) { return old.name == core.name; });
    auto const bytes = read_program(user, core.path);
    if (bytes) {
        registration.cores.push_back({.name = core.name, .sha256 = sha256_hex(*bytes)});
        return install_program(core.name, *bytes);
    }
    if (!is_system_error(bytes.failure(), ENOENT))
        registration.cores.push_back({.name = core.name, .refusal = bytes.failure().full()});
    if (unlink(installed_program(core.name).c_str()) != 0 && errno != ENOENT) return SystemError();
    return {};
}

// The running service opens a socket for a user as soon as it sees the approval. An older one has no such sockets.
Result<> wait_for_own_socket(User user, Wait const& wait) {
    if (is_missing(service_socket(0))) return {};
    while (is_missing(service_socket(user.uid)))
        if (!sleep_for(10ms, wait)) return fail("the service has not noticed the installation");
    return {};
}

// For the program that runs this one. At a terminal, a person reads the failure's words alone.
void print_marked(std::string_view marker, std::string_view text) {
    if (!isatty(STDOUT_FILENO)) fmt::print("{}{}\n", marker, text);
}

// Prints the report that the program looks for if a core isn't ready.
Result<> verify(std::vector<CoreEntry> const& cores) {
    std::vector<ExpectedCore> expected;
    for (auto const& core : cores) expected.push_back({core.name});
    auto inspected = TRY(inspect_cores(expected));
    if (std::ranges::all_of(inspected, [](auto const& core) {
            return std::holds_alternative<core_availability::Ready>(core.availability);
        }))
        return {};
    auto const service = TRY(read_bytes(installed_program(service_program)));
    InstallationVerificationError const report{
        {sha256_hex(service), service_version(), std::move(inspected)}};
    print_marked(installation_failure_marker, write_json(report));
    return report;
}

Result<> install(InstallOrder const& order) {
    auto const user = TRY(user_to_approve());
    // All that can be known to fail comes before the first change.
    if (order.core_only && !TRY(open_registered_service())) return fail("the service is not installed");
    auto const service =
        order.core_only ? "" : TRY(read_service_program(user).context("failed to read {}", service_program));

    auto const lock = TRY(lock_state_folder());
    Wait const wait(time_limit);
    remove_stale_drafts();
    // A registration that can't be read is what a repair is for.
    auto registration = open_registered_service().value_or({}).value_or(ServiceRegistration());
    if (std::ranges::count(registration.approved_users, user.uid) == 0)
        registration.approved_users.push_back(user.uid);
    if (!order.core_only) {
        TRY(make_folder(log_folder(), root, 0700));
        TRY(install_program(service_program, service));
        registration.start_link = TRY(enable_service(wait));
    }
    for (auto const& core : order.cores)
        TRY(install_core(user, core, registration).context("failed to install {}", core.name));
    TRY(save_service_registration(registration));
    if (!order.core_only) {
        TRY(stop_service(wait));
        TRY(start_service(wait));
    } else if (TRY(query_service_process()).state == ServiceProcess::State::Running) {
        TRY(wait_for_own_socket(user, Wait(wait, 10s)));
    }
    return verify(order.cores);
}

Result<> uninstall() {
    auto const lock = TRY(lock_state_folder());
    Wait const wait(time_limit);
    TRY(stop_service(wait));
    TRY(disable_service(wait));
    // A service that was killed earlier leaves this to its next start, which won't come.
    if (auto const tidied = remove_tun_leftovers(); !tidied) print_error("{}\n", tidied.failure().full());
    if (unlink(service_registration_file().c_str()) != 0 && errno != ENOENT) return SystemError();
    for (auto const& place : {user_folder(0).parent_path(), service_runtime_folder()})
        for (auto const& folder : list_folder(place).value_or({}))
            if (std::error_code ignored; is_directory(symlink_status(folder, ignored)))
                TRY(remove_users_folder(folder, wait).context("failed to remove {}", folder.native()));
    return run_tool("rm", {"-rf", "--", service_runtime_folder(), service_state_folder()}, wait);
}

// For a program that first has to end a change of its own, which the service's replacement must not meet.
void pause_if_asked() {
    auto const line = fmt::format("{}\n", service_setup_pause);
    std::string input(line.size(), '\0');
    auto const read_on = [&] { return TEMP_FAILURE_RETRY(read(STDIN_FILENO, input.data(), input.size())); };
    pollfd ready{STDIN_FILENO, POLLIN, 0};  // nothing waits there on a terminal or an idle pipe
    if (poll(&ready, 1, 0) != 1 || read_on() != std::ssize(line) || input != line) return;
    fmt::print("{}", line);
    std::fflush(stdout);
    while (read_on() > 0) continue;
}

int run_as_root(std::vector<std::string> const& arguments, std::function<Result<>()> const& work) {
    auto const code = [&]() -> Result<int> {
        if (!is_elevated()) return run_again_elevated(arguments);
        pause_if_asked();
        TRY(drop_inherited_state());
        TRY(work());
        return 0;
    }();
    if (code) return *code;
    if (auto const fault = fault_of(code.failure())) print_marked(setup_fault_marker, write_json(*fault));
    print_error("{}\n", code.failure().full());
    return 1;
}

constexpr int usage_code = 2;

}  // namespace

int run_installer(std::vector<std::string> arguments) {
    auto const order = read_order(arguments);
    if (order) return run_as_root(arguments, [&] { return install(*order); });
    print_error("{}\n", order.failure().full());
    return usage_code;
}

int run_uninstaller(std::vector<std::string> arguments) {
    if (arguments.empty() || arguments == std::vector<std::string>{elevated_option})
        return run_as_root(arguments, uninstall);
    print_error("usage: {}\n", service_uninstaller_program);
    return usage_code;
}

}  // namespace tolmo::service
