/*
 * Sends replies of the core through read_json and write_json and compares the text that comes out.
 * The replies leave keys out, add unknown ones, or hold nulls and values of the wrong type. Whole
 * outputs are compared, so the tests fix the defaults as well as the order and spelling of the
 * page's keys. A reply that can't be read gives the text of its failure instead. One test looks
 * into the records themselves, to compare two ways of reading providers.
 */
#include <gmock/gmock.h>

#include "corelink/base_config.h"
#include "corelink/connection.h"
#include "corelink/provider.h"
#include "corelink/rule.h"
#include "corelink/version.h"

namespace tolmo::corelink {
namespace {

// What the page gets for a reply of the core, or why the reply can't be read.
template <class T>
std::string for_page(std::string_view reply) {
    auto record = read_json<T>(reply);
    // Both outcomes are text, so a reply that is refused unexpectedly shows its reason in the
    // failed comparison.
    return record ? write_json(*record) : record.failure().full();
}

// Lacks its outer braces, which the first check adds: in that format string, {{ and }} stand for
// one brace each, and {} for this text.
constexpr auto empty_proxy =
    R"("alive":false,"history":[],"extra":{},"name":"","udp":false,"uot":false,"type":"Direct","xudp":false,)"
    R"("tfo":false,"mptcp":false,"smux":false,"interface":"","dialerProxy":"","routingMark":0,"providerName":"")";

TEST(Records, HaveADefaultForEveryKey) {
    EXPECT_EQ(for_page<Proxy>("{}"), fmt::format("{{{}}}", empty_proxy));
    EXPECT_EQ(for_page<Proxies>("{}"), R"({"proxies":{}})");
    // An array can stand for this record: its items are the fields in their order, and a field
    // without an item gets its default.
    EXPECT_EQ(for_page<Groups>("[]"), R"({"proxies":[]})");
    EXPECT_EQ(for_page<ProxyDelay>(R"({"message":"x"})"), R"({"delay":0})");
    // The key "a" isn't copied into its entry, whose own name stays empty.
    EXPECT_EQ(for_page<RuleProviders>(R"({"providers":{"a":{}}})"),
              R"({"providers":{"a":{"behavior":"Domain","format":"YamlRule","name":"","ruleCount":0,)"
              R"("type":"Proxy","updatedAt":"","vehicleType":"File"}}})");
    EXPECT_EQ(
        for_page<ProxyProvider>("{}"),
        R"({"name":"","type":"Proxy","vehicleType":"File","proxies":[],"testUrl":"","expectedStatus":"",)"
        R"("updatedAt":null,"subscriptionInfo":null})");
    // The outer array is the record and its first item, [{}], is the list, which makes one rule
    // with nothing but defaults.
    EXPECT_EQ(for_page<Rules>(R"([[{}]])"),
              R"({"rules":[{"type":"Domain","index":0,"payload":"","proxy":"","size":0}]})");
    // Missing connections are null for the page, unlike the missing proxies above, which are an
    // empty object or list.
    EXPECT_EQ(for_page<Connections>("{}"),
              R"({"downloadTotal":0,"uploadTotal":0,"connections":null,"memory":0})");
    EXPECT_EQ(
        for_page<Connection>("{}"),
        R"({"id":"","metadata":{"network":"tcp","type":"HTTP","sourceIP":"","destinationIP":"",)"
        R"("sourceGeoIP":null,"destinationGeoIP":null,"sourceIPASN":"","destinationIPASN":"",)"
        R"("sourcePort":"","destinationPort":"","inboundIP":"","inboundPort":"","inboundName":"",)"
        R"("inboundUser":"","host":"","dnsMode":"normal","uid":0,"process":"","processPath":"",)"
        R"("specialProxy":"","specialRules":"","remoteDestination":"","dscp":0,"sniffHost":""},)"
        R"("upload":0,"download":0,"start":"","chains":[],"providerChains":null,"rule":"","rulePayload":""})");
    // A key without a field comes after those with one, although "x" is first in the reply.
    EXPECT_EQ(for_page<MihomoVersion>(R"({"x":1,"version":"v1"})"), R"({"meta":false,"version":"v1","x":1})");
    // Optional settings in "tun" and "tuicServer" are left out when absent, while "authentication"
    // and the address lists beside them are written as null.
    EXPECT_EQ(
        for_page<BaseConfig>("{}"),
        R"({"port":0,"socksPort":0,"redirPort":0,"tproxyPort":0,"mixedPort":0,)"
        R"("tun":{"enable":false,"device":"","stack":"Mixed","dnsHijack":[],"autoRoute":false,)"
        R"("autoDetectInterface":false,"fileDescriptor":0},)"
        R"("tuicServer":{"enable":false,"listen":"","certificate":"","privateKey":"","echKey":""},)"
        R"("ssConfig":"","vmessConfig":"","authentication":null,"skipAuthPrefixes":null,)"
        R"("lanAllowedIps":null,"lanDisallowedIps":null,"allowLan":false,"bindAddress":"",)"
        R"("inboundTfo":false,"inboundMptcp":false,"mode":"rule","unifiedDelay":false,"logLevel":"INFO",)"
        R"("ipv6":false,"interfaceName":"","routingMark":0,)"
        R"("geoxUrl":{"geoIp":"","mmdb":"","asn":"","geoSite":""},"geoAutoUpdate":false,)"
        R"("geoUpdateInterval":0,"geodataMode":false,"geodataLoader":"","geositeMatcher":"",)"
        R"("tcpConcurrent":false,"findProcessMode":"Off","sniffing":false,"globalUa":"",)"
        R"("etagSupport":false,"keepAliveInterval":0,"keepAliveIdle":0,"disableKeepAlive":false})");
}

TEST(Records, OnlyThePageGetsTheNodesOfGeneratedProviders) {
    // Generic, as the two calls pass different types. Nothing separates the parts: "a:1u " is the
    // provider a with the node 1 and the test URL u.
    auto nodes = [](auto const& providers) {
        std::string names;
        for (auto const& [provider, record] : providers->providers) {
            names += provider.str() + ":";
            for (auto const& proxy : record.proxies) names += proxy.name.str();
            names += record.test_url.str() + " ";
        }
        return names;
    };
    // The history inside b's node is there so that leaving out the nodes means skipping nested
    // values before "testUrl" is reached.
    constexpr auto reply = R"({"providers":{
        "a":{"vehicleType":"HTTP","proxies":[{"name":"1"}],"testUrl":"u"},
        "b":{"vehicleType":"Compatible","proxies":[{"name":"2","history":[{}]}],"testUrl":"v"}}})";
    EXPECT_EQ(nodes(read_json<ProxyProviders>(reply)), "a:1u b:2v ");
    // Compatible providers lose their nodes here, HTTP ones keep them, and both keep their test
    // URL.
    EXPECT_EQ(nodes(read_json<LeanProxyProviders>(reply)), "a:1u b:v ");
}

