/*
 * Checks how a Draft keeps applied data apart from a pending draft, and how a layer transaction
 * ties several drafts together. Edits go to the draft, apply publishes them and discard drops
 * them, while snapshots that readers hold stay as they were. An optimistic edit skips the draft
 * and either publishes its own copy or fails. The transaction tests then check claiming, rollback
 * and commit over two layers.
 */
#include "brask-tolmo-draft/draft.h"

#include <gtest/gtest.h>

#include "base/threads.h"
#include "brask-tolmo-draft/transaction.h"

namespace tolmo {
namespace {

struct Colours {
    static constexpr std::string_view type_name = "test::Colours";
    std::string sky;
};

// Captures the colour by value, since the edit may run after the argument is gone.
auto paint(std::string colour) {
    return [colour](Colours& colours) { colours.sky = colour; };
}

TEST(Draft, ShowsChangesToReadersOnlyOnceApplied) {
    Draft<Colours> layer({"blue"});
    auto before = layer.data();
    layer.apply();
    // Applying without a draft must keep the very same snapshot, not publish an equal copy.
    EXPECT_EQ(layer.data(), before);

    layer.draft_mut(paint("grey"));
    // Held across the next edit: the snapshot must stay grey, so draft_mut may not write into an
    // object that a reader still has.
    auto draft = layer.latest();
    layer.draft_mut(paint("red"));
    EXPECT_EQ(draft->sky, "grey");
    EXPECT_EQ(layer.latest()->sky, "red");
    EXPECT_EQ(layer.data()->sky, "blue");
    layer.apply();
    EXPECT_EQ(layer.data()->sky, "red");
    // A reader from before the apply keeps the old value for as long as it holds the snapshot.
    EXPECT_EQ(before->sky, "blue");

    layer.draft_mut(paint("black"));
    layer.discard();
    EXPECT_EQ(layer.latest()->sky, "red");
}

TEST(Draft, OptimisticEditsFollowOneAnother) {
    Draft<Colours> layer({""});
    ThreadPool pool("edit");
    Wait wait;
    {
        Tasks tasks(pool);
        // Counts finished edits, so that the block is left only after all 20 have run.
        std::atomic<int> done = 0;
        for (int i = 0; i < 20; ++i)
            tasks.run([&](Wait const&) {
                auto result = layer.optimistic_edit(wait, [](Colours& colours) -> Result<> {
                    auto sky = colours.sky;
                    // Gives other threads a chance between reading and writing. Without serialised
                    // edits, two could read the same text and one x would be lost, leaving fewer
                    // than 20.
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

TEST(Draft, OptimisticEditLosesToAnApply) {
    Draft<Colours> layer({"blue"});
    Wait wait;
    // The edit itself succeeds and returns 1, but the layer is applied while it runs. Its result
    // is then refused with DraftConflict and green never shows.
    auto conflict = layer.optimistic_edit(wait, [&](Colours& colours) -> Result<int> {
        colours.sky = "green";
        layer.draft_mut(paint("blue"));  // the same content still counts as a change
        layer.apply();
        return 1;
    });
    EXPECT_TRUE(conflict.failure().find<DraftConflict>());
    EXPECT_EQ(layer.data()->sky, "blue");

    // A failing edit hands its own failure through and publishes nothing, although it has already
    // changed its copy.
    auto failure = layer.optimistic_edit(wait, [](Colours& colours) -> Result<> {
        colours.sky = "green";
        return fail("disk full");
    });
    EXPECT_EQ(failure.failure().message(), "disk full");
    EXPECT_EQ(layer.data()->sky, "blue");
    // Neither the conflict nor the failure may leave the edit lock held.
    EXPECT_TRUE(layer.acquire_draft_edit_lock(Wait(std::chrono::seconds(1))));
}

TEST(LayerTransaction, ClaimsAllOrNoneAndEndsWhole) {
    Draft<Colours> first({"blue"}), second({"blue"});
    {
        auto other = begin_layer_transaction({&second});
        ASSERT_TRUE(other);
        // The first layer is free and gets claimed before the second is found busy, so this call
        // has something to undo.
        auto refused = begin_layer_transaction({&first, &second});
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.failure().message(),
                  "configuration layer test::Colours is being changed elsewhere");
        // Succeeds only if the refused call has released the first layer. The temporary
        // transaction ends with this statement and frees it again.
        EXPECT_TRUE(begin_layer_transaction({&first}));
    }
    // A layer listed twice is refused, as the second claim meets the first.
    EXPECT_FALSE(begin_layer_transaction({&first, &first}));
    {
        auto dropped = begin_layer_transaction({&first, &second});
        ASSERT_TRUE(dropped);
        // Never committed, so leaving the block must throw this draft away.
        first.draft_mut(paint("red"));
    }
    EXPECT_EQ(first.latest()->sky, "blue");

    auto kept = begin_layer_transaction({&first, &second});
    ASSERT_TRUE(kept);
    first.draft_mut(paint("red"));
    second.draft_mut(paint("red"));
    commit_layer_transaction(std::move(*kept));
    EXPECT_EQ(first.data()->sky + second.data()->sky, "redred");
    // Both layers can be claimed again only if the commit has released them.
    EXPECT_TRUE(begin_layer_transaction({&first, &second}));
}

TEST(DraftBusy, HasADiagnosticForm) {
    EXPECT_EQ(debug_text(DraftBusy{"test::Colours"}), R"(DraftBusy { layer: "test::Colours" })");
}

}  // namespace
}  // namespace tolmo
