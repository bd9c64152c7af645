// What the program tells its page without being asked: that something changed and should be read
// again, and notices for the user.
#pragma once

#include "base/threads.h"
#include "data/enumeration.h"
#include "shell/shell.h"

namespace tolmo {

enum class TolmoEvent : std::uint8_t {
    RefreshBrask,
    RefreshTolmo,
    RefreshProfiles,
    RefreshProxy,
    Notice,                  // ["import_sub_url::ok","…"]
    ProfileChanged,          // "R1a2b3c"
    TimerUpdated,            // "R1a2b3c"
    ProfileUpdateStarted,    // {"uid":"R1a2b3c"}
    ProfileUpdateCompleted,  // {"uid":"R1a2b3c"}
    RunState,                // the whole state
    PendingFailures,
};
constexpr auto words(TolmoEvent) {
    using enum TolmoEvent;
    return std::array{
        word(RefreshBrask, "tolmo://refresh-brask-config"),
        word(RefreshTolmo, "tolmo://refresh-tolmo-config"),
        word(RefreshProfiles, "tolmo://refresh-profiles"),
        word(RefreshProxy, "tolmo://refresh-proxy-config"),
        word(Notice, "tolmo://notice-message"),
        word(ProfileChanged, "profile-changed"),
        word(TimerUpdated, "tolmo://timer-updated"),
        word(ProfileUpdateStarted, "profile-update-started"),
        word(ProfileUpdateCompleted, "profile-update-completed"),
        word(RunState, "tolmo://run-state-changed"),
        word(PendingFailures, "tolmo://pending-failures-changed"),
    };
}

enum class NoticeStatus : std::uint8_t {
    ImportSubUrlOk,
    ImportSubUrlError,
    SetConfigError,
    CoreStartError,
    ServiceCoreRepairRequired,
    ServiceCoreAppDataNotOwned,
    ServiceCoreSidecarFallback,
    DnsOverrideAutoDisabled,
    EnhanceDiscardedKeys,
    TunModeAutoDisabled,
    TunModeAutoDisableFailed,
    AppRestartCoreStopFailed,
    AppQuitCoreStopFailed,
    UpdateWithBraskProxy,
    UpdateFailedEvenWithBrask,
    ReactivateProfilesError,
    UpdateFailed,
    ConfigValidateBootError,
    ConfigValidateError,
    ConfigValidateProcessTerminated,
    ConfigValidateScriptError,
    ConfigValidateScriptSyntaxError,
    ConfigValidateScriptMissingMain,
    ConfigValidateFileNotFound,
    ConfigValidateYamlSyntaxError,
    ConfigValidateYamlReadError,
    ConfigValidateYamlMappingError,
    ConfigValidateMergeSyntaxError,
    ConfigValidateMergeMappingError,
    ConfigCoreChangeSuccess,
    ConfigCoreChangeError,
    MixedPortFallback,
    MixedPortFallbackError,
};
constexpr auto words(NoticeStatus) {
    using enum NoticeStatus;
    return std::array{
        word(ImportSubUrlOk, "import_sub_url::ok"),
        word(ImportSubUrlError, "import_sub_url::error"),
        word(SetConfigError, "set_config::error"),
        word(CoreStartError, "core_start::error"),
        word(ServiceCoreRepairRequired, "service_core::repair_required"),
        word(ServiceCoreAppDataNotOwned, "service_core::app_data_not_owned"),
        word(ServiceCoreSidecarFallback, "service_core::sidecar_fallback"),
        word(DnsOverrideAutoDisabled, "dns_override::auto_disabled"),
        word(EnhanceDiscardedKeys, "enhance::discarded_keys"),
        word(TunModeAutoDisabled, "tun_mode::auto_disabled"),
        word(TunModeAutoDisableFailed, "tun_mode::auto_disable_failed"),
        word(AppRestartCoreStopFailed, "app_restart::core_stop_failed"),
        word(AppQuitCoreStopFailed, "app_quit::core_stop_failed"),
        word(UpdateWithBraskProxy, "update_with_brask_proxy"),
        word(UpdateFailedEvenWithBrask, "update_failed_even_with_brask"),
        word(ReactivateProfilesError, "reactivate_profiles::error"),
        word(UpdateFailed, "update_failed"),
        word(ConfigValidateBootError, "config_validate::boot_error"),
        word(ConfigValidateError, "config_validate::error"),
        word(ConfigValidateProcessTerminated, "config_validate::process_terminated"),
        word(ConfigValidateScriptError, "config_validate::script_error"),
        word(ConfigValidateScriptSyntaxError, "config_validate::script_syntax_error"),
        word(ConfigValidateScriptMissingMain, "config_validate::script_missing_main"),
        word(ConfigValidateFileNotFound, "config_validate::file_not_found"),
        word(ConfigValidateYamlSyntaxError, "config_validate::yaml_syntax_error"),
        word(ConfigValidateYamlReadError, "config_validate::yaml_read_error"),
        word(ConfigValidateYamlMappingError, "config_validate::yaml_mapping_error"),
        word(ConfigValidateMergeSyntaxError, "config_validate::merge_syntax_error"),
        word(ConfigValidateMergeMappingError, "config_validate::merge_mapping_error"),
        word(ConfigCoreChangeSuccess, "config_core::change_success"),
        word(ConfigCoreChangeError, "config_core::change_error"),
        word(MixedPortFallback, "mixed_port::fallback"),
        word(MixedPortFallbackError, "mixed_port::fallback_error"),
    };
}

// All functions may be called from any thread and never wait. Without a page, events are lost.
class PageEvents {
public:
    // While `exiting` is set, events are dropped: the page is about to go.
    PageEvents(Shell& shell, std::atomic<bool> const& exiting, ThreadPool& pool)
        : shell_(shell), exiting_(exiting), tasks_(pool) {}

    void emit_tolmo_event(TolmoEvent event, std::string json = "null");
    void post_notice(NoticeStatus status, std::string_view message);
    // The page is to read something again: one of the four Refresh events. Calls that come close
    // together become one event for each kind.
    void announce_refresh(TolmoEvent kind);

private:
    Shell& shell_;
    std::atomic<bool> const& exiting_;
    std::mutex mutex_;
    std::vector<TolmoEvent> waiting_;
    Tasks tasks_;
};

}  // namespace tolmo
