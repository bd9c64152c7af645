/*
 * Sorts what goes wrong in a check into error kinds, and turns outcomes into the texts, faults and
 * failures that callers report. An invalid outcome takes its kind from its fault if that has one,
 * otherwise from the wording of its message. The stored fault stays as it was given; whoever asks
 * for it gets a copy, whose missing kind is filled in from the error kind. Failures for commands
 * are put together from these same two readings, text and fault.
 */
#include "core/validate/outcome.h"

#include "base/ascii_lower.h"
#include "base/mask.h"
#include "data/yaml.h"

namespace tolmo {

// The text is lowered before the search, so a sign with capitals would never match: "FILE NOT
// FOUND" gives FileMissing. An empty or unfamiliar text gives CoreRejected.
ValidationErrorKind classify(std::string_view error) {
    using enum ValidationErrorKind;
    struct Sign {
        std::string_view text;
        ValidationErrorKind kind;
    };
    // The first match wins: a script's error, for example, may also mention a timeout.
    static constexpr Sign signs[] = {
        {"file not found", FileMissing},
        {"failed to read", FileRead},
        {"无法读取", FileRead},
        {"script must contain a main function", ScriptMissingMain},
        {"script syntax error", ScriptSyntax},
        {"mapping values are not allowed", YamlMapping},
        {"failed to transform to yaml mapping", YamlMapping},
        {"failed to apply merge", YamlMapping},
        {"yaml syntax error", YamlSyntax},
        {"did not find expected key", YamlSyntax},
        {"timeout", Timeout},
        {"超时", Timeout},
        {"terminated", ProcessTerminated},
        {"被终止", ProcessTerminated},
    };
    auto const lower = ascii_lower(error);
    for (auto const& [text, kind] : signs)
        if (lower.find(text) != lower.npos) return kind;
    return CoreRejected;
}

namespace {

// Whatever is wrong with a profile's file, a configuration isn't built because it can't be read.
ValidationErrorKind kind_of(FaultKind fault) {
    constexpr std::array of_file{FaultKind::FileRead, FaultKind::YamlSyntax, FaultKind::YamlMapping,
                                 FaultKind::WebPage, FaultKind::LinkList};
    if (fault == FaultKind::FileMissing) return ValidationErrorKind::FileMissing;
    return std::ranges::count(of_file, fault) > 0 ? ValidationErrorKind::FileRead
                                                  : ValidationErrorKind::CoreRejected;
}

}  // namespace

ValidationOutcome ValidationOutcome::invalid(std::string message, std::optional<Fault> fault) {
    // Must come before the moves below, as classify still reads the message. The fault outranks
    // the wording: FaultKind::WebPage gives FileRead even if the message mentions a timeout.
    auto const kind = fault && fault->kind ? kind_of(*fault->kind) : classify(message);
    return validation::Invalid{kind, std::move(message), std::move(fault)};
}

ValidationOutcome ValidationOutcome::invalid_yaml(Failure const& problem) {
    using enum ValidationErrorKind;
    // The wording isn't searched here: the type of the problem alone tells a misplaced mapping
    // from other bad syntax.
    return validation::Invalid{problem.find<MisplacedYamlMapping>() ? YamlMapping : YamlSyntax,
                               "YAML syntax error: " + mask_urls_in_text(problem.full()),
                               fault_of(known_as(FaultKind::YamlSyntax, problem))};
}

std::string ValidationOutcome::text() const {
    if (auto* invalid = std::get_if<validation::Invalid>(this)) return invalid->message;
    if (auto* skipped = std::get_if<validation::Skipped>(this))
        return fmt::format(
            "Configuration validation skipped: {}",
            skipped->reason == ValidationSkipReason::Exiting ? "application is exiting" : "debounced");
    // Only Valid and Busy are left here.
    return is_valid() ? "configuration is valid" : "Configuration validation is already running";
}

std::optional<Fault> ValidationOutcome::fault() const {
    auto const* invalid = std::get_if<validation::Invalid>(this);
    if (!invalid) return std::nullopt;
    auto fault = invalid->fault.value_or(Fault());
    // Goes by the shared spelling of both enums, so a kind renamed in one of them would no longer
    // be found in the other.
    if (!fault.kind) fault.kind = parse<FaultKind>(text_of(invalid->kind));
    return fault;
}

Failure ValidationOutcome::failure() const {
    Failure const failure(text());
    auto const known = fault();
    return known ? failure.with(*known) : failure;
}

CommandFailure to_command_failure(std::string_view code, ValidationOutcome const& outcome) {
    return {.code = std::string(code), .detail = outcome.text(), .fault = outcome.fault()};
}

}  // namespace tolmo
