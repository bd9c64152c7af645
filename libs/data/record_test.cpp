/*
 * Declares small sample records, enumerations and choices, then reads YAML, JSON and value trees
 * into them and checks the text that is written back. Each sample type carries its own table of
 * fields and, where needed, its rules, and the tests rely on the order in those tables. Three
 * helpers do the round trip and return either the written text or the full text of the failure, so
 * good and bad input are both checked against one string. The later tests cover nesting limits,
 * choices told apart by a tag, merging, debug text and the shape itself.
 */
#include "data/record.h"

#include <gmock/gmock.h>

#include "data/json.h"
#include "data/yaml.h"

namespace tolmo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Part of the program's settings.

struct TestItem {
    std::optional<Text> uid, name, icon, url;

    static constexpr auto fields = std::array{
        field<&TestItem::uid>("uid"),
        field<&TestItem::name>("name"),
        field<&TestItem::icon>("icon"),
        field<&TestItem::url>("url"),
    };
};

struct DnsSettings {
    // Neither optional nor defaulted, so `{a: {}}` fails with a missing field, while a missing
    // `confirmation` is accepted and left out when written.
    bool enabled = false;
    std::optional<Text> confirmation;

    static constexpr auto fields = std::array{
        field<&DnsSettings::enabled>("enabled"),
        field<&DnsSettings::confirmation>("confirmation").omitted(),
    };
};

// Reversing undoes itself, so one function serves both directions: "cba" is read as "abc" and
// written as "cba" again. The one refused text lets the tests provoke a failure in reading as well
// as in writing.
Result<std::string> mirror(std::string_view text) {
    if (text == "unlucky") return fail("Encryption failed");
    return std::string(text.rbegin(), text.rend());
}
// An empty text means that there is no value, which differs from a value that is empty. Other
// texts go through `mirror`, whose failure TRY hands on to the caller.
Result<std::optional<std::string>> unmirror(std::string_view text) {
    if (text.empty()) return std::optional<std::string>();
    return std::optional(TRY(mirror(text)));
}
constexpr Keeping mirrored{mirror, unmirror};

// Separate bits, since `marks_of` joins the marks of several fields into one number: restart and
// tray together give 3.
enum Effect { restart = 1, tray = 2 };

struct Settings {
    std::optional<Text> app_log_level;
    std::optional<std::size_t> app_log_max_count;
    std::optional<bool> enable_tun_mode;
    std::optional<std::vector<Text>> menu_order;
    // Not an optional, so `defaulted` is what lets the key be missing, and an explicit null is
    // still refused. The map sorts its keys: z before a in the input comes out as a before z.
    std::map<Text, DnsSettings> profile_dns_settings;
    std::optional<Value> home_cards;
    std::optional<std::int16_t> default_latency_timeout;
    std::optional<std::vector<TestItem>> test_list;
    std::optional<std::uint16_t> tolmo_mixed_port;
    std::optional<Text> webdav_password;

    // The order here is the order of writing and also the order of the items when a record is
    // given as a list, where the fifth item must be a map. An omitted optional is left out when it
    // has no value, so an empty `menu_order` is still written as `[]`; an omitted map is left out
    // when it is empty. With `machine_word` a problem speaks of usize.
    static constexpr auto fields = std::array{
        field<&Settings::app_log_level>("app_log_level"),
        field<&Settings::app_log_max_count>("app_log_max_count").machine_word(),
        field<&Settings::enable_tun_mode>("enable_tun_mode").marks(tray),
        field<&Settings::menu_order>("menu_order").omitted(),
        field<&Settings::profile_dns_settings>("profile_dns_settings").omitted().defaulted().unpatched(),
        field<&Settings::home_cards>("home_cards"),
        field<&Settings::default_latency_timeout>("default_latency_timeout"),
        field<&Settings::test_list>("test_list"),
        field<&Settings::tolmo_mixed_port>("tolmo_mixed_port").marks(restart),
        field<&Settings::webdav_password>("webdav_password").omitted().kept_as(mirrored),
    };
};

// Part of what the core answers.

