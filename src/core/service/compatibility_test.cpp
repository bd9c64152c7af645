#include "core/service/compatibility.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

using namespace core_availability;
using enum ProbeVerdict;

Response<ProtocolInfo> version(char const* build, std::uint16_t epoch, std::uint16_t revision,
                               std::uint16_t minimum) {
    return {.data = ProtocolInfo{build, {epoch, revision}, minimum}};
}

TEST(ServiceCompatibility, NeedsTheBuildTheProtocolAndTheCore) {
    auto const fitting = version("2.8.2", 2, 5, 6);
    auto const missing =
        "the selected approved core is missing or does not match; reinstall the service to repair it";
    struct Case {
        ServiceProbeReport report;
        ProbeVerdict kind;
        char const* text;
    } const cases[] = {
        {{fitting, Ready{}}, Compatible, ""},
        {{version("2.8.2", 2, 4, 6), Ready{}},
         Mismatch,
         "Service helper version or protocol mismatch: client requires service version 2.8.2 with epoch 2 "
         "revision "
         ">= 5, service reports epoch 2 revision 4 (build 2.8.2). Choose Reinstall to uninstall the existing "
         "service "
         "and install the required version"},
        {{version("2.8.2", 2, 5, 7), Ready{}}, Mismatch, "reports epoch 2 revision 5"},
        {{version("2.8.2", 3, 9, 1), Ready{}}, Mismatch, "reports epoch 3"},
        {{version("2.8.21", 2, 9, 1), Ready{}}, Mismatch, "(build 2.8.21)"},
        {{{3, "busy", fitting.data}, Ready{}},
         Mismatch,
         "protocol query returned code 3 (busy) while expecting epoch 2"},
        {{{}, Ready{}}, Mismatch, "service did not report protocol information"},
        {{fitting}, Unavailable, missing},
        {{fitting, DigestMismatch{}}, Unavailable, missing},
        {{fitting, Rejected{"too big"}}, Unavailable, "approved core was rejected: too big"},
    };
    for (auto const& [report, kind, text] : cases) {
        auto const verdict = check_service_compatibility(report);
        EXPECT_EQ(verdict.kind, kind) << text;
        EXPECT_THAT(verdict.text, testing::HasSubstr(text));
    }
}

}  // namespace
}  // namespace tolmo
