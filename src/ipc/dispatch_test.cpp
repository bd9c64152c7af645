#include "ipc/dispatch.h"

#include <future>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ipc/system_proxy_error.h"

namespace tolmo {
namespace {

struct Profile {
    std::string name;
    std::optional<std::uint16_t> port;
    static constexpr auto fields = std::array{field<&Profile::name>("name"), field<&Profile::port>("port")};
};

class Store {
public:
    std::vector<std::string> names() const { return {"a", "b"}; }
    std::string prefix = "stored ";
};

std::string add_profile(Store& store, std::string profile_uid, Wait const& wait, Profile const& profile,
                        std::optional<bool> force) {
    return fmt::format("{}{} {} {} {} {}", store.prefix, profile_uid, profile.name, profile.port.value_or(0),
                       force ? (*force ? "forced" : "not forced") : "-", wait.ended());
}
Result<std::optional<Profile>> find_profile() { return std::optional(Profile{"x", {}}); }
void do_nothing() {}
Payload raw() { return {"\x01\x02", true}; }
Result<> fail_deep() { return Failure(fail("cause")).context("outer \"text\""); }
Result<> fail_of_proxy() {
    return Failure(fail("cause"))
        .context(Failure(SystemProxyError{SystemProxyErrorKind::CoreNotReady}))
        .context("outer");
}
Result<> fail_as_said() { return CommandFailure{"MINE", "said", FailedOperation::SystemProxyGuard}; }
int id_of_call(Wait const&) { return CallInProgress::origin().id; }
void count(ChannelOf<int> channel, Wait const& wait) { channel.send(1, wait); }

constexpr Command rows[] = {
    command<add_profile>("add_profile", {"profile_uid", "profile", "force"}),
    command<&Store::names>("names"),
    command<find_profile>("find_profile"),
    command<do_nothing>("do_nothing"),
    command<raw>("raw"),
    command<count>("count", {"on_event"}),
    command<id_of_call>("id_of_call"),
    command<fail_deep>("fail"),
    command<fail_deep>("fail_with_code").fails("CODE"),
    command<fail_deep>("fail_briefly").fails_briefly("CODE"),
    command<fail_deep>("fail_as_text").fails_as_text(),
    command<fail_of_proxy>("proxy_without").fails("CODE"),
    command<fail_of_proxy>("proxy_with_code").fails("CODE").or_proxy_code(),
    command<fail_deep>("proxy_or_none").or_proxy_code(),
    command<fail_as_said>("fail_as_said").fails("CODE"),
    command<do_nothing>("plugin:mihomo|get_version"),
};

struct TestPage : Page {
    std::vector<std::string> messages;
    void deliver(std::uint64_t id, std::string json, std::move_only_function<void(bool)> taken) override {
        messages.push_back(fmt::format("{}: {}", id, json));
        taken(true);
    }
};

class Dispatch : public ::testing::Test {
protected:
    // "ok …" or "err …"
    std::string call(std::string command, Payload arguments = {"{}"},
                     std::string url = "tolmo://localhost/") {
        std::promise<std::string> answer;
        dispatch.handle({std::move(command), std::move(arguments), "main", std::move(url), page,
                         Answer([&](bool ok, Payload payload) {
                             answer.set_value((ok ? "ok " : "err ") + payload.data);
                         }),
                         5});
        return answer.get_future().get();
    }