enum class ProxyKind { Direct, Selector };
// The type is used through `Open`, so a text that isn't among these words is kept and written back
// unchanged: "selector" stays "selector". Case matters in the comparison.
constexpr auto words(ProxyKind) {
    return std::array{word(ProxyKind::Direct, "Direct"), word(ProxyKind::Selector, "Selector")};
}
enum class Level { debug, info };
// The first word is the one written, and the `or_else` word is accepted in reading too: "debug"
// comes back as "DEBUG". A third spelling such as "Info" is refused, and the problem lists the
// main words before the others.
constexpr auto words(Level) {
    return std::array{word(Level::debug, "DEBUG").or_else("debug"),
                      word(Level::info, "INFO").or_else("info")};
}
enum class Mode { rule, global, direct };
constexpr auto words(Mode) {
    return std::array{word(Mode::rule, "rule"), word(Mode::global, "global"), word(Mode::direct, "direct")};
}

struct Delay {
    Text time;
    std::uint16_t delay = 0;

    // Missing fields keep the values of a default-made record, so `{"delay":1}` is complete and
    // has an empty time.
    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&Delay::time>("time"),
        field<&Delay::delay>("delay"),
    };
};

struct Proxy {
    std::optional<Text> icon;
    std::vector<Delay> history;
    std::map<Text, Delay> extra;
    Text name;
    Open<ProxyKind> type;
    // The initializer counts: reading `{}` gives INFO, although `debug` is the first enumerator.
    Level level = Level::info;
    Mode mode{};
    std::int32_t routing_mark = 0;
    // Takes the keys that no field claims. A repeated one keeps its last value, so x given as 1
    // and then 2 is written as 2, whereas repeating a known field is a failure.
    Mapping extra_keys;

    // Reading and writing spell the keys differently: `routing_mark` is read from "routing-mark"
    // and written as "routingMark". An incoming "routingMark" therefore matches no field and lands
    // in `extra_keys`.
    static constexpr Rules rules{
        .keys_read = Spelling::kebab_case, .keys_written = Spelling::camelCase, .all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&Proxy::icon>("icon").omitted(), field<&Proxy::history>("history"),
        field<&Proxy::extra>("extra"),         field<&Proxy::name>("name"),
        field<&Proxy::type>("type"),           field<&Proxy::level>("level"),
        field<&Proxy::mode>("mode"),           field<&Proxy::routing_mark>("routing_mark"),
        other_keys<&Proxy::extra_keys>(),
    };
};

struct Measured {
    Text name;
    Delay latest;

    static constexpr auto fields = std::array{
        field<&Measured::name>("name"),
        field<&Measured::latest>("latest").flattened(),
    };
};

// A choice.

struct Ready {};
struct DigestMismatch {};
struct Rejected {
    std::string reason;
    std::optional<std::uint64_t> code;

    static constexpr auto fields = std::array{
        field<&Rejected::reason>("reason"),
        field<&Rejected::code>("code"),
    };
};
struct Unavailable {
    std::string reason;

    // Without a name the value stands for the whole case: `Notice` writes the bare text under its
    // content key, and debug text shows it in parentheses.
    static constexpr auto fields = std::array{field<&Unavailable::reason>("reason").unnamed()};
};
// The tag shares a mapping with the fields of the chosen case. Its words are made from the type
// names by `keys_written`, so `DigestMismatch` becomes "digest_mismatch".
struct Availability : std::variant<Ready, DigestMismatch, Rejected> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::snake_case, .tag = "state"};
};
struct Notice : std::variant<Ready, Unavailable> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase, .tag = "kind", .content = "reason"};
};

// Writing YAML yields a Result, because a field with a `Keeping` may refuse its value. It is taken
// unchecked here, so input for this helper must be writable once it has been read.
template <class T>
std::string yaml_again(std::string_view text) {
    auto record = read_yaml<T>(text);
    return record.ok() ? write_yaml(*record).take() : record.failure().full();
}
template <class T>
std::string json_again(std::string_view text) {
    auto record = read_json<T>(text);
    return record.ok() ? write_json(*record) : record.failure().full();
}
// Goes through a tree first, unlike `json_again`. The problems then carry no line and column, and
// null is called a unit value. The JSON itself must be well formed, since its result is taken
// unchecked.
template <class T>
std::string from_argument(std::string_view json) {
    auto record = from_value<T>(read_json(json).take());
    return record.ok() ? write_json(*record) : record.failure().full();
}