TEST(Records, TellThePageWhatTheCoreSent) {
    // The null icon is left out, but the empty "now" and the false "hidden" stay, because they
    // were sent. The field is read from "dialer-proxy". In a reply, "dialerProxy" is an unknown
    // key that is passed on at the end, so the output has that name twice, first with "d" and then
    // with "e".
    EXPECT_EQ(
        for_page<Proxy>(
            R"({"all":["a"],"now":"","hidden":false,"icon":null,"type":"selector","dialer-proxy":"d",)"
            R"("routing-mark":-1,"provider-name":"p","dialerProxy":"e"})"),
        R"({"all":["a"],"hidden":false,"now":"","alive":false,"history":[],"extra":{},"name":"",)"
        R"("udp":false,"uot":false,"type":"selector","xudp":false,"tfo":false,"mptcp":false,"smux":false,)"
        R"("interface":"","dialerProxy":"d","routingMark":-1,"providerName":"p","dialerProxy":"e"})");
    // Case counts in keys: "Upload" is known and "total" isn't, so Total stays 0. An empty
    // updatedAt stays empty and doesn't turn into null.
    EXPECT_EQ(
        for_page<ProxyProvider>(R"({"subscriptionInfo":{"Upload":1,"total":2},"updatedAt":""})"),
        R"({"name":"","type":"Proxy","vehicleType":"File","proxies":[],"testUrl":"","expectedStatus":"",)"
        R"("updatedAt":"","subscriptionInfo":{"Upload":1,"Download":0,"Total":0,"Expire":0}})");
    // A null mtu counts as absent. The unknown "dnsHijack" leaves the field of that name empty and
    // follows at the end, with the keys of its object sorted.
    EXPECT_EQ(
        for_page<TunConfig>(
            R"({"auto-redirect-iproute2-fallback-rule-index":5,"mtu":null,"stack":"gVisor",)"
            R"("exclude-dst-port":[65535],"include-android-user":[-5],"dnsHijack":{"b":1,"a":2}})"),
        R"({"enable":false,"device":"","stack":"gVisor","dnsHijack":[],"autoRoute":false,)"
        R"("autoDetectInterface":false,"autoRedirectIproute2FallbackRuleIndex":5,)"
        R"("excludeDstPort":[65535],"includeAndroidUser":[-5],"fileDescriptor":0,"dnsHijack":{"a":2,"b":1}})");
    // The second "a" replaces the first. [true] gives the mux options by position: padding is
    // true, and brutal has no item and is left out.
    EXPECT_EQ(for_page<TuicServer>(
                  R"({"users":{"a":"x","a":"y"},"max-idle-time":-5,"mux-option":[true],"privateKey":"k"})"),
              R"({"enable":false,"listen":"","users":{"a":"y"},"certificate":"","privateKey":"","echKey":"",)"
              R"("maxIdleTime":-5,"muxOption":{"padding":true},"privateKey":"k"})");
}

