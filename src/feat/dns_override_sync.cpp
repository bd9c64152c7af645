/*
 * Copies what the last build of the runtime configuration did with the user's DNS settings back
 * into the stored settings, either on the task's thread, where a failure is only logged, or by a
 * direct call, which returns it.
 */
#include "feat/dns_override_sync.h"

#include "base/user_file.h"
#include "brask-tolmo-logging/log.h"
#include "config/profile_dns.h"
#include "utils/dirs.h"

namespace tolmo {

DnsOverrideSync::DnsOverrideSync(Config& config, PageEvents& events, PendingNotices& notices)
    : config_(config),
      events_(events),
      notices_(notices),
      task_(
          "dns-override-sync",
          [this](Wait const& wait) {
              if (auto synced = sync_dns_override(wait); !synced)
                  log_failure(LogCategory::Config, synced.failure());
          },
          [] { log_error(LogCategory::Config, "DNS override synchronization panicked"); }) {}

Result<> DnsOverrideSync::sync_dns_override(Wait const& wait) {
    auto const change = TRY(config_.begin_change(wait));
    // What the user has changed in the file by hand is no more set aside for this than at the program's end.
    if (auto file = tolmo_config_path(); file && is_to_be_set_aside(*file)) return {};
    auto const state = config_.runtime.data()->dns_override;
    // A copy is edited and then stored as a whole, so the change begun above has to be held from
    // this read to the save, or settings stored in between would be lost.
    auto settings = *config_.settings.data();
    // False means that the entry already agrees; nothing is saved or announced then.
    if (!state || !write_back_dns_override_state(*state, settings)) return {};
    auto saved = config_.change_settings(change, [&](ITolmo& stored) { stored = settings; });
    if (state->enabled && !state->applied) notices_.set_dns_override_notice();
    events_.announce_refresh(TolmoEvent::RefreshTolmo);
    return saved;
}

}  // namespace tolmo
