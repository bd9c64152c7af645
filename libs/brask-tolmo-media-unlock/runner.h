// Tells which of thirteen online services the core's present route reaches, and from which region.
//
//     CheckClient client(mixed_port, hosts, tokens);
//     auto items = check_all(client, pool, [&](UnlockItem const& item) { show(item); }, wait);
//
// A check that takes more than 15 s is "Failed".
#pragma once

#include "base/threads.h"
#include "brask-tolmo-media-unlock/check_client.h"
#include "brask-tolmo-media-unlock/unlock_item.h"

namespace tolmo::media_unlock {

// All thirteen, as "Pending".
std::vector<UnlockItem> pending_items();

// Fails only for a name that no item has.
Result<UnlockItem> check_item(CheckClient& client, std::string_view name, Wait const& wait);

// Runs four checks at a time. `on_complete` gets each item as it is finished, one call after the other; the
// result has the same order.
std::vector<UnlockItem> check_all(CheckClient& client, ThreadPool& pool,
                                  std::function<void(UnlockItem const&)> const& on_complete,
                                  Wait const& wait);

}  // namespace tolmo::media_unlock
