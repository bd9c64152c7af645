#include "ipc/rollback_failure.h"

#include <gtest/gtest.h>

#include "ipc/system_proxy_error.h"

namespace tolmo {
namespace {

TEST(RollbackFailure, TellsBothStoriesAndKeepsWhatIsAboutTheSystemProxy) {
    auto const plain = fail("core start failed");
    auto const restore = fail("file locked").context("restore failed");
    auto const proxy = fail("refused").context(SystemProxyError{SystemProxyErrorKind::CoreNotReady});
    auto const marked = fail("half").context(SystemProxyPartlyApplied{});
    struct {
        Failure earlier, rollback;
        std::string text;
    } const cases[] = {
        {plain, restore,
         "the rollback that followed also failed: restore failed: file locked: core start failed"},
        {restore, proxy,
         "this rollback followed an earlier failure: restore failed: file locked: " + proxy.full()},
        {proxy, proxy, "the rollback that followed also failed: " + proxy.full() + ": " + proxy.full()},
        {plain, marked,
         "the system proxy was left partly applied; turning it off was attempted: "
         "the rollback that followed also failed: " +
             marked.full() + ": core start failed"},
        {marked, plain, "the rollback that followed also failed: core start failed: " + marked.full()},
    };
    for (auto const& [earlier, rollback, text] : cases) {
        auto joined = attach_rollback_failure(earlier, rollback);
        EXPECT_EQ(joined.full(), text);
        EXPECT_EQ(!!joined.find<SystemProxyError>(),
                  earlier.find<SystemProxyError>() || rollback.find<SystemProxyError>());
        EXPECT_EQ(!!joined.find<SystemProxyPartlyApplied>(),
                  earlier.find<SystemProxyPartlyApplied>() || rollback.find<SystemProxyPartlyApplied>());
    }
}

TEST(SystemProxyError, ShowsItsDetailOnlyIfTheKindHasOne) {
    using enum SystemProxyErrorKind;
    EXPECT_EQ(debug_text(SystemProxyError{CoreNotReady}), "CoreNotReady");
    EXPECT_EQ(debug_text(SystemProxyError{GuardStopped, "a\nb"}), R"(GuardStopped { detail: "a\nb" })");
}

}  // namespace
}  // namespace tolmo
