/*
 * Feeds the builder with JSON as the core would send it and compares the view after it has been
 * written as JSON, so the names and the order of the written fields are checked too. view() does
 * the round trip, and members() condenses the members of one group to a short line. The tests
 * cover the joining of all parts, the order of ids, nodes and groups, and the choice between nodes
 * of one name.
 */
#include "brask-tolmo-proxy-view/build_proxy_view.h"

#include <gtest/gtest.h>

#include "data/json.h"

namespace tolmo {
namespace {

// The view as the page gets it. Without `providers` the core didn't tell them.
Value view(std::string_view proxies, std::optional<std::string_view> providers = R"({"providers":{}})",
           ConfiguredGroups const& configured = {}) {
    auto read = read_json<corelink::Proxies>(proxies).take();
    std::optional<corelink::ProxyProviders> told;
    if (providers) told = read_json<corelink::ProxyProviders>(*providers).take();
    // `told` must live until the view is built, because the builder gets a pointer to it. Null
    // stands for providers that weren't told, unlike the default, an empty list.
    return read_json(write_json(build_proxy_view(read, told ? &*told : nullptr, configured))).take();
}

// What the first group's members are: record ids, or why there is none.
std::string members(Value const& groups) {
    // Each entry ends with a space. Members that are groups have neither key and leave no trace.
    std::string all;
    for (auto const& member : *(*groups.list())[0]["members"].list())
        for (auto key : {"recordId", "reason"})
            if (auto const* text = member[key].text()) all += fmt::format("{} ", *text);
    return all;
}

TEST(ProxyView, HasAFormForAnEmptyCore) {
    EXPECT_EQ(write_json(build_proxy_view({}, nullptr, {})),
              R"({"schemaVersion":1,"orderSource":"fallback","providerState":"unavailable","global":null,)"
              R"("direct":null,"groups":[],"records":{},"standalone":[],"providers":[]})");
}

TEST(ProxyView, JoinsGroupsNodesAndProviders) {
    // `far` is known from provider P alone. `gone` is listed by a provider too, but one of type
    // Compatible, which the view leaves out, so it counts as missing.
    auto shown = view(R"({"proxies":{
        "b":{"type":"Vmess","udp":true,"smux":true,"hidden":false,"id":"i","history":[{"time":"t","delay":9}]},
        "G":{"type":"Selector","now":"b","all":["b","H","far","gone"]},
        "H":{"type":"NewKind","all":[],"fixed":"x","icon":"y","testUrl":"z"}}})",
                      R"({"providers":{
        "P":{"vehicleType":"HTTP","updatedAt":"u","subscriptionInfo":{"Upload":-1,"Total":4},"proxies":[{"name":"far"}]},
        "own":{"vehicleType":"Compatible","proxies":[{"name":"gone"}]}}})");
    constexpr auto no_abilities = R"("udp":false,"xudp":false,"tfo":false,"mptcp":false,"smux":false)";
    EXPECT_EQ(
        write_json(shown["groups"]),
        fmt::format(R"([{{"name":"G","type":"Selector","now":"b","history":[],{0},"members":[)"
                    R"({{"kind":"node","name":"b","recordId":"c:0"}},{{"kind":"group","name":"H"}},)"
                    R"({{"kind":"node","name":"far","recordId":"p:0:0"}},)"
                    R"({{"kind":"unresolved","name":"gone","reason":"missing"}}]}},)"
                    R"({{"name":"H","type":"NewKind","fixed":"x","icon":"y","testUrl":"z","history":[],{0},)"
                    R"("members":[]}}])",
                    no_abilities));
    // The input gives `far` no type, and the default shows as `Direct`.
    EXPECT_EQ(
        write_json(shown["records"]),
        fmt::format(
            R"({{"c:0":{{"recordId":"c:0","name":"b","type":"Vmess","history":[{{"time":"t","delay":9}}],)"
            R"("id":"i","hidden":false,"udp":true,"xudp":false,"tfo":false,"mptcp":false,"smux":true,)"
            R"("source":{{"kind":"core","proxyName":"b"}}}},)"
            R"("p:0:0":{{"recordId":"p:0:0","name":"far","type":"Direct","history":[],{},)"
            R"("source":{{"kind":"provider","providerName":"P","proxyName":"far"}}}}}})",
            no_abilities));
    // Figures that the core leaves out become 0, and a negative one passes through unchanged.
    EXPECT_EQ(
        write_json(shown["providers"]),
        R"([{"name":"P","vehicleType":"HTTP","updatedAt":"u",)"
        R"("subscriptionInfo":{"upload":-1,"download":0,"total":4,"expire":0},"proxyRecordIds":["p:0:0"]}])");
}