// Optional fields without `omitted` are written as null; the other three are missing here. Adding
// a field to `Settings` that isn't omitted changes this text.
constexpr auto nothing_set = R"(app_log_level: null
app_log_max_count: null
enable_tun_mode: null
home_cards: null
default_latency_timeout: null
test_list: null
tolmo_mixed_port: null
)";

TEST(Record, YamlTakesEverySpellingAndWritesOne) {
    // A document without content counts as a record without fields. Unknown keys are skipped
    // whatever they hold, and repeating one is no duplicate.
    for (auto empty :
         {"", "# only a comment", "---", "{}", "app_log_level: ~\nunknown: [{a: 1}]\nunknown: 2"})
        EXPECT_EQ(yaml_again<Settings>(empty), nothing_set);
    // The expected type decides what an unquoted scalar means: 007 stays a text with its zeros for
    // a text field, and 0x1ED9 becomes 4096 + 3584 + 208 + 9 = 7897 for a number. Within
    // `home_cards`, which takes any value, infinity is written as null. The empty list item gives
    // a record with nothing set.
    EXPECT_EQ(yaml_again<Settings>(R"(
webdav_password: cba
test_list:
- {url: 12, name: "~"}
-
tolmo_mixed_port: 0x1ED9
default_latency_timeout: -1
home_cards: {b: .inf, a: [~, "1", 1.0]}
profile_dns_settings: {z: {enabled: True}, a: {enabled: false, confirmation: 0123}}
enable_tun_mode: TRUE
menu_order: []
app_log_level: 007
)"),
              R"(app_log_level: '007'
app_log_max_count: null
enable_tun_mode: true
menu_order: []
profile_dns_settings:
  a:
    enabled: false
    confirmation: '0123'
  z:
    enabled: true
home_cards:
  a:
  - null
  - '1'
  - 1.0
  b: null
default_latency_timeout: -1
test_list:
- uid: null
  name: '~'
  icon: null
  url: '12'
- uid: null
  name: null
  icon: null
  url: null
tolmo_mixed_port: 7897
webdav_password: cba
)");
}

TEST(Record, YamlRefusesWrongValues) {
    // The texts are compared by their beginning, so the position matters just where it is spelled
    // out. Column 18 is where the value starts after the 17 characters of `enable_tun_mode: `, and
    // a duplicate is reported at its second key. A number out of range is an invalid value, as
    // with 70000 against a limit of 65535, but 07897 counts as a string and is an invalid type.
    for (auto [text, problem] : std::initializer_list<std::pair<char const*, char const*>>{
             {"null", "invalid type: null, expected struct Settings at line 1 column 1"},
             {"''", "invalid type: string \"\", expected struct Settings"},
             {"[]", "invalid type: sequence, expected struct Settings"},
             {"a: 1\n---\n", "a second document begins at line 2 column 1"},
             {"enable_tun_mode: 'true'",
              "invalid type: string \"true\", expected a boolean at line 1 column 18"},
             {"enable_tun_mode: yes", "invalid type: string \"yes\", expected a boolean"},
             {"enable_tun_mode: 1", "invalid type: integer `1`, expected a boolean"},
             {"tolmo_mixed_port: '7897'", "invalid type: string \"7897\", expected u16"},
             {"tolmo_mixed_port: 07897", "invalid type: string \"07897\", expected u16"},
             {"tolmo_mixed_port: 7897.0", "invalid type: floating point `7897.0`, expected u16"},
             {"tolmo_mixed_port: 70000", "invalid value: integer `70000`, expected u16"},
             {"app_log_level: [a]", "invalid type: sequence, expected a string"},
             {"profile_dns_settings: ~", "invalid type: null, expected a map"},
             {"profile_dns_settings: {a: {}}", "missing field `enabled`"},
             {"test_list: [~]", "invalid type: null, expected struct TestItem"},
             {"test_list: [[a]]", "invalid type: sequence, expected struct TestItem"},
             {"enable_tun_mode: true\nenable_tun_mode: null",
              "duplicate field `enable_tun_mode` at line 2 column 1"},
             {"profile_dns_settings: {a: {enabled: true, enabled: true}}",
              "duplicate field `enabled` at line 1 column 43"},
             {"[a]: 1", "key must be a string"},
             {"webdav_password: unlucky", "Encryption failed at line 1"},
         })
        EXPECT_THAT(yaml_again<Settings>(text), StartsWith(problem)) << text;
    // Nothing after the colon is taken like a missing key, whereas the `~` in the table above is
    // refused as null.
    EXPECT_EQ(yaml_again<Settings>("profile_dns_settings:"), nothing_set);
    EXPECT_EQ(write_yaml(Settings{.webdav_password = "unlucky"}).failure().message(), "Encryption failed");
}

