#include "corelink/core_words.h"

#include <gtest/gtest.h>

namespace tolmo::corelink {
namespace {

using enum FaultKind;

TEST(CoreWords, TheLastErrorCountsAndWhatItStandsFor) {
    std::pair<std::string, Fault> const cases[] = {
        {"time=\"1\" level=info msg=\"Start\"\n", {CoreRejected}},
        {"level=error msg=\"harmless\"\ntime=\"2\" level=fatal msg=\"proxy \\\"x\\\":\\nno\"\ntest failed\n",
         {CoreRejected, {{"said", "proxy \"x\":\nno"}}}},
        {"level=error msg=bare", {CoreRejected, {{"said", "bare"}}}},
        {"level=error msg=\"a\"\npanic: no regexp", {CoreRejected, {{"said", "no regexp"}}}},
        {"level=error msg=\"invalid tun stack\"", {CoreTooOld, {{"said", "invalid tun stack"}}}},
        {"yaml: cannot unmarshal !!str `<html>` into config.RawConfig", {NoConfiguration}},
        {"can't download MMDB: Get \"https://a/b\": timeout",
         {GeoDataMissing, {{"file", "geoip.metadb"}, {"address", "https://a/b"}}}},
        {"can't download ASN: Get \"https://a\": EOF",
         {GeoDataMissing, {{"file", "ASN.mmdb"}, {"address", "https://a"}}}},
        {"can't download GeoSite.dat: no space left on device", {CoreRejected}},
        {"", {CoreRejected}},
    };
    for (auto const& [output, fault] : cases)
        EXPECT_EQ(debug_text(fault_in(output)), debug_text(fault)) << output;
    EXPECT_EQ(fault_in("", CoreEnded).kind, CoreEnded);

    std::pair<std::string, Fault> const ends[] = {
        {"This program can only be run on newer processors.\n",
         {CoreEnded, {{"said", "This program can only be run on newer processors."}}}},
        {"time=\"1\" level=fatal msg=\"a\"\nexit\n", {CoreEnded, {{"said", "a"}}}},
        {"time=\"1\" level=info msg=\"a\"\n", {CoreEnded}},
        {"", {CoreEnded}},
    };
    for (auto const& [output, fault] : ends)
        EXPECT_EQ(debug_text(fault_in_last_words(output)), debug_text(fault)) << output;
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

}  // namespace
}  // namespace tolmo::corelink
