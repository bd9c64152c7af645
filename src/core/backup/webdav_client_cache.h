// The ready clients for the user's WebDAV server, one for each kind of operation.
//
//     auto client = TRY(cache.get(kind, read_settings, connect));
//     reset_webdav_client(cache);     // the settings were saved, or the server has refused us
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "base/failure.h"

namespace tolmo {

struct WebDavConfig {
    std::string url, username, password;
};

template <class Client>
class WebDavClientCache {
public:
    // The client for this kind of operation. If there is none yet, `read_settings()` gives a
    // Result<WebDavConfig> and `connect(config)` a Result<Client>; neither runs under a lock.
    template <class ReadSettings, class Connect>
    Result<Client> get(int kind, ReadSettings read_settings, Connect connect) {
        std::unique_lock lock(mutex_);
        if (auto client = clients_.find(kind); client != clients_.end()) return client->second;
        auto config = config_;
        auto const resets = resets_;
        lock.unlock();

        if (!config) config = std::make_shared<WebDavConfig const>(TRY(read_settings()));
        Client client = TRY(connect(*config));

        lock.lock();
        // After a reset this client may still know the old password: it serves this one operation.
        if (resets == resets_) {
            config_ = config;
            clients_.insert_or_assign(kind, client);
        }
        return client;
    }

    // An operation that already holds a client finishes with it.
    friend void reset_webdav_client(WebDavClientCache& cache) {
        std::lock_guard guard(cache.mutex_);
        cache.config_.reset();
        cache.clients_.clear();
        ++cache.resets_;
    }

private:
    std::mutex mutex_;
    std::shared_ptr<WebDavConfig const> config_;
    std::map<int, Client> clients_;
    std::uint64_t resets_ = 0;
};

}  // namespace tolmo
