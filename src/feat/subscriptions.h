// Adds profiles to the list, and refreshes those that come from a server.
//
//     TRY(subscriptions.import_profile(wait, "https://provider.example/sub?token=x", std::nullopt));
//     TRY(subscriptions.update_profile(wait, uid, std::nullopt, UpdateKind::Manual));
//
// Each download goes by the profile's own route, else through the core, else through the desktop's proxy. By each route,
// a server that gives this program no configuration is asked once more, as the core would ask. Next time, that comes first:
// some providers count requests. If all fail, but a text was still on its way when its time was over, it is fetched again with
// more time. No lock is held meanwhile. A failed download changes nothing. Addresses are masked in every failure, notice and
// log line.
#pragma once

#include "config/profile_items.h"
#include "core/download.h"
#include "core/validate/outcome.h"
#include "corelink/mihomo.h"

namespace tolmo {

class Changes;
class PageEvents;
class ProfileTimer;
class RuntimeGenerator;
struct DeepLinkImport;

enum class UpdateKind : std::uint8_t {
    Manual,
    Automatic,  // heeds `allow_auto_update`, and posts no notice of a failed download
};

class Subscriptions {
public:
    struct Needs {
        Config& config;
        RuntimeGenerator const& generator;
        Downloader const& downloader;
        Changes& changes;
        ProfileTimer& timer;
        PageEvents& events;
        corelink::Mihomo const& core;
    };
    explicit Subscriptions(Needs needs) : needs_(needs) {}

    // The first profile of a list becomes the current one, but these two don't tell the core.
    Result<> import_profile(Wait const& wait, std::string const& url, std::optional<PrfOption> const& option);
    // A remote or a local profile. `content` is that of a local one's file.
    Result<> create_profile(Wait const& wait, ProfileCreate const& form,
                            std::optional<std::string> const& content);
    // Reports in notices how it went, and makes the core run with a first profile.
    void import_profile_from_deep_link(DeepLinkImport const& link, Wait const& wait);

    // Downloads the item again and updates the core if it is the current profile, after any update that is running; a
    // text that the core refuses stays saved. One that would leave the nodes unused, unlike the earlier one, isn't taken.
    // `option` is laid over the item's own.
    Result<> update_profile(Wait const& wait, std::string const& uid, std::optional<PrfOption> const& option,
                            UpdateKind kind);

private:
    struct Strategy;
    struct Download {
        Result<RemoteProfileData> data;
        bool used_fallback_proxy = false;
    };
    // In the order in which they are tried; absent: this program's own.
    using UserAgents = std::vector<std::optional<std::string>>;

    Result<RemoteProfileData> fetch(std::string_view url, HttpRequestOptions const& request,
                                    Wait const& wait) const;
    // Takes out of `agents` those that need not be tried again.
    Result<RemoteProfileData> fetch_remote(std::string_view url, HttpRequestOptions request,
                                           UserAgents& agents, Wait const& wait) const;
    Download fetch_with_strategy(std::string_view url, HttpRequestOptions request, UserAgents& agents,
                                 Strategy const& strategy, Wait const& wait) const;
    Download download(std::string_view url, PrfOption const& option, bool needs_core_agent,
                      Wait const& wait) const;
    Failure blamed_on_dead_node(Failure const& failure, Wait const& wait) const;
    Result<PrfItem> create_remote(ProfileCreate const& form, Wait const& wait) const;
    Result<Text> add(PrfItem profile, Wait const& wait);
    void activate_first_profile(Text const& uid, Wait const& wait);

    Result<> perform_profile_update(PrfItem const& item, std::optional<PrfOption> const& given,
                                    UpdateKind kind, Wait const& wait);
    Result<> require_use_of_nodes(PrfItem const& item, std::optional<PrfOption> const& given,
                                  RemoteProfileData const& data, Wait const& wait) const;
    // Without an outcome if the core has no use for the profile.
    std::optional<Result<ValidationOutcome>> update_core_with(std::string_view uid, Wait const& wait);
    Result<> report_core_update(Result<ValidationOutcome> const& outcome, UpdateKind kind, bool is_refreshed);

    Needs const needs_;
};

}  // namespace tolmo
