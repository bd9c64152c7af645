/*
 * Tells the page and the log about a validation that didn't succeed. notify_validation_outcome
 * tells a failed validation from a skipped one, and for a failed one notice_for looks up the
 * notice by the kind of error and of file.
 */
#include "core/validate/notice.h"

#include "brask-tolmo-logging/log.h"

namespace tolmo {

namespace {

// By the kind of the error, then of the file.
NoticeStatus notice_for(ValidationErrorKind error, ProfileFileKind file) {
    using enum NoticeStatus;
    using enum ValidationErrorKind;
    struct Row {
        ValidationErrorKind error;
        // Indexed by the value of ProfileFileKind, so the order here must follow that type, and a
        // further kind of file needs a further column.
        NoticeStatus notices[3];
    };
    static constexpr Row rows[] = {
        {FileMissing, {ConfigValidateFileNotFound, ConfigValidateFileNotFound, ConfigValidateFileNotFound}},
        {FileRead, {ConfigValidateYamlReadError, ConfigValidateYamlReadError, ConfigValidateScriptError}},
        {YamlSyntax,
         {ConfigValidateYamlSyntaxError, ConfigValidateMergeSyntaxError, ConfigValidateScriptError}},
        {YamlMapping,
         {ConfigValidateYamlMappingError, ConfigValidateMergeMappingError, ConfigValidateScriptError}},
        {ScriptSyntax,
         {ConfigValidateScriptSyntaxError, ConfigValidateScriptSyntaxError, ConfigValidateScriptSyntaxError}},
        {ScriptMissingMain,
         {ConfigValidateScriptMissingMain, ConfigValidateScriptMissingMain, ConfigValidateScriptMissingMain}},
        {ProcessTerminated,
         {ConfigValidateProcessTerminated, ConfigValidateProcessTerminated, ConfigValidateProcessTerminated}},
    };
    auto row = std::ranges::find(rows, error, &Row::error);
    // Kinds of errors without a row get the general notice.
    return row == std::end(rows) ? ConfigValidateError : row->notices[static_cast<std::size_t>(file)];
}

}  // namespace

void notify_validation_outcome(PageEvents& events, ValidationOutcome const& outcome, ProfileFileKind kind,
                               std::string_view label) {
    if (outcome.is_valid()) return;
    // What is neither valid nor Invalid was skipped: it is logged as such and gets the general
    // notice, as there is no kind to look up.
    auto const* invalid = std::get_if<validation::Invalid>(&outcome);
    auto text = outcome.text();
    log_warn(LogCategory::Config, "{} {}: {}", label, invalid ? "验证失败" : "验证跳过", text);
    events.post_notice(invalid ? notice_for(invalid->kind, kind) : NoticeStatus::ConfigValidateError, text,
                       outcome.fault());
}

}  // namespace tolmo
