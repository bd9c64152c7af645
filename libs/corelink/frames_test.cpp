/*
 * Checks with literal messages what the page gets for readable, unreadable and oddly shaped input.
 */
#include "corelink/frames.h"

#include <gtest/gtest.h>

namespace tolmo::corelink {
namespace {

TEST(Frames, ReachThePageAsJson) {
    // Space after the value is allowed, and the text isn't trimmed.
    for (auto json : {"{\"a\":1}", "{\"a\":1} \r\n", "5"}) EXPECT_EQ(json_body_or_string(json), json);
    EXPECT_EQ(json_body_or_string(""), R"("")");
    EXPECT_EQ(json_body_or_string("{} x\n"), R"("{} x\n")");
    // Nested 128 deep, it no longer passes as JSON and is sent as a string.
    EXPECT_EQ(json_body_or_string(std::string(128, '[') + std::string(128, ']')).front(), '"');
}

TEST(Frames, AreReducedToTheNumberOfConnections) {
    // A record may also come as an array of its fields in order, hence the 2 for "[[{},{}]]". A
    // surplus element, a repeated key or a list of the wrong type makes reading fail, and the
    // message stays as it is.
    std::pair<std::string, std::string> const cases[] = {
        {R"({"connections":[{"x":[1]},5,null],"downloadTotal":1})", R"({"count":3})"},
        {R"({"connections":null})", R"({"count":0})"},
        {"{}", R"({"count":0})"},
        {"[[{},{}]]", R"({"count":2})"},
        {R"({"connections":5})", R"({"connections":5})"},
        {R"({"connections":[],"connections":[]})", R"({"connections":[],"connections":[]})"},
        {"[[],[]]", "[[],[]]"},
        {"busy", R"("busy")"},
    };
    for (auto const& [frame, message] : cases) EXPECT_EQ(*connections_count_body(frame), message);
}

TEST(Frames, OfTheLogHideTheSecretsInAddresses) {
    // The first address holds its "&" as an escape, so it must be decoded before the values are
    // masked. The second keeps its odd space, which shows that it wasn't rewritten.
    std::pair<std::string, std::string> const cases[] = {
        {R"({"type":"error","payload":"Get \"https://a.example/sub?token=x\u0026b=1\": EOF"})",
         R"({"type":"error","payload":"Get \"https://a.example/sub?token=***&b=***\": EOF"})"},
        {R"({"type":"info", "payload":"[TCP] a --> b:443"})",
         R"({"type":"info", "payload":"[TCP] a --> b:443"})"},
        {"http://", R"("http://")"},
    };
    for (auto const& [frame, message] : cases) EXPECT_EQ(*log_line_body(frame), message);
}

}  // namespace
}  // namespace tolmo::corelink
