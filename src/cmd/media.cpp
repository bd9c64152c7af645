/*
 * Checks which media services can be reached through the running core. Both checks first ask for
 * the core's current mixed port and build a client for it, so they follow a changed port. The full
 * check reports each item over a channel as it is done and also returns the whole list.
 */
#include "brask-tolmo-media-unlock/runner.h"
#include "cmd/commands.h"
#include "context/product.h"
#include "core/running_port.h"

namespace tolmo {

namespace {

using media_unlock::UnlockItem;

// Four rounds of 15 s. A hanging core's silence about its port counts too.
constexpr std::chrono::seconds time_for_all_checks{60};

// The members are filled by position: the port, the origins, then the tokens, Netflix before
// Disney.
media_unlock::CheckClient create_http_client(PublisherSettings const& publisher, std::uint16_t mixed_port) {
    return {mixed_port,
            {.common_origin = publisher.media_origin, .muse = publisher.muse_ai_origin},
            {publisher.netflix_token, publisher.disney_token}};
}

std::vector<UnlockItem> check_media_unlock(PublisherSettings& publisher, Config& config,
                                           corelink::Mihomo& core, ThreadPool& pool, Wait const& wait,
                                           ChannelOf<UnlockItem> on_complete) {
    // Made before the port is looked up, so the lookup uses up part of the 60 s: if it takes 10 s,
    // 50 s are left for the checks.
    Wait const limited(wait, time_for_all_checks);
    auto client = create_http_client(publisher, get_running_mixed_port(config, core, limited));
    // Sending uses the caller's wait, not the limited one, so a result can still reach the page
    // when the time for the checks is up.
    return check_all(client, pool, [&](UnlockItem const& item) { on_complete.send(item, wait); }, limited);
}

Result<UnlockItem> check_media_unlock_item(PublisherSettings& publisher, Config& config,
                                           corelink::Mihomo& core, Wait const& wait, std::string name) {
    auto client = create_http_client(publisher, get_running_mixed_port(config, core, wait));
    return check_item(client, name, wait);
}

}  // namespace

std::span<Command const> media_commands() {
    static constexpr Command rows[] = {
        command<media_unlock::pending_items>("get_unlock_items"),
        command<check_media_unlock>("check_media_unlock", {"on_complete"}).fails_as_text(),
        command<check_media_unlock_item>("check_media_unlock_item", {"name"}).fails_as_text(),
    };
    return rows;
}

}  // namespace tolmo
