/*
 * Makes real handshakes with local servers, with and without the right roots and through proxies
 * that open no tunnel. The same test then runs in a second process where libcurl reports another
 * OpenSSL, as this program puts its own curl_version_info before the library's.
 */
#include "http/connect.h"

#include <cstdlib>

#include <curl/curl.h>
#include <dlfcn.h>
#include <gtest/gtest.h>

#include "http/client.h"
#include "http/roots.h"
#include "tests/support/web_servers.h"

// With LATER_OPENSSL, libcurl seems to have been built with another OpenSSL than the program.
extern "C" curl_version_info_data* curl_version_info(CURLversion version) {
    // RTLD_NEXT skips this definition and finds the library's.
    static auto const real =
        reinterpret_cast<decltype(&curl_version_info)>(dlsym(RTLD_NEXT, "curl_version_info"));
    // A copy, as the structure behind the pointer belongs to libcurl.
    static auto info = *real(version);
    if (std::getenv("LATER_OPENSSL")) info.ssl_version = "OpenSSL/99.0.0";
    return &info;
}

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
    // One proxy answers 403, the other hangs up without a word; both must give the same message.
    for (auto const& proxy : {refusing.url(), hanging_up.url()})
        EXPECT_EQ(connect_tls("localhost:4435", proxy, trusting, wait).failure().message(),
                  "Proxy CONNECT failed");
    auto const request = refusing.requests()[0];
    EXPECT_EQ(request.method + " " + request.target, "CONNECT localhost:4435");
}

TEST(ConnectTls, TrustsTheSameServersIfLibcurlHasAnotherOpenssl) {
    // The filter matches only the test above, so the child process doesn't start itself again.
    auto const run = run_program({.path = "/proc/self/exe",
                                  .arguments = {"--gtest_filter=ConnectTls.Needs*"},
                                  .environment = {{"LATER_OPENSSL", "1"}}},
                                 Wait(std::chrono::minutes(10)));
    EXPECT_EQ(run->code, 0) << run->out;
}

}  // namespace
}  // namespace tolmo::http
