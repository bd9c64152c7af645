// A backup archive, unpacked beside the user's files and checked, before any of them is touched.
//
//     auto staged = TRY(StagedArchive::unpack(file, wait));
//     …                                   // take the locks
//     TRY(staged.put_in_place(startup_script));
//     TRY(save_settings(*staged.settings()));
#pragma once

#include <set>

#include "base/wait.h"
#include "config/tolmo.h"
#include "core/backup/scratch_folder.h"

namespace tolmo {

class StagedArchive {
public:
    // Refuses damage, encryption, links, names that lead out of the data folder or through a link in it, more
    // than `largest_backup`, and a base configuration, settings or list of profiles that can't be read.
    // Leaves out entries named like the program's own state, such as its keys.
    static Result<StagedArchive> unpack(std::filesystem::path const& archive, Wait const& wait);

    // Without WebDAV values. Nothing if the archive has no settings.
    std::optional<ITolmo> const& settings() const { return settings_; }

    // Saves every file but the settings in the data folder: the profiles' files first and their list last, so
    // that the list never names a file that isn't there yet. The user's start-up script, if there is one, is
    // never written.
    Result<> put_in_place(std::filesystem::path const& startup_script) const;

private:
    explicit StagedArchive(ScratchFolder folder) : folder_(std::move(folder)) {}
    Result<> extract(std::filesystem::path const& archive, Wait const& wait);
    Result<> read_documents();
    Result<> check_destinations() const;

    ScratchFolder folder_;
    std::set<std::filesystem::path> folders_, files_;  // relative
    std::optional<ITolmo> settings_;
};

}  // namespace tolmo