    CommandGrantTable grants = command_grants(core_api_permissions());
    Store store;
    ThreadPool pool{"test"};
    std::shared_ptr<TestPage> page = std::make_shared<TestPage>();
    CommandDispatch dispatch{grants,
                             [this] {
                                 Services all;
                                 all.add(store);
                                 return all;
                             }(),
                             {rows},
                             pool};
};

TEST_F(Dispatch, CarriesArgumentsInAndResultsOut) {
    EXPECT_EQ(
        call("add_profile", {R"({"profileUid":"R1","profile":{"name":"n","port":7},"force":true,"more":1})"}),
        R"(ok "stored R1 n 7 forced false")");
    EXPECT_EQ(call("add_profile", {R"({"profileUid":"R1","profile":{"name":"n"},"force":null})"}),
              R"(ok "stored R1 n 0 - false")");
    EXPECT_EQ(call("names"), R"(ok ["a","b"])");
    EXPECT_EQ(call("find_profile"), R"(ok {"name":"x","port":null})");
    EXPECT_EQ(call("do_nothing"), "ok null");
    EXPECT_EQ(call("raw"), "ok \x01\x02");
    EXPECT_EQ(call("count", {R"({"onEvent":"__CHANNEL__:9"})"}), "ok null");
    EXPECT_THAT(page->messages, ::testing::ElementsAre("9: 1"));
    EXPECT_EQ(call("id_of_call"), "ok 5");
}

TEST_F(Dispatch, SaysWhatIsWrongWithACall) {
    struct {
        std::string command;
        Payload arguments;
        std::string answer;
    } const cases[] = {
        {"add_profile",
         {R"({"profile_uid":"R1"})"},
         "invalid args `profileUid` for command `add_profile`: command add_profile missing required key "
         "profileUid"},
        {"add_profile",
         {R"({"profileUid":null})"},
         "invalid args `profileUid` for command `add_profile`: invalid type: unit value, expected a string"},
        {"add_profile",
         {R"({"profileUid":"R1","profile":{"name":"n","port":65536}})"},
         "invalid args `profile` for command `add_profile`: invalid value: integer `65536`, expected u16"},
        {"add_profile",
         {"\x01", true},
         "invalid args `profileUid` for command `add_profile`: command add_profile expected a value for key "
         "profileUid but the IPC call used a bytes payload"},
        {"count",
         {R"({"onEvent":"9"})"},
         "invalid channel value `9`, expected a string in the `__CHANNEL__:ID` format"},
        {"Names", {"{}"}, "Command Names not found"},
        {"plugin:mihomo|get_rules", {"{}"}, "Command plugin:mihomo|get_rules not found"},
        {"plugin:fs|remove", {"{}"}, "Command plugin:fs|remove not allowed by ACL"},
    };
    for (auto const& [command, arguments, answer] : cases)
        EXPECT_EQ(call(command, arguments), "err \"" + answer + "\"");
    EXPECT_EQ(call("names", {"{}"}, "https://example.com/"), R"(err "Command names not allowed by ACL")");
}

TEST_F(Dispatch, TellsFailuresAsTheRowSays) {
    std::pair<std::string, std::string> const cases[] = {
        {"fail", R"({"detail":"outer \"text\""})"},
        {"fail_with_code", R"({"code":"CODE","detail":"outer \"text\": cause"})"},
        {"fail_briefly", R"({"code":"CODE","detail":"outer \"text\""})"},
        {"fail_as_text", R"("outer \"text\"")"},
        {"proxy_without",
         R"({"code":"CODE","detail":"outer: the core is not ready, so the system proxy was not enabled: cause"})"},
        {"proxy_with_code",
         R"({"code":"SYSPROXY_CORE_NOT_READY","detail":"outer: the core is not ready, so the system proxy was not enabled: cause"})"},
        {"proxy_or_none", R"({"detail":"outer \"text\": cause"})"},
        {"fail_as_said", R"({"code":"MINE","detail":"said","operation":"systemProxyGuard"})"},
    };
    for (auto const& [command, rejection] : cases) EXPECT_EQ(call(command), "err " + rejection) << command;
}

TEST_F(Dispatch, RefusesToStartWithoutAServiceOrWithTwoCommandsOfOneName) {
    EXPECT_THROW(CommandDispatch(grants, {}, {rows}, pool), std::logic_error);
    static constexpr Command twice[] = {command<do_nothing>("do_nothing")};
    Services all;
    all.add(store);
    EXPECT_THROW(CommandDispatch(grants, all, {rows, twice}, pool), std::logic_error);
}

}  // namespace
}  // namespace tolmo
