// What a check of a configuration finds. A bad file is an outcome, not a failure: a Result fails only
// where the check itself couldn't be made.
//
//     return validation::Invalid{ValidationErrorKind::FileMissing, "File not found: " + file};
#pragma once

#include "data/record.h"
#include "ipc/command_failure.h"

namespace tolmo {

enum class ValidationErrorKind : std::uint8_t {
    FileMissing,
    FileRead,
    YamlSyntax,
    YamlMapping,
    ScriptSyntax,
    ScriptMissingMain,
    CoreRejected,
    ProcessTerminated,
    Timeout,
};
constexpr auto words(ValidationErrorKind) {
    using enum ValidationErrorKind;
    return std::array{
        word(FileMissing, "fileMissing", "FileMissing"),
        word(FileRead, "fileRead", "FileRead"),
        word(YamlSyntax, "yamlSyntax", "YamlSyntax"),
        word(YamlMapping, "yamlMapping", "YamlMapping"),
        word(ScriptSyntax, "scriptSyntax", "ScriptSyntax"),
        word(ScriptMissingMain, "scriptMissingMain", "ScriptMissingMain"),
        word(CoreRejected, "coreRejected", "CoreRejected"),
        word(ProcessTerminated, "processTerminated", "ProcessTerminated"),
        word(Timeout, "timeout", "Timeout"),
    };
}

// For a text whose fault isn't known.
ValidationErrorKind classify(std::string_view error);

enum class ValidationSkipReason : std::uint8_t { Exiting, Debounced };
constexpr auto words(ValidationSkipReason) {
    using enum ValidationSkipReason;
    return std::array{word(Exiting, "exiting", "Exiting"), word(Debounced, "debounced", "Debounced")};
}

namespace validation {

struct Valid {};
struct Invalid {
    ValidationErrorKind kind;
    std::string message;  // may be empty, or all that the core wrote
    std::optional<Fault> fault = {};

    static constexpr auto fields = std::array{
        field<&Invalid::kind>("kind"),
        field<&Invalid::message>("message"),
        field<&Invalid::fault>("fault").omitted(),
    };
};
struct Skipped {
    ValidationSkipReason reason;

    static constexpr auto fields = std::array{field<&Skipped::reason>("reason")};
};
struct Busy {};

}  // namespace validation

struct ValidationOutcome
    : std::variant<validation::Valid, validation::Invalid, validation::Skipped, validation::Busy> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase, .tag = "status"};

    // For a failure that wasn't found by a check, such as one to build the configuration.
    static ValidationOutcome invalid(std::string message, std::optional<Fault> fault = {});
    // For a text that isn't YAML, with what the reader says of it.
    static ValidationOutcome invalid_yaml(Failure const& problem);

    bool is_valid() const { return std::holds_alternative<validation::Valid>(*this); }
    // For the log and the user: the message of an invalid outcome, otherwise a fixed text.
    std::string text() const;
    std::optional<Fault> fault() const;  // of an invalid outcome, whose kind counts if nothing more is known
    // That text with the fault, for callers that need a valid configuration.
    Failure failure() const;
};

// For commands that need a valid configuration.
CommandFailure to_command_failure(std::string_view code, ValidationOutcome const& outcome);

}  // namespace tolmo
