// The kinds of notice, with the keys under which the page finds their texts.
#pragma once

#include "data/enumeration.h"

namespace tolmo {

// The enumerators are for the C++ side only; the page gets the words from words() below. So an
// enumerator can be renamed freely, but a changed word loses its text on the page unless that is
// changed too.
enum class NoticeStatus : std::uint8_t {
    ImportSubUrlOk,
    ImportSubUrlError,
    SetConfigError,
    CoreStartError,
    // Three statuses share the "service_core::" prefix, and the part after it tells them apart.
    ServiceCoreRepairRequired,
    ServiceCoreAppDataNotOwned,
    ServiceCoreSidecarFallback,
    DnsOverrideAutoDisabled,
    EnhanceDiscardedKeys,
    EnhanceLeftOutKeys,
    TunModeAutoDisabled,
    TunModeAutoDisableFailed,
    AppRestartCoreStopFailed,
    AppQuitCoreStopFailed,
    UpdateWithBraskProxy,
    UpdateFailedEvenWithBrask,
    ReactivateProfilesError,
    UpdateFailed,
    // Used when the check before a start was carried out and refused the profile. The notice then
    // carries the check's own text, and the core starts without the profile.
    ConfigValidateBootError,
    ConfigValidateError,
    // Used when that check couldn't be carried out, so it is no verdict on the profile. Its
    // message is empty at first; a later refusal by the core fills in the reason but keeps this
    // status.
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
// Each status needs its entry here. The array takes its size from the entries, so adding an
// enumerator alone still compiles at this place.
constexpr auto words(NoticeStatus) {
    using enum NoticeStatus;
    // The words are written out because most contain "::", which no enumerator's name can, so
    // words_as_named() wouldn't do. The part before it names the group and the part after it the
    // case: ConfigValidateBootError becomes "config_validate::boot_error". A few have no group,
    // such as "update_failed", so code that splits a word must allow for a missing "::".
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
        word(EnhanceLeftOutKeys, "enhance::left_out_keys"),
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

}  // namespace tolmo
