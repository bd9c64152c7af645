/*
 * Checks the reading of the core's output with log lines and the faults or numbers expected from
 * them. Faults are compared through `debug_text`, so a mismatch shows their contents together with
 * the output that caused it. Much of it guards against names of nodes, groups and providers that
 * look like the core's own messages.
 */
#include "corelink/core_words.h"

#include <gtest/gtest.h>

namespace tolmo::corelink {
namespace {

using enum FaultKind;

TEST(CoreWords, TheLastErrorCountsAndWhatItStandsFor) {
    // Escapes are doubled in the ordinary literals: `\\n` reaches the code as a backslash and an
    // n, as in a log, while `\n` ends a line. In the raw literals, the break in the source is the
    // one between two log lines. Of the three failed downloads, only the first becomes
    // GeoDataMissing: in the second the last error doesn't repeat it, and in the third there is no
    // address.
    std::pair<std::string, Fault> const cases[] = {
        {"time=\"1\" level=info msg=\"Start\"\n", {CoreRejected}},
        {"level=error msg=\"harmless\"\ntime=\"2\" level=fatal msg=\"proxy \\\"x\\\":\\nno\"\ntest failed\n",
         {CoreRejected, {{"said", "proxy \"x\":\nno"}}}},
        {"level=error msg=bare", {CoreRejected, {{"said", "bare"}}}},
        {"level=error msg=\"a\"\npanic: no regexp", {CoreRejected, {{"said", "no regexp"}}}},
        {"level=error msg=\"invalid tun stack\"", {CoreTooOld, {{"said", "invalid tun stack"}}}},
        {"level=error msg=\"yaml: unmarshal errors:\\n  line 1: cannot unmarshal !!str `x` into "
         "config.RawConfig\"",
         {NoConfiguration,
          {{"said", "yaml: unmarshal errors:\n  line 1: cannot unmarshal !!str `x` into config.RawConfig"}}}},
        {R"(level=error msg="can't initial GeoIP: can't download MMDB: Get \"https://a/b\": timeout"
level=error msg="rules[0] [GEOIP,CN,G] error: can't download MMDB: Get \"https://a/b\": timeout")",
         {GeoDataMissing,
          {{"said", R"(rules[0] [GEOIP,CN,G] error: can't download MMDB: Get "https://a/b": timeout)"},
           {"file", "geoip.metadb"},
           {"address", "https://a/b"}}}},
        {R"(level=error msg="can't initial ASN: can't download ASN: Get \"https://a\": EOF"
level=error msg="proxy not found")",
         {CoreRejected, {{"said", "proxy not found"}}}},
        {R"(level=error msg="can't initial GeoSite: can't download GeoSite.dat: no space left on device"
level=error msg="can't download GeoSite.dat: no space left on device")",
         {CoreRejected, {{"said", "can't download GeoSite.dat: no space left on device"}}}},
        {R"(level=error msg="rules[0] [GEOSITE,x,G] error: list x not found in geosite.dat")",
         {CoreRejected,
          {{"said", "rules[0] [GEOSITE,x,G] error: list x not found in geosite.dat"},
           {"file", "GeoSite.dat"}}}},
        {R"(level=error msg="rules[0] [GEOIP,x,G] error: country x not found")",
         {CoreRejected,
          {{"said", "rules[0] [GEOIP,x,G] error: country x not found"}, {"file", "GeoIP.dat"}}}},
        {"", {CoreRejected}},
    };
    for (auto const& [output, fault] : cases)
        EXPECT_EQ(debug_text(fault_in(output)), debug_text(fault)) << output;
    // The caller's kind is used where the output has no error at all.
    EXPECT_EQ(fault_in("", CoreEnded).kind, CoreEnded);

