#include "feat/dns_override_sync.h"

#include "base/files.h"
#include "brask-tolmo-draft/transaction.h"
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

// Most runs find nothing to do. Those take no lock, or the user's next change could be refused for them.
bool DnsOverrideSync::is_synced() const {
    // Defaults in the place of settings that can't be read are saved once the user changes them, not before.
    if (auto file = tolmo_config_path(); file && is_to_be_set_aside(*file)) return true;
    auto const state = config_.runtime.data()->dns_override;
    auto settings = *config_.settings.data();
    return !state || !write_back_dns_override_state(*state, settings);
}

Result<> DnsOverrideSync::sync_dns_override(Wait const& wait) {
    if (is_synced()) return {};
    auto held = TRY(config_.config_change_lock.lock(wait));
    auto const state = config_.runtime.data()->dns_override;
    if (!state) return {};

    auto draft = TRY(begin_layer_transaction({&config_.settings}));
    if (!config_.settings.draft_mut(
            [&](ITolmo& settings) { return write_back_dns_override_state(*state, settings); }))
        return {};
    commit_layer_transaction(std::move(draft));
    if (state->enabled && !state->applied) notices_.set_dns_override_notice();
    auto saved = save_settings(*config_.settings.data());
    events_.announce_refresh(TolmoEvent::RefreshTolmo);
    return saved;
}

}  // namespace tolmo