TEST(Records, RefuseWhatTheCoreCantMean) {
    // Some values lie just past a limit: 65536 is one more than a u16 holds, 256 one more than a
    // u8, and five items one more than subscriptionInfo has fields. Null is refused for "tun",
    // though optional fields accept it.
    std::pair<std::string, std::string> const cases[] = {
        {for_page<BaseConfig>(R"({"mixed-port":65536})"), "invalid value: integer `65536`, expected u16"},
        {for_page<BaseConfig>(R"({"tun":null})"), "invalid type: null, expected struct TunConfig"},
        {for_page<BaseConfig>(R"({"routing-mark":1.5})"),
         "invalid type: floating point `1.5`, expected isize"},
        {for_page<BaseConfig>(R"({"log-level":"warn"})"),
         "unknown variant `warn`, expected one of `DEBUG`, `INFO`, `WARNING`, `ERROR`, `SILENT`, `debug`, "
         "`info`, "
         "`warning`, `error`, `silent`"},
        {for_page<BaseConfig>(R"({"mode":"Rule"})"),
         "unknown variant `Rule`, expected one of `rule`, `global`, `direct`"},
        {for_page<Connections>("[]"), "invalid type: sequence, expected struct Connections"},
        {for_page<Connections>(R"({"connections":[{"metadata":{"dscp":256}}]})"),
         "invalid value: integer `256`, expected u8"},
        {for_page<Proxies>(R"({"proxies":{"a":[]}})"), "invalid type: sequence, expected struct Proxy"},
        {for_page<ProxyProvider>(R"({"subscriptionInfo":[1,2,3,4,5]})"), "trailing characters"},
    };
    // Comparing just the start leaves open what the full text of a failure adds after the problem.
    for (auto const& [answer, problem] : cases) EXPECT_THAT(answer, testing::StartsWith(problem));
}

}  // namespace
}  // namespace tolmo::corelink
