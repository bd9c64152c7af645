#include "tracing-marlow/console.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/descriptor.h"

namespace tolmo {
namespace {

TEST(Console, NeverWaitsForItsReader) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    Descriptor const read_end(ends[0]), console(ends[1]);
    auto write_line = [&](std::string text) {
        write_console_line(console.get(), {LogLevel::Info, "app", std::move(text), {}});
    };
    write_line("short");
    write_line(std::string(1 << 20, 'x'));  // hangs if it waits: a pipe holds 64 KiB
    write_line("lost");

    std::string text(1 << 20, '\0');
    text.resize(::read(read_end.get(), text.data(), text.size()));
    EXPECT_NE(text.find(" short\n"), text.npos);
    EXPECT_TRUE(text.ends_with("xxx"));
}

}  // namespace
}  // namespace tolmo
