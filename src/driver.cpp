// The whole program without a display, driven through text: see docs/driver.md. For tests, measurements and
// trying things by hand; never shipped.
#include <fcntl.h>
#include <unistd.h>

#include "app.h"
#include "shell/headless/driver.h"
#include "shell/session_end.h"

namespace {

// Takes a standard stream away from everything else: from our own code, from libraries and from
// programs that we start.
int take_over(int stream, int replacement) {
    int own = fcntl(stream, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
    dup2(replacement, stream);
    return own;
}

// The shipped program takes none of these from its environment.
tolmo::AppContext context_with_overrides() {
    auto publisher = tolmo::PublisherSettings::of_this_build();
    for (auto [variable, setting] : {std::pair{"TOLMO_RELEASE_HOST", &publisher.release_host},
                                     {"TOLMO_RELEASE_MIRROR_1", &publisher.release_mirrors[0]},
                                     {"TOLMO_RELEASE_MIRROR_2", &publisher.release_mirrors[1]},
                                     {"TOLMO_UPDATE_KEY", &publisher.update_key},
                                     {"TOLMO_CORE_RELEASES", &publisher.core_releases},
                                     {"TOLMO_MEDIA_ORIGIN", &publisher.media_origin}})
        if (auto const* value = getenv(variable)) *setting = value;
    return {.product = tolmo::product_settings(publisher)};
}

}  // namespace

int main(int count, char** arguments) {
    // A setting of the desktop's then lies in a file of this run's home, and needs no session bus.
    setenv("GSETTINGS_BACKEND", "keyfile", 0);

    int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
    int input = take_over(STDIN_FILENO, nothing);
    int output = take_over(STDOUT_FILENO, STDERR_FILENO);

    std::optional<tolmo::Driver> driver;
    std::optional<tolmo::SessionEnd> session_end;
    auto open_shell = [&]() -> tolmo::Result<tolmo::Shell*> {
        driver.emplace(input, output);
        session_end.emplace([&] { driver->shell().end_session(); });
        return &driver->shell();
    };
    auto finish = [&](bool restarts) {
        if (!restarts) return driver->flush();
        driver->announce_restart();
        dup2(input, STDIN_FILENO);
        dup2(output, STDOUT_FILENO);
    };
    return tolmo::run_program(tolmo::take_arguments(count, arguments),
                              {.open_shell = open_shell, .finish = finish}, context_with_overrides());
}
