#include "core/backup/webdav_client_cache.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(WebDavClientCache, BuildsClientsAnewAfterAReset) {
    WebDavClientCache<std::string> cache;
    std::string password = "old";
    int reads = 0;
    auto read_settings = [&]() -> Result<WebDavConfig> {
        ++reads;
        return WebDavConfig{.password = password};
    };
    auto connect = [](WebDavConfig const& config) -> Result<std::string> { return config.password; };

    EXPECT_EQ(cache.get(0, read_settings, connect).take(), "old");
    EXPECT_EQ(cache.get(1, read_settings, connect).take(), "old");
    EXPECT_EQ(reads, 1);

    reset_webdav_client(cache);
    // The user saves a new password while a client with the old one is being built.
    auto late = cache.get(0, read_settings, [&](WebDavConfig const& config) {
        password = "new";
        reset_webdav_client(cache);
        return connect(config);
    });
    EXPECT_EQ(late.take(), "old");
    EXPECT_EQ(cache.get(0, read_settings, connect).take(), "new");
}

}  // namespace
}  // namespace tolmo
