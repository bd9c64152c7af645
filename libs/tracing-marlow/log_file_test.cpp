/*
 * These tests drive the real thread against real files in a temporary folder and then read back
 * what lies there. Destroying the log or calling flush() is what makes the lines visible, so one
 * of them comes before each look at the contents. Pipes, a deleted folder and a full device stand
 * in for slow or failing disks.
 */
#include "tracing-marlow/log_file.h"

#include <fstream>
#include <map>
#include <regex>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using std::filesystem::path;
using testing::MatchesRegex;

std::string read(path const& file) {
    std::ifstream stream(file);
    return {std::istreambuf_iterator(stream), {}};
}

std::map<std::string, std::string> files_in(path const& folder) {
    std::map<std::string, std::string> files;
    for (auto const& entry : std::filesystem::directory_iterator(folder))
        files[entry.path().filename()] = read(entry.path());
    return files;
}

std::unique_ptr<LogFile> open(path const& folder, std::string name, LogRotation rotation = {}) {
    return LogFile::open(folder, std::move(name), rotation, "test-log").take();
}

TEST(LogFile, TakesAnyNumberOfFilesToKeep) {
    TemporaryFolder folder;
    // Each log is destroyed at the end of its statement, which writes its line. The second run
    // sets the first one's file aside, which makes two files. A limit of 2^63 doesn't fit the
    // signed count that views::drop takes, so it has to be cut to the number of files first.
    for (int run = 0; run < 2; ++run)
        open(folder.path(), "", {.max_files = std::size_t(1) << 63})->add("a line");
    EXPECT_EQ(files_in(folder.path()).size(), 2);
}

TEST(LogFile, KeepsTheNewestFilesWithoutLosingALine) {
    TemporaryFolder folder;
    std::ofstream(folder.path() / "notes.log") << "not ours";
    auto const from_a_wrong_clock = folder.path() / "2199-01-01_00-00-00.log";
    std::ofstream(from_a_wrong_clock) << "x";
    // By its time this file would count as the newest and stay for good. It has to rank as the
    // oldest instead and go once two others are set aside.
    last_write_time(from_a_wrong_clock,
                    std::filesystem::file_time_type::clock::now() + std::chrono::years(50));
    {
        auto log = open(folder.path(), "", {.max_size_kib = 1, .max_files = 2});
        // A line takes 101 bytes: 26 for the time, 14 for the words and number, 60 zeros and the
        // line break. The eleventh brings a file to 1111 bytes, past the limit of 1024.
        for (int i = 0; i < 200; ++i) log->add(fmt::format("INFO line {:03} {:060}", i, 0));
    }
    auto files = files_in(folder.path());
    EXPECT_EQ(files.extract("notes.log").mapped(), "not ours");
    ASSERT_EQ(files.size(), 3);
    std::string all;
    for (auto const& [name, text] : files) {
        EXPECT_THAT(name, MatchesRegex("([0-9]{4}(-[0-9]{2}){2}_[0-9]{2}(-[0-9]{2}){2}|latest)\\.log"));
        EXPECT_GE(text.size(), name == "latest.log" ? 0 : 1024);
        EXPECT_LT(text.size(), 1024 + 110);
        all += text;
    }
    // Without a gap up to the last line.
    std::regex line(R"(\[\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3}\] INFO line (\d+) 0{60}\n)");
    // The number of lines left gives the first number to expect. With eleven in each of the two
    // full files and two in the current one, 24 are left and the count begins at 176.
    auto last = 200 - std::count(all.begin(), all.end(), '\n');
    for (std::sregex_iterator match(all.begin(), all.end(), line); match != std::sregex_iterator(); ++match)
        EXPECT_EQ(std::stoi((*match)[1]), last++);
    EXPECT_EQ(last, 200);
}