// By name DIRECT falls between D and E and REJECT after J, which makes them c:4 and c:11. The
// records are ordered by their ids as text, so c:10 comes before c:2.
TEST(ProxyView, PutsTheBuiltInNodesFirstAndIdsInTextOrder) {
    std::string nodes;
    for (char name = 'A'; name <= 'J'; ++name) nodes += fmt::format(R"("{}":{{}},)", name);
    auto shown = view(fmt::format(R"({{"proxies":{{{}"REJECT":{{}},"DIRECT":{{}}}}}})", nodes));
    EXPECT_EQ(write_json(shown["standalone"]),
              R"(["c:4","c:11","c:0","c:1","c:2","c:3","c:5","c:6","c:7","c:8","c:9","c:10"])");
    EXPECT_EQ(shown["direct"], "c:4");
    std::string ids;
    for (auto const& [id, node] : *shown["records"].mapping()) ids += fmt::format("{} ", *id.text());
    EXPECT_EQ(ids, "c:0 c:1 c:10 c:11 c:2 c:3 c:4 c:5 c:6 c:7 c:8 c:9 ");
}

TEST(ProxyView, FollowsTheConfiguredOrder) {
    constexpr auto core =
        R"({"proxies":{"A":{"all":[]},"B":{"all":[]},"C":{"all":[]},"GLOBAL":{"all":["A"]}}})";
    struct Case {
        std::vector<Text> names;
        std::string_view order, source;
    };
    // A configured name that the core lacks is skipped, and groups that aren't configured follow
    // by name. If no name matches, the source is the fallback, even though names were given.
    for (auto const& [names, order, source] : std::initializer_list<Case>{
             {{"B", "unknown", "A"}, "BAC", "runtime"},
             {{}, "ABC", "fallback"},
             {{"unknown"}, "ABC", "fallback"},
         }) {
        // The empty braces are an absent optional, so the order is found without any providers.
        auto shown = view(core, {}, {.names = names});
        std::string found;
        for (auto const& group : *shown["groups"].list()) found += *group["name"].text();
        EXPECT_EQ(found, order);
        EXPECT_EQ(shown["orderSource"], source);
        // GLOBAL has its own field and isn't among the groups above.
        EXPECT_EQ(write_json(shown["global"]["members"]), R"([{"kind":"group","name":"A"}])");
    }
}

// The core's `x` belongs to provider B, so it gets no record of its own and the name is left to
// the providers' nodes. `y` is the core's own node and wins over the one in B. Sorted by name, A
// is provider 0 and B is 1.
TEST(ProxyView, TellsNodesOfOneNameApartByTheGroupsProviders) {
    constexpr auto core =
        R"({"proxies":{"G":{"all":["x","x","x","y"]},"y":{},"x":{"type":"Trojan","provider-name":"B"}}})";
    constexpr auto providers = R"({"providers":{
        "A":{"vehicleType":"File","proxies":[{"name":"x","type":"Vmess"}]},
        "B":{"vehicleType":"Inline","proxies":[{"name":"x","type":"Trojan"},{"name":"y"}]}}})";
    auto resolved = [&](ConfiguredGroup group) {
        return members(view(core, providers, {.entries = {{"G", std::move(group)}}})["groups"]);
    };
    // B comes first in `uses`, then A; the third `x` finds no further candidate and gets the first
    // again.
    EXPECT_EQ(resolved({.uses = {"B", "A"}}), "p:1:0 p:0:0 p:1:0 c:0 ");
    // Types are compared in any letter case, so A's Vmess node is dropped and B's serves all
    // three. The empty type matches neither node.
    EXPECT_EQ(resolved({.uses = {"B", "A"}, .exclude_types = {"", "vmess"}}), "p:1:0 p:1:0 p:1:0 c:0 ");
    // An entry without providers ends like no entry at all, which the next line checks.
    EXPECT_EQ(resolved({}), "ambiguous ambiguous ambiguous c:0 ");
    EXPECT_EQ(members(view(core, providers)["groups"]), "ambiguous ambiguous ambiguous c:0 ");
    // Without providers even the reason changes, but `y` is still found, as the core has it
    // itself.
    EXPECT_EQ(members(view(core, {})["groups"]),
              "provider-unavailable provider-unavailable provider-unavailable c:0 ");
}

}  // namespace
}  // namespace tolmo