TEST(Record, YamlFollowsAliases) {
    // Anchors set inside a skipped value must still be remembered: `x` is unknown, yet its `&k`
    // and `&v` later supply a key and two values. The list used as a key passes here because it is
    // being skipped; at the top level it would fail.
    EXPECT_EQ(yaml_again<TestItem>("{x: &a [&k name, &v 007, {? [1] : 2}], *k : *v, uid: *v}"),
              "uid: '007'\nname: '007'\nicon: null\nurl: null\n");
    EXPECT_THAT(yaml_again<TestItem>("uid: *a"), StartsWith("unknown anchor at"));
}

TEST(Record, ArgumentsFailWithTheTextsThatThePageKnows) {
    // Whole texts are compared here. The tree hands over its keys sorted, so `enable_tun_mode`
    // fails before `tolmo_mixed_port` although it comes second in the input. In a list, items are
    // checked as they come: twelve numbers fail at the first, and twelve acceptable items fail by
    // count, as there are ten fields.
    for (auto [json, problem] : std::initializer_list<std::pair<char const*, char const*>>{
             {"null", "invalid type: unit value, expected struct Settings"},
             {"\"a\\\"b\"", R"(invalid type: string "a\"b", expected struct Settings)"},
             {R"({"tolmo_mixed_port": "a", "enable_tun_mode": 5})",
              "invalid type: integer `5`, expected a boolean"},
             {R"({"tolmo_mixed_port": 7897.5})", "invalid type: floating point `7897.5`, expected u16"},
             {R"({"tolmo_mixed_port": -1})", "invalid value: integer `-1`, expected u16"},
             {R"({"app_log_max_count": -1})", "invalid value: integer `-1`, expected usize"},
             {R"({"menu_order": "a"})", "invalid type: string \"a\", expected a sequence"},
             {R"({"menu_order": ["a", 1]})", "invalid type: integer `1`, expected a string"},
             {R"({"profile_dns_settings": null})", "invalid type: unit value, expected a map"},
             {R"({"profile_dns_settings": {"a": []}})",
              "invalid length 0, expected struct DnsSettings with 2 elements"},
             {R"([1,2,3,4,5,6,7,8,9,10,11,12])", "invalid type: integer `1`, expected a string"},
             {R"([null,null,null,null,{},null,null,null,null,null,null,null])",
              "invalid length 12, expected fewer elements in array"},
             {R"([null,null,null,null,null])", "invalid type: unit value, expected a map"},
             {R"({"test_list": [5]})", "invalid type: integer `5`, expected struct TestItem"},
         })
        EXPECT_EQ(from_argument<Settings>(json), problem) << json;

    auto empty = from_argument<Settings>("{}");
    // Items missing at the end of a list are treated like missing keys, which works as long as the
    // fields left over may be absent.
    EXPECT_EQ(from_argument<Settings>("[]"), empty);
    EXPECT_EQ(from_argument<Settings>(R"([null,null,null,null,{}])"), empty);
    // The password is still present and empty in the result, though `unmirror` would have turned
    // it into no value and `omitted` would have dropped it: a value read from a tree arrives as it
    // is.
    EXPECT_EQ(
        from_argument<Settings>(
            R"({"home_cards":{"b":1,"a":2},"test_list":[["u","n"],{"url":"x"}],"webdav_password":""})"),
        R"({"app_log_level":null,"app_log_max_count":null,"enable_tun_mode":null,"home_cards":{"a":2,"b":1},)"
        R"("default_latency_timeout":null,"test_list":[{"uid":"u","name":"n","icon":null,"url":null},)"
        R"({"uid":null,"name":null,"icon":null,"url":"x"}],"tolmo_mixed_port":null,"webdav_password":""})");
}

