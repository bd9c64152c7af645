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
}

}  // namespace
}  // namespace tolmo::corelink
