// Installs the update that the user has accepted: asks the server again, takes the package from the cache or
// downloads it, starts it, and ends the program. The package waits for that end, replaces the program's files
// and starts the new one (cmake/installer.sh).
//
//     auto const outcome = TRY(install.run_update_install("2.7.0", send_event, wait));
#pragma once

#include <functional>

#include "base/threads.h"
#include "data/record.h"

namespace tolmo {

class Config;
class Shell;
class UpdateControl;

enum class InstallUpdateOutcome : std::uint8_t { Installed, Cancelled, UpdateChanged };
constexpr auto words(InstallUpdateOutcome) {
    using enum InstallUpdateOutcome;
    return std::array{
        word(Installed, "installed", "Installed"),
        word(Cancelled, "cancelled", "Cancelled"),
        word(UpdateChanged, "update_changed", "UpdateChanged"),
    };
}

namespace download_event {
inline constexpr Rules camel_case{.keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase};
struct Started {  // again with each attempt
    std::optional<std::uint64_t> content_length;
    static constexpr auto fields = std::array{field<&Started::content_length>()};
    static constexpr Rules rules = camel_case;
};
struct Progress {
    std::size_t chunk_length;
    static constexpr auto fields = std::array{field<&Progress::chunk_length>().machine_word()};
    static constexpr Rules rules = camel_case;
};
struct Finished {};
struct Installing {};
}  // namespace download_event

struct DownloadEvent : std::variant<download_event::Started, download_event::Progress,
                                    download_event::Finished, download_event::Installing> {
    using variant::variant;
    static constexpr Rules rules{
        .tag = "event",
        .content = "data",
        .doc =
            " Same wire shape as the updater plugin's JS `DownloadEvent`, plus `Installing` when the\n"
            " install starts."};
};

class UpdateInstall {
public:
    struct Needs {
        Config const& config;
        UpdateControl& control;
        Shell& shell;
        ThreadPool& pool;
    };
    explicit UpdateInstall(Needs needs) : needs_(needs) {}

    using SendEvent = std::function<void(DownloadEvent const&, Wait const&)>;
    Result<InstallUpdateOutcome> run_update_install(std::string const& version, SendEvent const& send,
                                                    Wait const& wait);

    // Ends an install that is still checking or downloading.
    void cancel_update_download();

    // The package that has installed this version is of no more use.
    static void remove_old_installer();

private:
    struct Prepared;
    Result<std::optional<Prepared>> prepare_update_package(std::string const& version, SendEvent const& send,
                                                           Wait const& wait);
    Result<> hand_over(Prepared prepared, Wait const& wait);

    Needs const needs_;
    std::mutex mutex_;
    Wait const* preparing_ = nullptr;  // of the install that can still be cancelled
    // Shared with the task that starts the installer, which may outlast a call that gives up.
    std::shared_ptr<std::atomic<bool>> const installer_runs_ = std::make_shared<std::atomic<bool>>(false);
};

}  // namespace tolmo