TEST(Record, AnswersKeepWhatTheyDontKnow) {
    EXPECT_EQ(
        json_again<Proxy>("{}"),
        R"({"history":[],"extra":{},"name":"","type":"Direct","level":"INFO","mode":"rule","routingMark":0})");
    // Covers an escaped letter in a key, a record given as a list, a word given as a mapping to
    // null, and a map key given twice, where the later record replaces the earlier one whole.
    EXPECT_EQ(
        json_again<Proxy>(
            R"({"history":[{"time":"t"},["u",5],{"x":[[{}]]}],"extra":{"k":{"delay":1},"k":{"delay":2}},"na\u006de":"n",
                                    "type":"selector","level":"debug","mode":{"global":null},"routing-mark":-1,"icon":null,
                                    "routingMark":{"b":1,"a":[null]},"x":1,"x":2})"),
        R"({"history":[{"time":"t","delay":0},{"time":"u","delay":5},{"time":"","delay":0}],"extra":{"k":{"time":"","delay":2}},)"
        R"("name":"n","type":"selector","level":"DEBUG","mode":"global","routingMark":-1,"routingMark":{"a":[null],"b":1},"x":2})");
    // 18446744073709551616 is 2^64, one more than an unsigned 64-bit integer holds, so it is read
    // as floating point and fails by type, while 65536 fails by range.
    for (auto [text, problem] : std::initializer_list<std::pair<char const*, char const*>>{
             {"", "EOF while parsing a value at line 1 column 1"},
             {"[]", "invalid type: sequence, expected struct Proxy at line 1 column 1"},
             {"{} x", "trailing characters at line 1 column 4"},
             {"{\"a\":1,}", "trailing comma at line 1 column 8"},
             {"{\"icon\":null,\n\"icon\":null}", "duplicate field `icon` at line 2"},
             {R"({"name":null})", "invalid type: null, expected a string"},
             {R"({"history":[["a",1,2]]})", "trailing characters"},
             {R"({"history":[{"delay":65536}]})", "invalid value: integer `65536`, expected u16"},
             {R"({"history":[{"delay":18446744073709551616}]})",
              "invalid type: floating point `1.8446744073709552e19`, expected u16"},
             {R"({"type":null})", "invalid type: null, expected a string"},
             {R"({"level":"Info"})",
              "unknown variant `Info`, expected one of `DEBUG`, `INFO`, `debug`, `info`"},
             {R"({"level":{"INFO":null}})", "invalid type: map, expected a string"},
             {R"({"mode":"Rule"})", "unknown variant `Rule`, expected one of `rule`, `global`, `direct`"},
             {R"({"mode":5})", "expected value"},
             {R"({"mode":{"rule":1}})", "invalid type: integer `1`, expected unit"},
             {R"({"mode":{}})", "invalid value: map, expected map with a single key"},
         })
        EXPECT_THAT(json_again<Proxy>(text), StartsWith(problem)) << text;
}

TEST(Record, FlattenedFieldsStandInTheirRecordsPlace) {
    EXPECT_EQ(json_again<Measured>(R"({"delay":5,"name":"a","time":"t"})"),
              R"({"name":"a","time":"t","delay":5})");
}

TEST(Record, NestingIsBoundedWhereSomethingIsKept) {
    // The outer mapping adds one level to `depth`: 126 lists make 127 levels and 127 lists make
    // 128.
    auto nested = [](std::string key, std::size_t depth) {
        return "{\"" + key + "\":" + std::string(depth, '[') + std::string(depth, ']') + "}";
    };
    // `Proxy` keeps unknown keys, so the limit lies between 127 and 128 levels. `Delay` skips them
    // and gets through 3000 lists, but skipping is bounded as well, at some depth below a million.
    EXPECT_THAT(json_again<Proxy>(nested("x", 126)), HasSubstr("[[["));
    EXPECT_THAT(json_again<Proxy>(nested("x", 127)), StartsWith("recursion limit exceeded"));
    EXPECT_EQ(json_again<Delay>(nested("x", 3000)), R"({"time":"","delay":0})");
    EXPECT_THAT(json_again<Delay>(nested("x", 1'000'000)), StartsWith("recursion limit exceeded"));
}

