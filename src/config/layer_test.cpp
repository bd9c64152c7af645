/*
 * Exercises Layer through a one-field struct: readers of data() see a draft only after apply(),
 * edits of the committed value run one after another, and a failed edit leaves neither its change
 * nor its lock behind.
 */
#include "config/layer.h"

#include <gtest/gtest.h>

#include "base/threads.h"

namespace tolmo {
namespace {

struct Colours {
    std::string sky;
};

auto paint(std::string colour) {
    return [colour](Colours& colours) { colours.sky = colour; };
}

TEST(LayerTest, ShowsAChangeToReadersOnlyOnceItIsApplied) {
    Layer<Colours> layer({"blue"});
    auto before = layer.data();
    layer.apply();
    EXPECT_EQ(layer.data(), before);

    layer.draft_mut(paint("grey"));
    auto draft = layer.latest();
    // Edits a draft that `draft` above already refers to. That holder must go on reading "grey",
    // so the change has to go into another object.
    layer.draft_mut(paint("red"));
    EXPECT_EQ(draft->sky, "grey");
    EXPECT_EQ(layer.latest()->sky, "red");
    EXPECT_EQ(layer.data()->sky, "blue");
    layer.apply();
    EXPECT_EQ(layer.data()->sky, "red");
    EXPECT_EQ(before->sky, "blue");

    layer.draft_mut(paint("black"));
    layer.discard();
    EXPECT_EQ(layer.latest()->sky, "red");
}

TEST(LayerTest, EditsOfTheCommittedValueFollowOneAnother) {
    Layer<Colours> layer({""});
    ThreadPool pool("edit");
    Wait wait;
    {
        Tasks tasks(pool);
        // Declared after `tasks`, so destroyed before it, while the tasks hold references to it.
        // The loop below therefore waits for all 20 increments before the scope ends.
        std::atomic<int> done = 0;
        for (int i = 0; i < 20; ++i)
            tasks.run([&](Wait const&) {
                auto result = layer.edit_committed(wait, [](Colours& colours) -> Result<> {
                    auto sky = colours.sky;
                    // Invites another thread in between the read and the write. If two edits
                    // overlapped, one "x" would be lost and the final string would be shorter than
                    // 20.
                    std::this_thread::yield();
                    colours.sky = sky + "x";
                    return {};
                });
                EXPECT_TRUE(result);
                ++done;
            });
        while (done < 20) std::this_thread::yield();
    }
    EXPECT_EQ(layer.data()->sky, std::string(20, 'x'));
}

TEST(LayerTest, AFailedEditChangesNothing) {
    Layer<Colours> layer({"blue"});
    auto failure = layer.edit_committed(Wait(), [](Colours& colours) -> Result<> {
        colours.sky = "green";
        return fail("disk full");
    });
    EXPECT_EQ(failure.failure().message(), "disk full");
    EXPECT_EQ(layer.data()->sky, "blue");
    EXPECT_TRUE(layer.lock_edits(Wait(std::chrono::seconds(1))));
}

}  // namespace
}  // namespace tolmo