    // Only the first case gets its "said" from plain output. The two outputs with a logged error
    // or a crash take it from there, and a lone info line or several plain lines give none.
    std::pair<std::string, Fault> const ends[] = {
        {"This program can only be run on newer processors.\n",
         {CoreEnded, {{"said", "This program can only be run on newer processors."}}}},
        {"time=\"1\" level=fatal msg=\"a\"\nexit\n", {CoreEnded, {{"said", "a"}}}},
        {"time=\"1\" level=info msg=\"a\"\n", {CoreEnded}},
        {"level=error msg=a\nfatal error: out of memory\n\ngoroutine 1:\nmain.main()\n",
         {CoreEnded, {{"said", "out of memory"}}}},
        {"goroutine 1:\nmain.main()\n", {CoreEnded}},
        {"", {CoreEnded}},
    };
    for (auto const& [output, fault] : ends)
        EXPECT_EQ(debug_text(fault_in_last_words(output)), debug_text(fault)) << output;
}

TEST(CoreWords, QuotedNamesDecideNothing) {
    // Each name would count if it stood at the right place: as the whole refusal, at its end, or
    // at the start of a line. The addresses have single quotes because the name goes into a quoted
    // message unescaped, where a double quote would end it.
    for (std::string const name : {"invalid tun stack", "into config.RawConfig", "level=error msg=pay",
                                   "panic: pay", "can't download MMDB: Get 'https://a': x",
                                   "can't initial GeoIP: can't download MMDB: Get 'https://a'"}) {
        auto const error = "proxy [" + name + "] not found";
        EXPECT_EQ(debug_text(fault_in("level=error msg=\"" + error + '"')),
                  debug_text(Fault{CoreRejected, {{"said", error}}}));
        // A line of the log with "level=" is not taken for the core's last words either, even if
        // it is the only one.
        EXPECT_EQ(debug_text(fault_in_last_words("level=info msg=\"[TCP] a --> b using G[" + name + "]\"\n")),
                  debug_text(Fault{CoreEnded}));
    }
}

TEST(CoreWords, OnlyTheReaderOfYamlNamesLines) {
    std::pair<std::string_view, std::optional<std::size_t>> const cases[] = {
        {"yaml: line 3: mapping values are not allowed in this context", 3},
        {"yaml: unmarshal errors:\n  line 7: cannot unmarshal !!str `line 2: x` into config.RawDNS", 7},
        {"yaml: unknown anchor 'line 3: x' referenced", std::nullopt},
        {"proxy group[0]: G: 'line 3: x' not found", std::nullopt},
        {"", std::nullopt},
    };
    for (auto const& [said, line] : cases) EXPECT_EQ(line_in(said), line) << said;
}

TEST(CoreWords, AListOfNodesIsToldInTheLogAsNoConnectionIs) {
    EXPECT_TRUE(is_about_provider(R"({"type":"info","payload":"[Provider] Nodes's content update"})"));
    // Here "[Provider] " is in the payload, but not at its start.
    EXPECT_FALSE(is_about_provider(
        R"({"type":"info","payload":"[TCP] 127.0.0.1:5 --> a.example:443 match Match using [Provider] 1"})"));
}

TEST(CoreWords, TheLastReasonCountsWhyAListIsMissing) {
    std::vector<std::string> lines{
        R"(time="…" level=error msg="initial proxy provider A error: Get \"https://***\": EOF")",
        R"(time="…" level=error msg="initial proxy provider AB error: 404 Not Found")",
        R"(time="…" level=error msg="initial rule provider A error: 500 Internal Server Error")",
    };
    // The two later lines must not count: one is about provider "AB", the other about a list of
    // rules.
    EXPECT_EQ(provider_failure_in(lines, "proxy", "A"), R"(Get "https://***": EOF)");
    lines.push_back(R"(time="…" level=error msg="[Provider] A pull error: 403 Forbidden")");
    // Comes last and names the provider's letter, but is no error, so the 403 before it is the
    // answer.
    lines.push_back(R"(time="…" level=info msg="[TCP] a --> b using G[A]")");
    EXPECT_EQ(provider_failure_in(lines, "proxy", "A"), "403 Forbidden");
    // "AB" ends in "B", which must not be enough.
    EXPECT_EQ(provider_failure_in(lines, "proxy", "B"), "");
    // Takes off the two lines added above. The pull error names no kind, so it would also be the
    // latest reason for "rule" and hide the 500.
    lines.pop_back();
    lines.pop_back();
    EXPECT_EQ(provider_failure_in(lines, "rule", "A"), "500 Internal Server Error");
}

}  // namespace
}  // namespace tolmo::corelink
