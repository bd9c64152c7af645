// Checks files before the program relies on them.
//
//     auto const outcome = TRY(validator.validate_runtime_config(yaml, wait));
//     if (!outcome.is_valid()) return fail("{}", outcome.text());
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <set>

#include "base/files.h"
#include "base/locks.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/outcome.h"

namespace tolmo {

// Whether a top-level line, such as "mode: rule", is a setting that a running core changes by itself, with a value that
// it never refuses.
bool is_always_accepted(std::string_view line);

class Validator {
public:
    struct Needs {
        std::atomic<bool> const& exiting;  // while it is set, nothing is checked any more
        // The chosen build of the core, by the latest settings: a program beside ours.
        std::function<std::string()> core_name;
        // Brings the core's data files up to date before it reads them.
        std::function<void(Wait const&)> prepare_files;
        // How long a check of the runtime configuration may hold up its caller. A large one takes long on a busy machine.
        std::function<Duration()> time_limit = [] { return Duration::max(); };
        // Gets the text whose check has taken longer, for finish_late_check().
        std::function<void(std::shared_ptr<std::string const> yaml)> on_late_check = [](auto) {};
    };
    explicit Validator(Needs needs) : needs_(std::move(needs)) {}

    // Asks the core whether it accepts a configuration, in one of the folders for that (geo_data.h). Takes as long as the
    // core does.
    Result<ValidationOutcome> run_core_config_check(std::string const& file,
                                                    std::filesystem::path const& home, Wait const& wait,
                                                    LogLevel level = LogLevel::Info) const;

    // Checks a file that the user has edited, each kind in its way: scripts by running their top level,
    // whole configurations by asking the core. Merge documents and other parts of a configuration, which
    // make sense only with the rest of it, need only be YAML; the caller has to say that it is one.
    Result<ValidationOutcome> validate_profile_file(std::string const& file, bool is_merge_file,
                                                    Wait const& wait) const;

    // Asks the core about the configuration that it is to run with next, unless it has accepted the very
    // same before, perhaps at the program's last start. Returns Busy at once while another one is being checked, and
    // Timeout if the check takes longer than it may: that of the very same configuration goes on in finish_late_check().
    Result<ValidationOutcome> validate_runtime_config(std::shared_ptr<std::string const> const& yaml,
                                                      Wait const& wait);

    // To be called when a core doesn't start: whether its configuration should be checked again, since the last check was
    // skipped. More can have changed than is looked at, such as a certificate's file.
    bool must_check_again();

    // A check without a time limit, and without keeping other checks waiting. What it says is not remembered.
    Result<ValidationOutcome> check_aside(std::string_view yaml, Wait const& wait,
                                          LogLevel level = LogLevel::Info) const;
    // Such a check of a part of a configuration, but for what needs missing geo data. What the core says names its keys,
    // since nobody sees the lines.
    Result<ValidationOutcome> check_part(Mapping config, Wait const& wait) const;
    // Like check_aside, for a check that has taken too long before. It is remembered, so that the core's change to this
    // configuration needs no further one.
    Result<ValidationOutcome> finish_late_check(std::string_view yaml, Wait const& wait);

    // At the program's end: removes the copy that a check under way is reading, since it gets no verdict.
    void remove_unfinished_check();

private:
    // Covers all that the core's verdict usually depends on.
    std::string runtime_fingerprint(std::string_view yaml, std::filesystem::path const& home) const;
    void remember_accepted(std::string_view fingerprint) const;

    Needs const needs_;
    TaskLock<LockRank::RuntimeCheck> runtime_check_;
    std::atomic<bool> has_skipped_check_ = false;
    std::mutex late_mutex_;
    std::set<std::string, std::less<>> late_checks_;  // the texts whose checks go on
};

}  // namespace tolmo