TEST(Record, ChoicesAreToldApartByTheirTag) {
    EXPECT_EQ(json_again<Availability>(R"({"x":1,"state":"digest_mismatch","state_":2})"),
              R"({"state":"digest_mismatch"})");
    // The reason comes before the tag, so it has to be held until the tag tells which case it
    // belongs to.
    EXPECT_EQ(json_again<Availability>(R"({"reason":"old","state":"rejected","x":{}})"),
              R"({"state":"rejected","reason":"old","code":null})");
    // In a list the tag is the first item and the fields follow by position. The tag isn't counted
    // in the length, which is why `["rejected"]` is reported below as length 0.
    EXPECT_EQ(json_again<Availability>(R"(["rejected","old",5])"),
              R"({"state":"rejected","reason":"old","code":5})");
    for (auto [text, problem] : std::initializer_list<std::pair<char const*, char const*>>{
             {"{}", "missing field `state`"},
             {"1", "invalid type: integer `1`, expected internally tagged enum Availability"},
             {R"({"state":"ready","state":"ready"})", "duplicate field `state`"},
             {R"({"state":"Ready"})",
              "unknown variant `Ready`, expected one of `ready`, `digest_mismatch`, `rejected`"},
             {R"({"state":"rejected"})", "missing field `reason`"},
             {R"({"state":"rejected","reason":"a","reason":"a"})", "duplicate field `reason`"},
             {R"(["rejected"])",
              "invalid length 0, expected struct variant Availability::Rejected with 2 elements"},
         })
        EXPECT_THAT(json_again<Availability>(text), StartsWith(problem)) << text;
    // `Ready` has nothing to hold, so the content key is left out rather than written as null.
    EXPECT_EQ(write_json(Notice(Ready{})), R"({"kind":"ready"})");
    EXPECT_EQ(write_json(Notice(Unavailable{"no answer"})), R"({"kind":"unavailable","reason":"no answer"})");
}

TEST(Record, APatchReplacesWhatItHas) {
    Settings settings{
        .app_log_level = "info", .menu_order = {{"a", "b"}}, .profile_dns_settings = {{"p", {true, {}}}}};
    Settings patch{
        .enable_tun_mode = false, .menu_order = {{"c"}}, .profile_dns_settings = {}, .tolmo_mixed_port = 1};
    // Fields without a value in the patch leave the settings alone, and a list is replaced, not
    // appended to. The map is `unpatched`, so the empty one in the patch doesn't clear the entry
    // for "p".
    merge(settings, patch);
    EXPECT_EQ(settings.app_log_level, "info");
    EXPECT_EQ(settings.enable_tun_mode, false);
    EXPECT_THAT(*settings.menu_order, testing::ElementsAre("c"));
    EXPECT_EQ(settings.profile_dns_settings.size(), 1u);
    // A marked field counts as soon as it has a value, even when that value is false.
    EXPECT_EQ(marks_of(patch), restart | tray);
    EXPECT_EQ(marks_of(Settings{}), 0u);
}

TEST(Record, DebugTextNamesVariantsAndFields) {
    // A choice is shown as its current case without the name of the choice, an enumerator by its
    // word, and an optional without a value as None.
    EXPECT_EQ(debug_text(Ready{}), "Ready");
    EXPECT_EQ(debug_text(Notice(Unavailable{"a \"b\"\n"})), R"(Unavailable("a \"b\"\n"))");
    EXPECT_EQ(debug_text(Availability(Rejected{"x", {}})), R"(Rejected { reason: "x", code: None })");
    EXPECT_EQ(debug_lines(Delay{"t", 5}), "Delay {\n    time: \"t\",\n    delay: 5,\n}");
    EXPECT_EQ(debug_text(Mode::global), "global");
    EXPECT_EQ(debug_text(std::chrono::milliseconds(50)), "50ms");
    EXPECT_EQ(debug_text(Value(List::of("a", 1, Value()))), R"(Sequence [String("a"), Number(1), Null])");
}

TEST(Record, AShapeTellsWhatARecordLooksLike) {
    auto const& shape = shape_of<Settings>().as<RecordShape>();
    EXPECT_EQ(shape.name, "Settings");
    EXPECT_EQ(shape.fields.size(), 10u);
    // Index 7 is `test_list`, so reordering the fields of `Settings` breaks this line. Comparing
    // addresses requires that `shape_of` gives the same object for a type each time.
    auto const& list = shape.fields[7].shape->as<OptionalShape>().inner->as<ListShape>();
    EXPECT_EQ(list.item, &shape_of<TestItem>());
}

}  // namespace
}  // namespace tolmo
