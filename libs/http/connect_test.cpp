#include "http/connect.h"

#include <gtest/gtest.h>

#include "http/client.h"
#include "http/roots.h"
#include "tests/support/web_servers.h"

namespace tolmo::http {
namespace {

TEST(ConnectTls, NeedsATrustedServerAndATunnel) {
    Wait const wait(std::chrono::minutes(10));
    TlsServer const server(4435);
    Tls const trusting{.roots = builtin_roots() + server.certificate()};
    EXPECT_TRUE(connect_tls("localhost:4435", "", trusting, wait));
    EXPECT_FALSE(connect_tls("localhost:4435", "", {.roots = builtin_roots()}, wait));

    WebServer refusing({.status = 403});
    RawServer const hanging_up("");
    for (auto const& proxy : {refusing.url(), hanging_up.url()})
        EXPECT_EQ(connect_tls("localhost:4435", proxy, trusting, wait).failure().message(),
                  "Proxy CONNECT failed");
    auto const request = refusing.requests()[0];
    EXPECT_EQ(request.method + " " + request.target, "CONNECT localhost:4435");
}

}  // namespace
}  // namespace tolmo::http
