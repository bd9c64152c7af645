#include "tracing-marlow/filter.h"

#include <thread>

#include <gtest/gtest.h>

#include "tracing-marlow/span.h"

namespace tolmo {
namespace {

TEST(LogFilter, TheClosestDirectiveCounts) {
    struct {
        std::string_view directives, target;
        LogLevel most_verbose;
    } const cases[] = {
        {"", "app", LogLevel::Info},
        {"debug", "app", LogLevel::Info},  // a level alone counts at start, see below
        {"warn, app=DEBUG ,other=off", "app", LogLevel::Debug},
        {"app=debug,app::part=error", "app::part::inner", LogLevel::Error},
        {"app=", "app", LogLevel::Trace},
        {"app=+02", "app", LogLevel::Warn},
        {"other=trace", "app", LogLevel::Info},
        {"corelink=trace,corelink::core=trace,c=off", "corelink::core", LogLevel::Info},
        {"corelinked=debug", "corelinked", LogLevel::Debug},  // another part with a similar name
        {"app=debug,other=verbose", "app", LogLevel::Info},   // one fault, and none counts
        {"app=6", "app", LogLevel::Info},
    };
    for (auto const& [directives, target, most_verbose] : cases) {
        LogFilter filter(LogLevel::Info, directives);
        auto next = static_cast<LogLevel>(static_cast<int>(most_verbose) + 1);
        EXPECT_TRUE(filter.passes(most_verbose, target)) << directives;
        EXPECT_FALSE(filter.passes(next, target)) << directives;
    }
    EXPECT_EQ(LogFilter(LogLevel::Warn, "app=info").most_verbose(), LogLevel::Info);
    EXPECT_EQ(level_override(" DeBug\n"), LogLevel::Debug);
    EXPECT_EQ(level_override("3"), std::nullopt);
    EXPECT_EQ(level_override("app=debug"), std::nullopt);
}

TEST(LogFilter, ASpanOpensTheLogWhileItIsEntered) {
    struct {
        std::string_view directives;
        bool passes;
    } const cases[] = {
        {"[update]=debug", true},
        {"[update]=info", false},
        {"[updat]=debug", false},
        {"other=off,app[update{uid=R1,manual}]=debug", true},
        {"other[update]=debug", false},
        {"[{uid=\"R1\"}]=debug", true},
        {"[update{uid=R2}]=debug", false},
        {"[download{uid=R1}]=debug", false},  // the field is the outer span's
        {"[download{route=2}]=debug", true},
        {"[update]x=debug", false},
    };
    for (auto const& [directives, passes] : cases) {
        LogFilter filter(LogLevel::Info, directives);
        {
            Span outer("update");
            outer.record("uid", "R1");
            outer.record("manual", [] { return true; });
            Span inner("download");
            record_in_span("route", 2);
            EXPECT_EQ(filter.passes(LogLevel::Debug, "app"), passes) << directives;
            std::jthread([&] { EXPECT_FALSE(filter.passes(LogLevel::Debug, "app")) << directives; });
        }
        EXPECT_FALSE(filter.passes(LogLevel::Debug, "app")) << directives;
    }
}

}  // namespace
}  // namespace tolmo
