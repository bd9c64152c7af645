/*
 * Connects the page's profile commands to the code that does the work. Reading, listing and
 * opening a profile's file happen here, on the profile list in Config; creating, importing,
 * switching, reordering and deleting go straight to methods of other classes. The functions that
 * read a file look up the item by its uid first, so an unknown uid fails before a file is touched.
 * Failures of enhance_profiles and update_profile are logged here and returned as well.
 */
#include "feat/profile.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "config/profile_list.h"
#include "core/manager/changes.h"
#include "core/profile_timer.h"
#include "core/validate/notice.h"
#include "data/yaml.h"
#include "feat/deep_link.h"
#include "feat/open_files.h"
#include "feat/profile_switch.h"
#include "feat/subscriptions.h"
#include "shell/shell.h"
#include "utils/yaml_mapping.h"

namespace tolmo {

namespace {

// Returns a copy of the whole list, so a later change to the config doesn't touch what is being
// sent.
IProfiles get_profiles(Config& config, Wait const&) { return *config.profiles.data(); }

// Builds the configuration anew and makes the core run with it.
Result<ValidationOutcome> enhance_profiles(Changes& changes, PageEvents& events, Wait const& wait) {
    // There are three ways out: the update itself failed, the new configuration is valid, or it
    // was built but rejected by validation. The last is still a success of the call, and the page
    // has to look into the outcome to see it.
    auto outcome = changes.update_config(wait);
    if (!outcome) {
        log_error(LogCategory::Cmd, "enhance profiles failed: {}", outcome.failure().full());
    } else if (outcome->is_valid()) {
        // Announced only for a valid outcome, since otherwise there is no newly accepted
        // configuration to show.
        events.announce_refresh(TolmoEvent::RefreshBrask);
    } else {
        log_warn(LogCategory::Cmd, "Reactivate profiles command failed validation: {}", outcome->text());
        notify_validation_outcome(events, *outcome, ProfileFileKind::Yaml, "运行时配置");
    }
    return outcome;
}

// A file that isn't there yet is an empty one.
Result<std::string> read_item_file(Config& config, Wait const&, std::string const& uid) {
    // Must outlive item, which refers to an entry of this list.
    auto profiles = config.profiles.latest();
    auto const& item = *TRY(profiles->get_item(uid));
    // An item without a file name skips this test, and read_profile_file decides what becomes of
    // it. A path that can't be made is a failure, not a missing file.
    if (item.file && is_missing(TRY(profile_file_path(*item.file)))) return "";
    return read_profile_file(item);
}

// What a list of the profile has: each rule's text, or the name of each node or group.
Result<std::vector<Text>> get_profile_entries(Config& config, Wait const&, std::string const& uid,
                                              std::string const& list) {
    auto profiles = config.profiles.latest();
    auto const& item = *TRY(profiles->get_item(uid));
    // Takes the place of a callback that would report problems in the YAML, so listing entries
    // posts no notice.
    auto post_nothing = [](std::string_view, Failure const&) {};
    // There is no test for a missing file here, unlike in read_item_file: the result of
    // read_profile_file counts as it is.
    auto const profile = TRY(parse_yaml_mapping(TRY(read_profile_file(item)), item.file.value_or("").str(),
                                                post_nothing, read_core_yaml));
    std::vector<Text> entries;
    // If the profile lacks this key, or has something other than a list there, the result is an
    // empty list and not a failure.
    if (auto const* all = profile[list].untagged().list())
        for (auto const& entry : *all) {
            // A node {name: A, type: ss} gives "A", while the rule "MATCH,DIRECT" isn't a mapping
            // and stands for itself.
            auto const& name =
                entry.untagged().mapping() ? entry.untagged()["name"].untagged() : entry.untagged();
            // A name that isn't text is written as JSON, so the number 123 gives "123". No entry
            // is skipped, and the result keeps the length and order of the list.
            entries.push_back(name.text() ? *name.text() : Text(write_json(name)));
        }
    return entries;
}

Result<> view_profile(Config& config, Shell& shell, Wait const&, std::string const& uid) {
    auto profiles = config.profiles.latest();
    auto const& item = *TRY(profiles->get_item(uid));
    // Checked before the path is built, as file is dereferenced in the next step.
    if (!item.file) return fail("the file field is null");
    auto file = TRY(profile_file_path(*item.file));
    // Selects the form of exists that reports errors here and doesn't throw. Its value isn't read:
    // on an error exists returns false, and the file counts as not found.
    std::error_code unknown;
    if (!exists(file, unknown)) return fail("file not found \"{}\"", shown(file));
    return open_path(shell, file);
}

Result<> update_profile(Subscriptions& subscriptions, Wait const& wait, std::string const& uid,
                        std::optional<PrfOption> const& option) {
    // Passes Manual because the page asked for this update.
    auto updated = subscriptions.update_profile(wait, uid, option, UpdateKind::Manual);
    if (!updated) log_error(LogCategory::Cmd, "update profile failed: {}", updated.failure().full());
    return updated;
}

// No value means that the timer has no next update for this uid.
std::optional<std::int64_t> get_next_update_time(ProfileTimer& timer, Wait const&, std::string const& uid) {
    return timer.next_update_time(uid);
}

std::vector<std::string> get_failed_updates(ProfileTimer& timer, Wait const&) {
    return timer.failed_updates();
}

}  // namespace

std::span<Command const> profile_commands() {
    // Arguments are matched to parameters by position, so the page's names may differ from those
    // in the code: "index" fills the parameter uid. Reordering the parameters of a function means
    // reordering its names here. The command "read_profile_file" runs read_item_file, which adds
    // the case of the missing file to the function of that name.
    static constexpr Command rows[] = {
        command<get_profiles>("get_profiles").may_fail(),
        command<enhance_profiles>("enhance_profiles").fails_briefly("PROFILE_ENHANCE_FAILED"),
        command<&ProfileSwitch::patch_profiles_config>("patch_profiles_config", {"profiles"})
            .fails_briefly("PROFILE_SWITCH_FAILED"),
        command<view_profile>("view_profile", {"index"}).fails("PROFILE_OPEN_FAILED"),
        command<&Profiles::patch_profile>("patch_profile", {"index", "profile"})
            .fails("PROFILE_UPDATE_FAILED"),
        command<&Subscriptions::create_profile>("create_profile", {"item", "file_data"})
            .fails_briefly("PROFILE_CREATE_FAILED"),
        command<&Subscriptions::import_profile>("import_profile", {"url", "option"})
            .fails_briefly("PROFILE_IMPORT_FAILED"),
        command<&DeepLinks::get_link_question>("get_link_question"),
        command<&DeepLinks::answer_link_question>("answer_link_question", {"id", "import"}),
        command<update_profile>("update_profile", {"index", "option"}).fails_briefly("PROFILE_UPDATE_FAILED"),
        command<get_next_update_time>("get_next_update_time", {"uid"}).may_fail(),
        command<get_failed_updates>("get_failed_updates"),
        command<&Profiles::reorder_profile>("reorder_profile", {"active_id", "over_id"})
            .fails_briefly("PROFILE_REORDER_FAILED"),
        command<&Profiles::delete_profile>("delete_profile", {"index"}).fails("PROFILE_DELETE_FAILED"),
        command<&Profiles::check_profile_text>("check_profile_text", {"file_data"})
            .fails_briefly("PROFILE_CREATE_FAILED"),
        command<read_item_file>("read_profile_file", {"index"}).fails("PROFILE_READ_FAILED"),
        command<get_profile_entries>("get_profile_entries", {"index", "list"}).fails("PROFILE_READ_FAILED"),
        command<&Profiles::save_profile_file>("save_profile_file", {"index", "file_data", "opened"})
            .doc(" 保存profiles的配置"),
    };
    return rows;
}

}  // namespace tolmo
