#include "core/update/update_control.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "context/product.h"
#include "core/download.h"
#include "core/update/update_cache.h"

namespace tolmo {

namespace {

constexpr std::chrono::seconds first_delay{10}, cycle_interval{86'400};

updater::Updater::Settings updater_settings(ProductSettings const& product) {
    auto const& plugin = product.plugins["updater"];
    updater::Updater::Settings settings{.current_version = std::string(product.version),
                                        .public_key = plugin["pubkey"].text()->str(),
                                        .release_host = product.publisher.release_host + "/"};
    for (auto const& endpoint : *plugin["endpoints"].list())
        settings.endpoints.push_back(endpoint.text()->str());
    for (auto const& mirror : product.publisher.release_mirrors) settings.mirrors.push_back(mirror + "/");
    return settings;
}

}  // namespace

UpdateControl::UpdateControl(Needs needs)
    : updater(updater_settings(needs.product)), config_(needs.config), tasks_(needs.pool) {}

void UpdateControl::spawn_silent_updater() {
    log_debug(LogCategory::Setup, "Initializing silent updater...");
    tasks_.run([this, first = Clock::now() + first_delay](Wait const& wait) {
        log_info(LogCategory::System, "Silent updater: background task started");
        Duration pause{};
        for (auto next = first; sleep_for(next - Clock::now(), wait);) {
            auto const done = run_silent_update_cycle(wait);
            if (!done && !wait.ended())
                log_warn(LogCategory::System, "Silent updater: cycle error: {}", done.failure().message());
            pause = !done && lacks_answer(done.failure()) ? pause_without_answer(pause) : Duration();
            next = Clock::now() + (pause > Duration() ? pause : cycle_interval);
        }
    });
    log_info(LogCategory::Setup, "Silent updater initialized");
}

void UpdateControl::cancel_silent_update() {
    if (std::lock_guard guard(mutex_); silent_cycle_) silent_cycle_->stop();
    clear_update_cache();
}

bool UpdateControl::auto_check_is_on() const {
    return value_of<&ITolmo::auto_check_update>(*config_.settings.latest());
}

Result<> UpdateControl::run_silent_update_cycle(Wait const& wait) {
    auto const cycle = std::make_shared<Wait const>(wait);
    {
        std::lock_guard guard(mutex_);
        silent_cycle_ = cycle;
    }
    if (!auto_check_is_on()) {
        log_debug(LogCategory::System, "Silent update skipped: auto_check_update is false");
        return {};
    }

    log_info(LogCategory::System, "Silent updater: checking for updates...");
    auto const offered = updater.check(wait);
    if (!offered) {
        log_warn(LogCategory::System, "Silent updater: check failed: {}", offered.failure().message());
        return offered.failure();
    }
    if (!*offered) {
        log_info(LogCategory::System, "Silent updater: no update available");
        return {};
    }
    auto const& update = **offered;
    log_info(LogCategory::System, "Silent updater: update available: v{}", update.version);
    if (!TRY(cache_package(update, *cycle))) return {};

    // A change of the settings is then wholly before this decision, or clears the cache itself after it.
    auto const change = TRY(config_.begin_change(wait));
    if (cycle->ended() || !auto_check_is_on()) {
        log_info(LogCategory::System, "Silent updater: auto check was disabled, discarding v{}",
                 update.version);
        clear_update_cache();
    } else {
        log_info(LogCategory::System, "Silent updater: v{} ready to install from the update dialog",
                 update.version);
    }
    return {};
}

// False if the cycle was cancelled first.
Result<bool> UpdateControl::cache_package(updater::OfferedUpdate const& update, Wait const& cycle) {
    auto const held = cache_lock.lock(cycle);
    if (cycle.ended()) return false;
    if (load_cached_package(updater, update)) {
        log_info(LogCategory::System, "Silent updater: v{} already cached", update.version);
        return true;
    }
    log_info(LogCategory::System, "Silent updater: downloading v{}...", update.version);
    auto const package = updater.download_update_package(update, {}, cycle);
    if (cycle.ended()) {
        log_info(LogCategory::System, "Silent updater: download cancelled");
        return false;
    }
    if (!package) return package.failure();
    log_info(LogCategory::System, "Silent updater: download complete");
    TRY(write_update_cache(update.version, *package));
    return true;
}

}  // namespace tolmo
