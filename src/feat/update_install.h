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
    Wait const* preparing_ = nullptr;            // of the install that can still be cancelled
    std::atomic<bool> is_handing_over_ = false;  // stays set once the installer has been started
    // A task that starts the installer may outlast the call, which then gives up. It ends without effect if another
    // one has begun by the time it goes on.
    std::shared_ptr<std::atomic<int>> const latest_hand_over_ = std::make_shared<std::atomic<int>>(0);
};

}  // namespace tolmo
