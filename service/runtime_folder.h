// The folder in which a user's core runs: its configuration, and the files that this names. All of it is
// read and written with the caller's rights.
//
//     TRY(check_runtime(caller, runtime));
//     TRY(write_runtime(caller, runtime, CoreState::Stopped));  // the core reads runtime_config_file(caller.user.uid)
#pragma once

#include <filesystem>

#include "service/caller.h"

namespace tolmo::service {

std::filesystem::path runtime_config_file(uid_t user);

// Creates the folder and changes nothing in it. Denies with `invalid_runtime_path` unless every source is a
// regular file below the caller's data folder and every destination lies below the core's.
Result<> check_runtime(Caller const& caller, StageRuntimeRequest const& runtime);

enum class CoreState : std::uint8_t { Running, Stopped };

// Each file is replaced atomically, the configuration after its assets. An asset is skipped while its source is
// unchanged, so that geo data which a running core has updated stay. A new core gets those with which its
// configuration was checked: with others, it might refuse that. Assets that are no longer named are removed, and so is a
// provider's cache once its address differs. At the end, a core that lacks a downloaded list, or has an older one, gets the
// program's copy.
Result<> write_runtime(Caller const& caller, StageRuntimeRequest const& runtime, CoreState state);

Result<RuntimeFileOutcome> read_runtime_file(User user, RuntimeFileRequest const& request);

}  // namespace tolmo::service
