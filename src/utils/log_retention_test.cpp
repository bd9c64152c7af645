#include "utils/log_retention.h"

#include <ctime>

#include <fmt/chrono.h>
#include <gmock/gmock.h>

#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

std::string dated(int days_ago) {
    auto now = std::time(nullptr);
    auto date = *std::localtime(&now);
    date.tm_mday -= days_ago;
    date.tm_hour = 12;
    date.tm_isdst = -1;
    std::mktime(&date);
    return fmt::format("logs/{:%Y-%m-%d}-core.log", date);
}

TEST(LogRetention, DeletesWhatIsOlderThanAllowed) {
    TemporaryHome home;
    auto logs = app_logs_dir().take();
    create_directories(logs / "temp");
    create_directories(logs / "service");
    create_directories(logs / "sidecar");
    std::vector<std::string> const stay{dated(1), dated(-300), "logs/latest.log", "logs/2020-13-01-core.log",
                                        "logs/temp/b.txt"};
    std::vector<std::string> const go{dated(2),
                                      dated(9),
                                      "logs/2020-01-01-x.log",
                                      "logs/service/2020-01-01-x.log",
                                      "logs/temp/a.log",
                                      "logs/2020-01-01_08-05-09.log",
                                      "logs/sidecar/sidecar_2020-01-01_08-05-09.log"};
    for (auto const& names : {stay, go})
        for (auto const& name : names) home.write(name, "");

    clean_old_logs(0);
    EXPECT_FALSE(exists(home / "logs/temp/a.log"));
    EXPECT_TRUE(exists(home / go[2]));
    clean_old_logs(2);
    EXPECT_TRUE(exists(home / go[0]));
    EXPECT_FALSE(exists(home / go[1]));
    clean_old_logs(1);
    for (auto const& name : go) EXPECT_FALSE(exists(home / name)) << name;
    for (auto const& name : stay) EXPECT_TRUE(exists(home / name)) << name;
}

}  // namespace
}  // namespace tolmo
