#include "type_export/describe.h"

#include <gmock/gmock.h>

#include "data/record.h"
#include "type_export/built_in.h"

namespace tolmo {
namespace {

// The type table has a row of this name, which says snake_case.
enum class InstallUpdateOutcome : std::uint8_t { Installed, UpdateChanged };
constexpr auto words(InstallUpdateOutcome) {
    return std::array{word(InstallUpdateOutcome::Installed, "installed"),
                      word(InstallUpdateOutcome::UpdateChanged, "updateChanged")};
}
struct Report {
    InstallUpdateOutcome outcome;
    static constexpr auto fields = std::array{field<&Report::outcome>()};
};

TEST(TypeRegistry, KeepsNothingOfATypeThatContradictsItsRow) {
    TypeRegistry registry;
    EXPECT_THAT([&] { describe(registry, shape_of<Report>()); },
                testing::ThrowsMessage<std::logic_error>(testing::HasSubstr(
                    "written in snake_case, but UpdateChanged is written \"updateChanged\"")));
    EXPECT_THAT(registry.types(), testing::IsEmpty());
}

TEST(TypeRegistry, DescribesATypeThatHoldsItselfOnce) {
    TypeRegistry registry;
    auto const key = std::get<TypeReference>(built_in::json_value(registry)).key;
    auto const body = registry.types().at(key).body;
    built_in::json_value(registry);
    EXPECT_EQ(registry.types().at(key).body, body);

    auto const& array =
        std::get<TypeReference>(*std::get<described::Enum>(*body).variants.at(4).fields.at(0).type);
    auto const& element = std::get<TypeReference>(*std::get<described::List>(*array.inline_body).element);
    EXPECT_EQ(element.key, key);
    EXPECT_FALSE(element.inline_body);
}

}  // namespace
}  // namespace tolmo
