/*
 * Looks up a typed error in a Failure and compares its debug text, which pins both the type found
 * there and the spelling of its fields and enum words.
 */
#include "brask-tolmo-profile/errors.h"

#include <gtest/gtest.h>

#include "brask-tolmo-profile/subscription_response.h"

namespace tolmo {
namespace {

template <class Error>
std::string diagnostic_form(Failure const& failure) {
    auto const* error = failure.find<Error>();
    return error ? debug_text(*error) : "not in the chain";
}

TEST(ProfileErrors, AreFoundInTheFailureAndHaveADiagnosticForm) {
    EXPECT_EQ(diagnostic_form<ProfileNotFound>(IProfiles().get_item("R1").failure()),
              R"(ProfileNotFound { uid: "R1" })");

    auto refusal = [](std::string_view body) {
        return diagnostic_form<RemoteProfileError>(parse_subscription_response({}, {}, body).failure());
    };
    // A mapping without nodes, a body that starts with '<' and a YAML list each end in a different
    // alternative.
    EXPECT_EQ(refusal("mode: rule"), "MissingProviders");
    EXPECT_EQ(refusal("<p>"), "Foreign(WebPage)");
    EXPECT_EQ(refusal("- 1"), R"(InvalidYaml("the document is not a mapping"))");
}

}  // namespace
}  // namespace tolmo