TEST(LogFile, SetsAsideWhatAnEarlierRunLeft) {
    TemporaryFolder folder;
    auto log = open(folder.path() / "sidecar", "sidecar");
    log->add("before the crash");
    EXPECT_TRUE(log->flush());
    struct stat status{};
    stat((folder.path() / "sidecar/sidecar_latest.log").c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0600);
    // The assignment below would open the new log before it destroyed the old one, so the old one
    // has to go first.
    log.reset();

    log = open(folder.path() / "sidecar", "sidecar");
    auto files = files_in(folder.path() / "sidecar");
    ASSERT_EQ(files.size(), 2);
    // Digits sort before letters, so the file with the time in its name is first in the map.
    EXPECT_THAT(files.begin()->first, MatchesRegex("sidecar_[0-9_-]{19}\\.log"));
    EXPECT_THAT(files.begin()->second, MatchesRegex("\\[.{23}\\] before the crash\n"));
    EXPECT_EQ(files["sidecar_latest.log"], "");
}

TEST(LogFile, BeginsAnewWhenItsFileIsDeleted) {
    TemporaryFolder folder;
    auto const logs = folder.path() / "logs";
    auto log = open(logs, "");
    log->add("deleted");
    EXPECT_TRUE(log->flush());
    // The thread still holds the deleted file open, so writing to it would succeed unseen. The
    // next write has to notice that the file has no name left, and create the folder again as
    // well.
    remove_all(logs);
    log->add("kept");
    EXPECT_TRUE(log->flush());
    EXPECT_THAT(read(logs / "latest.log"), MatchesRegex("\\[.{23}\\] kept\n"));
}

TEST(LogFile, LosesLinesRatherThanWaitForTheDisk) {
    TemporaryFolder folder;
    auto file = folder.path() / "latest.log";
    ASSERT_EQ(mkfifo(file.c_str(), 0600), 0);  // a pipe takes 64 KiB until it is read
    // Opened for reading and writing, the pipe has a reader from the start. Without one, the log's
    // own non-blocking open for writing would fail.
    Descriptor disk(::open(file.c_str(), O_RDWR));
    auto log = open(folder.path(), "", {.max_size_kib = 1 << 20});
    std::string const line(1000, 'x');
    // This offers about 5.1 MB while nobody reads. The log can hold about 1 MiB waiting, up to as
    // much again in the batch being written, and 64 KiB in the pipe, hence the bounds that the
    // reader checks.
    for (int i = 0; i < 5000; ++i) log->add(line);
    std::jthread reader([&](std::stop_token const& stop) {
        std::array<char, 1 << 16> part{};
        std::size_t total = 0;
        while (!stop.stop_requested()) {
            auto size = ::read(disk.get(), part.data(), part.size());
            if (size > 0) total += size;
            if (std::string_view(part.data(), size).find("end") != std::string_view::npos) break;
        }
        EXPECT_GT(total, 1'000'000);
        EXPECT_LT(total, 2'500'000);
    });
    EXPECT_TRUE(log->flush());
    // The flush has emptied the buffer, so this line finds room. Had it been dropped like the
    // others, the reader would wait for it in vain.
    log->add("end");
    log.reset();
}

TEST(LogFile, SurvivesAFullDiskEvenIfStandardErrorLiesOnItToo) {
    TemporaryFolder folder;
    auto const logs = folder.path() / "logs";
    auto log = open(logs, "", {.max_size_kib = 1});
    // With a plain file in the folder's place, each write fails when it tries to open the log
    // again.
    remove_all(logs);
    std::ofstream(logs) << "no folder any more";
    Descriptor const full(::open("/dev/full", O_WRONLY)), before(dup(STDERR_FILENO));
    dup2(full.get(), STDERR_FILENO);
    for (int i = 0; i < 3; ++i) {
        log->add(std::string(2000, 'x'));
        // True although nothing was written: flush() tells whether the thread has dealt with the
        // lines, not whether the disk took them.
        EXPECT_TRUE(log->flush());
    }
    dup2(before.get(), STDERR_FILENO);
}

TEST(LogFile, FailsWithoutItsFolderOrFile) {
    TemporaryFolder folder;
    std::ofstream(folder.path() / "file") << "";
    auto log = LogFile::open(folder.path() / "file", "", {}, "test-log");
    ASSERT_FALSE(log);
    EXPECT_THAT(log.failure().full(), MatchesRegex("failed to open the log file \".*/file/latest.log\": .+"));
    // A pipe that nobody reads must make open() fail at once rather than hang.
    mkfifo((folder.path() / "latest.log").c_str(), 0600);
    EXPECT_FALSE(LogFile::open(folder.path(), "", {}, "test-log"));
}

}  // namespace
}  // namespace tolmo
