#include "app_services.h"

#include "platform/sockets.h"
#include "utils/dirs.h"

namespace tolmo {

AppServices::AppServices(Shell& shell) : shell(shell) {
    registry.add(shell);
    registry.add(config.runtime);
    registry.add(chain.files());
}

// For the libraries that know a notice only by its key.
PostNotice AppServices::notice_poster() {
    return [this](std::string_view notice, std::string const& message) {
        if (auto status = parse<NoticeStatus>(notice)) events.post_notice(*status, message);
    };
}

// Our own core, until the companion service runs it.
corelink::MihomoConfig AppServices::core_settings() {
    auto socket = sidecar_socket();
    return {.protocol = corelink::Protocol::LocalSocket,
            .socket_path = socket ? std::optional(socket->string()) : std::nullopt};
}

Validator::Needs AppServices::validator_needs() {
    return {
        .exiting = exiting,
        .core_name =
            [this] { return config.settings.latest()->brask_core.value_or(core_builds.front()).str(); },
        .prepare_files = [](Wait const&) {},
    };
}

RuntimeUpdater::Needs AppServices::updater_needs() {
    return {
        .config = config,
        .generator = generator,
        .validator = validator,
        .exiting = exiting,
        .apply_config_to_core =
            [this](auto const& file, Wait const& wait) {
                auto applied = core_manager.apply_config_to_core(file, wait);
                if (applied) failures.clear_sidecar_failure();
                return applied;
            },
        .on_end = [this] { dns_override.trigger(); },
    };
}

}  // namespace tolmo
