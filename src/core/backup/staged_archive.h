// A backup archive, unpacked beside the user's files and checked, before any of them is touched.
//
//     auto staged = TRY(StagedArchive::unpack(file, wait));
//     …                                   // take the locks
//     TRY(staged.put_in_place(startup_script));
//     if (staged.core_config()) TRY(save_core_config(*staged.core_config()));
//     if (staged.settings()) TRY(save_settings(*staged.settings()));
#pragma once

#include <set>

#include "base/wait.h"
#include "brask-tolmo-profile/profiles.h"
#include "config/brask.h"
#include "config/tolmo.h"
#include "core/backup/scratch_folder.h"
#include "data/lenient_yaml.h"

namespace tolmo {

class StagedArchive {
public:
    // Refuses damage, encryption, links, names that lead out of the data folder or through a link in it, more
    // than `largest_backup`, and a base configuration, settings or list of profiles of which nothing can be read.
    // Leaves out entries named like the program's own state, such as its keys.
    static Result<StagedArchive> unpack(std::filesystem::path const& archive, Wait const& wait);

    // Nothing if the archive has no such document. The settings come without WebDAV values.
    std::optional<IBraskTemp> const& core_config() const { return core_config_; }
    std::optional<ITolmo> const& settings() const { return settings_; }
    // What the archive's list of profiles names and the archive lacks, by the items' names and files.
    std::vector<std::string> const& missing_files() const { return missing_files_; }
    // What they lack because it can't be read.
    std::vector<LostValue> const& lost_settings() const { return lost_settings_; }

    // Saves every file but these two documents in the data folder: the profiles' files first and their list last,
    // so that the list never names a file that isn't there yet. The user's start-up script, if there is one, is
    // never written.
    Result<> put_in_place(std::filesystem::path const& startup_script) const;

private:
    explicit StagedArchive(ScratchFolder folder) : folder_(std::move(folder)) {}
    Result<> extract(std::filesystem::path const& archive, Wait const& wait);
    Result<> read_documents();
    void look_for_missing_files(IProfiles const& profiles);
    Result<> check_destinations() const;

    ScratchFolder folder_;
    std::set<std::filesystem::path> folders_, files_;  // relative
    std::optional<IBraskTemp> core_config_;
    std::optional<ITolmo> settings_;
    std::vector<std::string> missing_files_;
    std::vector<LostValue> lost_settings_;
};

}  // namespace tolmo
