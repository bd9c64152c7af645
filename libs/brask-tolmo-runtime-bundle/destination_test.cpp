/*
 * Checks which written paths become destinations, which files count as local to the root, how
 * names made from a digest look, and how errors print. The provider cases build a real tree,
 * because only files that exist have a canonical form.
 */
#include "brask-tolmo-runtime-bundle/destination.h"

#include <gmock/gmock.h>

#include <fstream>

#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;
using testing::MatchesRegex;

TEST(Destinations, StayBelowTheFolder) {
    // Gives the destination or the error's message, so that both outcomes can be compared as text.
    auto const of = [](std::string_view path) {
        auto const destination = runtime_destination(path);
        return destination ? *destination : destination.failure().message();
    };
    auto const climbs = "local runtime provider destination traverses outside the runtime";
    EXPECT_EQ(of("./rules//new.yaml"), "rules/new.yaml");
    EXPECT_EQ(of("rules\\new.yaml"), "rules/new.yaml");
    // "a/../b" would end inside the folder and fails all the same, since a ".." isn't weighed
    // against the part before it.
    for (auto path : {"a/../b", "a\\..\\..\\b", "/a"}) EXPECT_EQ(of(path), climbs) << path;
    EXPECT_EQ(of("./"), "local runtime provider destination is empty");
}

TEST(LocalProviders, ExistBelowTheRoot) {
    TemporaryFolder folder;
    // The temporary folder may itself be reached through a link, and files are compared with the
    // root in canonical form.
    auto const base = fs::canonical(folder.path()), root = base / "root";
    fs::create_directories(root / "rules");
    // Begins with the root's name, so a comparison of mere text would take its files for the
    // root's own.
    fs::create_directories(base / "root-beside");
    for (auto file : {"root/rules/local.yaml", "root-beside/out.yaml"}) std::ofstream(base / file);
    EXPECT_EQ(resolve_local_provider(root, "./rules/local.yaml").take(), root / "rules/local.yaml");
    auto missing = resolve_local_provider(root, "gone.yaml");
    EXPECT_EQ(missing.failure().full(), "local runtime provider is unavailable: \"" +
                                            (root / "gone.yaml").string() + "\": No such file or directory");
    auto outside = resolve_local_provider(root, "../root-beside/out.yaml");
    ASSERT_FALSE(outside);
    EXPECT_EQ(outside.failure().find<RuntimeBundleError>()->kind,
              RuntimeBundleError::Kind::LocalProviderOutsideRoot);
}

TEST(HashedDestination, StaysInItsFolderAndIsUnique) {
    ClaimedDestinations claimed;
    // The digest of "p/a.yaml", a zero byte and "u".
    auto const digest = "d3c75fd4a2c59d1ee384fe46b81d7c35a876670cb6267edcff54f00ef4fef8e3";
    EXPECT_EQ(hashed_destination("p/a.yaml", "u", claimed), fmt::format("p/btn-{}.yaml", digest));
    // The set still holds the name from the call before, so the same arguments now give the suffix
    // "-1".
    EXPECT_EQ(hashed_destination("p/a.yaml", "u", claimed), fmt::format("p/btn-{}-1.yaml", digest));
    // A leading dot starts no extension, so nothing follows the digest here, while "a." below
    // keeps its bare dot.
    EXPECT_THAT(hashed_destination(".hidden", "u", claimed), MatchesRegex("btn-[0-9a-f]{64}"));
    EXPECT_THAT(hashed_destination("a.", "u", claimed), MatchesRegex("btn-[0-9a-f]{64}\\."));
}

TEST(RuntimeBundleError, HasADiagnosticForm) {
    using enum RuntimeBundleError::Kind;
    EXPECT_EQ(debug_text(RuntimeBundleError{PathOutsideRoot, "/a"}), R"(ProviderOutsideRoot("/a"))");
    EXPECT_EQ(debug_text(RuntimeBundleError{LocalDestinationEmpty}), "EmptyDestination");
    // Taken from a real failure, because `source` has to carry the text of the cause.
    auto const missing = resolve_local_provider("/nowhere", "a.yaml");
    EXPECT_EQ(debug_lines(*missing.failure().find<RuntimeBundleError>()),
              "LocalProviderUnavailable {\n"
              "    path: \"/nowhere/a.yaml\",\n"
              "    source: \"No such file or directory\",\n"
              "}");
}

}  // namespace
}  // namespace tolmo
