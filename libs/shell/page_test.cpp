/*
 * Checks which addresses and channel names are accepted, when a blocked send returns, and that an
 * abandoned call is rejected once. SlowPage collects the callbacks without calling them, so a send
 * to it can only end through its wait or the end of the page.
 */
#include "shell/page.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

using namespace std::chrono_literals;

// Takes a message only when told to.
struct SlowPage : Page {
    std::vector<std::move_only_function<void(bool)>> waiting;
    void deliver(std::uint64_t, std::string, std::move_only_function<void(bool)> taken) override {
        waiting.push_back(std::move(taken));
    }
};

TEST(Page, KnowsItsOwnAddress) {
    EXPECT_TRUE(is_own_page("tolmo://localhost"));
    EXPECT_TRUE(is_own_page("tolmo://localhost/profiles?a=b"));
    for (auto foreign : {"", "https://example.com/", "tolmo://localhost.example.com/",
                         "tolmo://localhost:80/", "https://example.com/tolmo://localhost/"})
        EXPECT_FALSE(is_own_page(foreign)) << foreign;
}

TEST(Channel, IsNamedByAText) {
    auto page = std::make_shared<SlowPage>();
    for (auto text : {"__CHANNEL__:7", "__CHANNEL__:+4294967295"}) EXPECT_TRUE(Channel::from(page, text));
    // An id has to fit 32 bits: 4294967295 is the last one, 4294967296 is one too many.
    for (auto other :
         {"7", "__CHANNEL__:", "__CHANNEL__:7x", "__CHANNEL__:-1", "__CHANNEL__:4294967296", "__channel__:7"})
        EXPECT_FALSE(Channel::from(page, other)) << other;
}

TEST(Channel, SendingEndsWhenThePageTookItOrIsGone) {
    auto page = std::make_shared<SlowPage>();
    Channel channel(page, 1);
    EXPECT_FALSE(channel.send("1", Wait(5ms)));
    // The first message was handed over although its wait ran out; clearing it leaves only the
    // second to be counted below.
    page->waiting.clear();

    std::jthread taker([&] {
        std::this_thread::sleep_for(20ms);
        page->end();
    });
    // Nobody takes this message, so it is the page's end, about 20 ms later, that releases the
    // send.
    EXPECT_FALSE(channel.send("2", Wait()));
    EXPECT_FALSE(channel.send("3", Wait()));
    EXPECT_EQ(page->waiting.size(), 1u);  // a page that has gone gets nothing more
}

TEST(Answer, RejectsACallThatIsGivenUp) {
    std::vector<std::pair<bool, std::string>> given;
    auto keep = [&](bool ok, Payload payload) { given.emplace_back(ok, payload.data); };
    {
        Answer answered(keep);
        answered.resolve({"1"});
        Answer moved(keep);
        // The move empties `moved`, so only `forgotten` rejects on destruction: two answers in
        // all, not three.
        Answer forgotten = std::move(moved);
    }
    ASSERT_EQ(given.size(), 2u);
    EXPECT_EQ(given[0], std::pair(true, std::string("1")));
    EXPECT_FALSE(given[1].first);
}

}  // namespace
}  // namespace tolmo
