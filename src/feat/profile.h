// What the user does with the profiles in the list, and with the items laid over them. New profiles come
// from feat/subscriptions.h.
//
//     auto outcome = TRY(profiles.save_profile_file(wait, uid, text));
//
// An item's file is written only by an edit of the list or within a change, with the item looked up there.
#pragma once

#include "config/config.h"
#include "core/validate/outcome.h"

namespace tolmo {

class AutoBackupManager;
class Change;
class Changes;
class PageEvents;
class ProfileTimer;
class RuntimeGenerator;
class RuntimeUpdater;
class Tray;
class Validator;

class Profiles {
public:
    struct Needs {
        Config& config;
        RuntimeGenerator const& generator;
        Validator const& validator;
        Changes& changes;
        RuntimeUpdater& updater;
        ProfileTimer& timer;
        Tray& tray;
        PageEvents& events;
        AutoBackupManager& auto_backup;
    };
    explicit Profiles(Needs needs) : needs_(needs) {}

    // What is absent in the patch stays. The core isn't told.
    Result<> patch_profile(Wait const& wait, std::string const& uid, ProfilePatch const& patch);

    // Moves an item to the place of another.
    Result<> reorder_profile(Wait const& wait, std::string const& active_uid, std::string const& over_uid);

    // Removes an item and what was laid over it alone, with their files. If it was the current profile, the
    // core first has to run with the next one; if it can't, all stays as it was.
    Result<> delete_profile(Wait const& wait, std::string const& uid);

    // Whether the core would run with a profile of this text, which is yet to be created.
    Result<ValidationOutcome> check_profile_text(Wait const& wait, std::string const& content) const;

    // Replaces the content of an item's file, and makes the core run with it if it is in use. If the new
    // content is invalid, the old one stays and the user is told why. Without a new one nothing happens.
    // `opened` is the content that the new one was made from: if the file has another by now, this fails with
    // the code "PROFILE_FILE_CHANGED".
    Result<ValidationOutcome> save_profile_file(Wait const& wait, std::string const& uid,
                                                std::optional<std::string> const& content,
                                                std::optional<std::string> const& opened);

private:
    Result<IProfiles::Deletion> remove_item(std::string const& uid, Wait const& wait);
    Result<IProfiles::Deletion> remove_current(Change& change, std::string const& uid, Wait const& wait);
    Result<ValidationOutcome> replace_file(std::string const& uid, std::string_view content,
                                           std::optional<std::string> const& opened, Wait const& wait);
    Result<ValidationOutcome> apply_to_core(Change const& change, PrfItem const& item,
                                            Wait const& wait) const;
    Result<ValidationOutcome> apply_file(Change& change, PrfItem const& item,
                                         std::filesystem::path const& file, std::string_view content,
                                         Wait const& wait);
    Result<ValidationOutcome> check_copy(PrfItem const& item, std::string_view content,
                                         Wait const& wait) const;
    bool would_run(PrfItem item, Wait const& wait) const;

    Needs const needs_;
};

}  // namespace tolmo
