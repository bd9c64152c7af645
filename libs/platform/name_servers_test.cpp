#include "platform/name_servers.h"

#include <atomic>
#include <fstream>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(HasLocalResolver, CountsEveryAddressOfThisMachine) {
    NEEDS_OWN_MACHINE;
    sh("/", "ip addr add 10.9.0.1/24 dev lo");
    TemporaryFolder const folder;
    auto const file = folder.path() / "resolv.conf";
    for (auto const& [server, is_local] :
         {std::pair("127.0.0.53", true), {"10.9.0.1", true}, {"10.9.0.2", false}}) {
        std::ofstream(file) << "nameserver " << server << "\n";
        EXPECT_EQ(has_local_resolver(file), is_local) << server;
    }
    sh("/", "ip addr delete 10.9.0.1/24 dev lo");
}

TEST(NameServerWatchTest, TellsOnlyOfAMoveToOtherServers) {
    TemporaryFolder const folder;
    auto const write = [&](std::string const& text) {
        std::ofstream(folder.path() / "resolv.conf") << text;
        std::this_thread::sleep_for(1s);
    };
    write("nameserver 10.0.0.1\n");
    std::atomic<int> moves = 0;
    NameServerWatch const watch([&](Wait const&) { ++moves; }, folder.path() / "resolv.conf");
    int last = 1;  // the watch may begin only after the first change
    ASSERT_TRUE(eventually([&] {
        write(fmt::format("nameserver 10.0.0.{}\n", ++last));
        return moves > 0;
    }));
    int const before = moves;
    write(fmt::format("search home\nnameserver 10.0.0.{}\nnameserver 10.0.1.1\n", last));
    write("");
    write("nameserver 10.0.1.1\n");
    EXPECT_EQ(moves, before);
    write("nameserver 10.0.2.1\n");
    EXPECT_EQ(moves, before + 1);
}

}  // namespace
}  // namespace tolmo
