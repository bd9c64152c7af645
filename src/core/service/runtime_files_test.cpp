/*
 * Runs RuntimeFiles against a scripted service that answers from a list, then checks the result,
 * the number of requests and that no staging file stays behind. A second test covers the removal
 * of old staging files.
 */
#include "core/service/runtime_files.h"

#include <gmock/gmock.h>

#include "base/files.h"
#include "tests/support/own_machine.h"
#include "tests/support/scripted_service.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

// A reply is an array of code, message and data. The time is passed as text so that it can also be
// null; the default of 1 is a nanosecond after 1970 and so long settled.
std::string chunk(char const* hex, int len, char const* time = "1") {
    return fmt::format(R"([0,"",{{"outcome":"chunk","hex":"{}","len":{},"mtime_ns":{}}}])", hex, len, time);
}

TEST(RuntimeFiles, CopiesOnlyAFileThatStaysTheSame) {
    NEEDS_OWN_MACHINE;
    auto const absent = R"([0,"",{"outcome":"absent"}])";
    // "4869" and "21" are the three bytes of "Hi!", and the empty chunk after them confirms the
    // end. "4869" with a length of 1 overshoots the end, and 18000000000000000000 lies in the
    // future.
    struct Case {
        std::vector<std::string> replies;
        char const* expected;
    } const cases[] = {
        {{chunk("4869", 3), chunk("21", 3), chunk("", 3)}, "Hi!"},
        {{chunk("48", 1, "null"), chunk("", 1, "null")}, "H"},
        {{absent}, "not ready"},
        {{chunk("", 0)}, "not ready"},
        {{chunk("48", 1, "18000000000000000000")}, "not ready"},
        {{chunk("48", 1), absent}, "not ready"},
        {{chunk("48", 1), chunk("", 1, "2")}, "not ready"},
        {{chunk("48", 2), chunk("69", 3)}, "not ready"},
        {{chunk("4869", 1)}, "not ready"},
        {{chunk("48", 2), R"([1008,"",null])"}, "session ended"},
        {{R"([7,"no",null])"}, "no"},
        {{R"([0,"",null])"}, "服务未返回运行时文件"},
        {{chunk("486", 2)}, "服务返回了无效的运行时文件: hex payload has an odd length"},
        {{chunk("", 2)}, "the service returned an empty chunk before the end of the file"},
        {{"?"}, "无法连接到Nimbro Service: expected value at line 1 column 1"},
    };
    ScriptedService service;
    ServiceClient client({.default_timeout = 20s});
    RuntimeFiles const files{client, {}, {}};
    for (auto const& [replies, expected] : cases) {
        std::atomic<std::size_t> asked = 0;
        // Going round the list keeps a surplus request within its bounds, and the count below then
        // gives it away.
        service.script("/brask/runtime-file",
                       [&](auto&, auto&) { return replies[asked++ % replies.size()]; });
        TemporaryFolder const folder;
        auto const found = [&] -> std::string {
            auto staging = StagingFile::create(folder.path() / "file").take();
            auto const copy = files.decode_runtime_file_chunk("file", staging, Wait());
            if (!copy) return copy.failure().full();
            if (copy->outcome == RuntimeFileCopy::Outcome::Copied) return *read_bytes(staging.path());
            return copy->outcome == RuntimeFileCopy::Outcome::NotReady ? "not ready" : "session ended";
        }();
        EXPECT_EQ(found, expected) << replies.back();
        EXPECT_EQ(asked, replies.size()) << replies.back();
        // The staging file ended with the lambda and was never moved to its destination, so even a
        // complete copy leaves nothing here.
        EXPECT_TRUE(is_empty(folder.path()));
    }
}

TEST(StagingFile, RemovesWhatAKilledRunHasLeftOfTheSameFile) {
    TemporaryFolder const folder;
    auto const left = folder.path() / ".ads.yaml.sync-0-3.tmp",
               other = folder.path() / ".b.yaml.sync-0-3.tmp";
    for (auto const& file : {left, other}) ASSERT_TRUE(save_file_atomically(file, "old"));
    auto const first = StagingFile::create(folder.path() / "ads.yaml").take();
    auto const second = StagingFile::create(folder.path() / "ads.yaml").take();
    EXPECT_TRUE(is_missing(left));
    // The first staging file still exists when the second is made for the same destination, so the
    // removal must spare it as well as the leftover of another file.
    for (auto const& file : {other, first.path(), second.path()}) EXPECT_FALSE(is_missing(file));
}

}  // namespace
}  // namespace tolmo
