// Any text either is no manifest, or has a version that is harmless in a text and ordered among the others.
#include "data/json.h"
#include "tests/support/fuzz.h"
#include "updater/updater.h"
#include "updater/version.h"

namespace tolmo::fuzz {

using namespace updater;

std::vector<std::string> seeds() {
    return {
        write_json(OfferedUpdate{"2.6.1-rc.1+abc.7", "https://h/package", "c2ln", "notes"}),
        write_json(OfferedUpdate{"2.6.0", "https://a/https://h/package", "", "18446744073709551615.0.0"})};
}

void check(std::string_view input) {
    auto const update = read_json<OfferedUpdate>(input);
    if (!update) return;

    Updater const checker({.release_host = "https://h/", .mirrors = {"https://a/", "https://b/"}});
    auto const sources = checker.download_sources(update->url);
    expect(sources.at(0) == update->url && sources.size() <= 3, "wrong sources for " + update->url);

    auto const version = parse_version(update->version);
    if (!version) return;
    expect(update->version.find_first_of(std::string_view("/ \n\0", 4)) == std::string::npos,
           "accepted: " + update->version);
    expect(!should_offer_update(*version, *version), "replaces itself: " + update->version);
    for (auto const* text : {"2.6.0-rc.1", "2.6.0-1.a+7", "2.6.1+abc", "2.6.1"}) {
        auto const other = parse_version(text).take();
        // A build and the plain release of its number do replace each other.
        if (version->pre_release.empty() && version->numbers == other.numbers) continue;
        expect(!should_offer_update(*version, other) || !should_offer_update(other, *version),
               update->version + " and " + text + " replace each other");
    }
}

}  // namespace tolmo::fuzz
