/*
 * Checks the promises that the registry and the command descriptions make to the printers: an
 * error leaves no half-built entries, a recursive type is built once and refers to itself by name,
 * and commands come in an order that doesn't follow their rows.
 */
#include "type_export/describe.h"

#include <gmock/gmock.h>

#include "data/record.h"
#include "ipc/command.h"
#include "type_export/built_in.h"
#include "type_export/signature.h"

namespace tolmo {
namespace {

// The type table has a row of this name, which says snake_case.
enum class InstallUpdateOutcome : std::uint8_t { Installed, UpdateChanged };
// "installed" agrees with snake_case, while "updateChanged" doesn't, so the error comes at the
// second word.
constexpr auto words(InstallUpdateOutcome) {
    return std::array{word(InstallUpdateOutcome::Installed, "installed"),
                      word(InstallUpdateOutcome::UpdateChanged, "updateChanged")};
}
// Holds the enumeration in a field, so the error strikes while the entry of the outer record is
// being built as well.
struct Report {
    InstallUpdateOutcome outcome;
    static constexpr auto fields = std::array{field<&Report::outcome>()};
};

TEST(TypeRegistry, KeepsNothingOfATypeThatContradictsItsRow) {
    TypeRegistry registry;
    EXPECT_THAT([&] { describe(registry, shape_of<Report>()); },
                testing::ThrowsMessage<std::logic_error>(testing::HasSubstr(
                    "written in snake_case, but UpdateChanged is written \"updateChanged\"")));
    // Both entries must be gone: a remaining one could have a null body.
    EXPECT_THAT(registry.types(), testing::IsEmpty());
}

TEST(TypeRegistry, DescribesATypeThatHoldsItselfOnce) {
    TypeRegistry registry;
    auto const key = std::get<TypeReference>(built_in::json_value(registry)).key;
    auto const body = registry.types().at(key).body;
    built_in::json_value(registry);
    // Compares the pointers, so a second body with equal contents would fail too.
    EXPECT_EQ(registry.types().at(key).body, body);

    // Variant 4 is Array, whose one field is an inline list.
    auto const& array =
        std::get<TypeReference>(*std::get<described::Enum>(*body).variants.at(4).fields.at(0).type);
    auto const& element = std::get<TypeReference>(*std::get<described::List>(*array.inline_body).element);
    EXPECT_EQ(element.key, key);
    // An inline body here would have to contain itself.
    EXPECT_FALSE(element.inline_body);
}

Text echo(Text text) { return text; }

TEST(CommandDescriptions, DependNeitherOnARowsPlaceNorOnItsStringType) {
    constexpr Command rows[] = {command<echo>("a_new_command", {"text"}),
                                command<echo>("test_delay", {"url"}),
                                command<echo>("patch_brask_mode", {"payload"})};
    auto all = collect_command_descriptions({rows}, Plugins::left_out);
    // The expected order is neither that of the rows above nor alphabetical.
    EXPECT_THAT(all.commands,
                testing::ElementsAre(testing::Field(&CommandSignature::name, "patch_brask_mode"),
                                     testing::Field(&CommandSignature::name, "test_delay"),
                                     testing::Field(&CommandSignature::name, "a_new_command")));
    EXPECT_EQ(std::get<TypeReference>(all.commands[0].arguments.at(0).second).key,
              std::get<TypeReference>(built_in::text(all.registry)).key);
}

}  // namespace
}  // namespace tolmo
