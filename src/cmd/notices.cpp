/*
 * Lets the page collect notices and failures that the program has kept for it until it asks. The
 * functions here mostly pass the call on to the object that holds them. The offer to update the
 * service is the exception: it is decided here, by comparing the program's version with the one
 * stored in a file.
 */
#include "base/files.h"
#include "brask-tolmo-sysinfo/platform.h"
#include "cmd/commands.h"
#include "config/config.h"
#include "core/notify/pending_failures.h"
#include "core/notify/pending_notices.h"
#include "enhance/keys_notice.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

// Returns a snapshot, so what is added later shows up only at the next call.
std::vector<PendingFailure> get_pending_failures(PendingFailures& failures, Wait const&) {
    return failures.snapshot_pending_failures();
}

// Each of these three notices has a type of its own, and the parameter's type decides which one a
// command takes.
std::optional<std::string> take_discarded_keys_notice(DiscardedKeysNotice& notice) { return notice.take(); }
std::optional<std::string> take_left_out_keys_notice(LeftOutKeysNotice& notice) { return notice.take(); }
std::optional<std::string> take_left_out_nodes_notice(LeftOutNodesNotice& notice) { return notice.take(); }

// Whether the page is to offer the service's update: once for each version of the program.
bool take_service_update_offer(Platform& platform, Wait const&) {
    auto const told = home_path(HomeEntry::ToldServiceUpdate);
    // Without a path there is no offer, as it couldn't be remembered. If the file holds 2.4.0 and
    // the program is 2.4.1, the answer is true and the file then holds 2.4.1, so the next call
    // returns false.
    if (!told || read_text(*told).value_or("") == platform.app_version()) return false;
    (void)save_file_atomically(*told, platform.app_version()).ok();
    // The result of saving isn't used: if it failed, the page still gets the offer, and gets it
    // again at the next call.
    return true;
}

// The notices lie in the config, next to the documents that they are about.
std::vector<DocumentNotice> take_document_notices(Config& config, Wait const&) {
    return config.documents.take();
}

}  // namespace

std::span<Command const> notice_commands() {
    static constexpr Command rows[] = {
        command<take_document_notices>("take_document_notices"),
        command<take_discarded_keys_notice>("take_discarded_keys_notice"),
        command<take_left_out_keys_notice>("take_left_out_keys_notice"),
        command<take_left_out_nodes_notice>("take_left_out_nodes_notice"),
        command<&PendingNotices::take_service_owner_notice>("take_service_owner_notice"),
        command<&PendingNotices::take_service_repair_notice>("take_service_repair_notice"),
        command<&PendingNotices::take_service_fallback_notice>("take_service_fallback_notice"),
        command<take_service_update_offer>("take_service_update_offer"),
        command<&PendingNotices::take_dns_override_notice>("take_dns_override_notice"),
        command<get_pending_failures>("get_pending_failures"),
        command<&PendingFailures::sidecar_failure>("get_sidecar_failure"),
    };
    return rows;
}

}  // namespace tolmo
