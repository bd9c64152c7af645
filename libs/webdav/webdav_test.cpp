// Servers that misbehave. A real one is in tests/webdav_backup_test.cpp.
#include <gmock/gmock.h>

#include "http/server.h"
#include "webdav/client.h"

namespace tolmo::webdav {
namespace {

using namespace std::chrono_literals;
using http::Answer;
using http::Incoming;
using testing::HasSubstr;

// The first propstat has status 404 and no properties, so a reader has to go on to the second,
// whose status the caller chooses. The href goes in unescaped, which lets a test put entities and
// CDATA into it.
std::string entry(std::string_view href, std::string_view properties, int status = 200) {
    return fmt::format(
        "<response><href>{}</href><propstat><prop/><status>HTTP/1.1 404 Not Found</status></propstat>"
        "<propstat><prop>{}</prop><status>HTTP/1.1 {} X</status></propstat></response>",
        href, properties, status);
}
std::string dated(std::string_view date) {
    return fmt::format("<getlastmodified>{}</getlastmodified>", date);
}
// The default namespace turns names without a prefix into DAV: names.
std::string multistatus(std::string const& entries) {
    return "<multistatus xmlns='DAV:'>" + entries + "</multistatus>";
}

std::string const some_date = dated("Sun, 06 Nov 1994 08:49:37 GMT");

TEST(Listing, HoldsTheFilesWithTheirDates) {
    // The declared encoding is that of the bytes before they were decoded.
    auto files = read_listing(
        "<?xml version='1.0' encoding='GB2312'?>" +
        multistatus(entry("/d/", "<resourcetype><collection/></resourcetype>") +
                    entry("/d/a%20香&amp;<![CDATA[&]]>.zip", some_date) +
                    entry("/d/2", dated("Sun, 06 Nov 1994 08:49:37 +0000")) +
                    entry("/d/3", dated("Sunday, 06-Nov-94 08:49:37 GMT")) +
                    entry("/d/4",
                          "<x:getlastmodified xmlns:x='DAV:'>Sun Nov  6 08:49:37 1994</x:getlastmodified>"
                          "<resourcetype><collection xmlns='other'/></resourcetype>")));
    ASSERT_TRUE(files) << files.failure().full();
    // Five entries go in, and /d/ drops out as a folder. /d/4 stays because its collection element
    // belongs to another namespace, while its date counts because the prefix x is bound to DAV:.
    ASSERT_EQ(files->size(), 4);
    // The percent escape stays as it is; the entity and the CDATA section become one ampersand
    // each.
    EXPECT_EQ(files->front().href, "/d/a%20香&&.zip");
    // The dates spell one instant in four ways: 784111777 seconds after the start of 1970.
    for (auto const& file : *files) EXPECT_EQ(file.last_modified.time_since_epoch(), 784111777s) << file.href;
}

TEST(Listing, FailsAsAWhole) {
    // The loop runs 250,000 times, since each round adds four bytes to `comments`. `starts` and
    // `ends` together are well-formed XML with that many nested elements, so it's the limit on
    // depth that refuses them.
    std::string comments, starts, ends;
    while (comments.size() < 1'000'000) comments += "<!--", starts += "<a>", ends += "</a>";
    for (auto const& [xml, why] : std::vector<std::pair<std::string, std::string>>{
             {"", "not an XML document"},
             {"<multistatus xmlns='DAV:'>", "not an XML document"},
             {comments, "not an XML document"},       // once took minutes to parse
             {starts + ends, "not an XML document"},  // nested too deeply
             {"<multistatus xmlns='other'/>", "not a multistatus"},
             {multistatus(entry("/a", "")), "no valid date"},
             {multistatus(entry("/a", dated("1994-11-06T08:49:37Z"))), "no valid date"},
             {multistatus(entry("/a", some_date, 403)), "no properties"},
             {"<!DOCTYPE m [<!ENTITY e 'x'>]>" + multistatus(entry("/&e;", some_date)), "entities"},
             {"<!DOCTYPE m [<!ENTITY e SYSTEM '/etc/passwd'>]>" + multistatus(entry("/&e;", some_date)),
              "entities"},
         }) {
        auto files = read_listing(xml);
        ASSERT_FALSE(files) << xml;
        EXPECT_THAT(files.failure().full(), HasSubstr(why)) << xml;
    }
}

struct ServedClient {
    explicit ServedClient(std::function<Answer(Incoming const&)> answer)
        : server(*http::Listener::tcp("127.0.0.1", 0),
                 [=](Incoming const& request, Wait const&) { return answer(request); }) {}
    // Declared before the client, whose address needs the server's port.
    http::Server server;
    Client client{{fmt::format("http://127.0.0.1:{}/dav", server.port()), "me", "pass", "agent"}};
};

TEST(WebDavClient, SendsEncodedNamesWithTheLogin) {
    std::vector<Incoming> seen;
    // One empty multistatus document serves both operations: it holds no failed status for
    // remove() and no files for list().
    ServedClient dav(
        [&](Incoming const& request) { return seen.push_back(request), Answer{207, {}, multistatus("")}; });
    ASSERT_TRUE(dav.client.remove("d/a 香#1?.zip", Wait()));
    ASSERT_TRUE(dav.client.list("d/", Wait()));
    EXPECT_FALSE(dav.client.remove("d/..", Wait()));

    // Two requests for three calls: the path with ".." is refused before anything is sent.
    ASSERT_EQ(seen.size(), 2);
    EXPECT_EQ(seen[0].target, "/dav/d/a%20%E9%A6%99%231%3F.zip");
    EXPECT_EQ(*find(seen[0].headers, "Authorization"), "Basic bWU6cGFzcw==");
    // The final slash of the folder's path has to survive the splitting and encoding.
    EXPECT_EQ(seen[1].target, "/dav/d/");
    EXPECT_EQ(seen[1].body.size(), 143);
}

TEST(WebDavClient, CreatesAFolderAlsoWhereItsNameNeedsAFinalSlash) {
    ServedClient dav([](Incoming const& request) -> Answer {
        // The first MKCOL goes to /dav/d and gets 409, the second to /dav/d/ and gets 201.
        return {.status = request.target.ends_with('/') ? 201 : 409};
    });
    EXPECT_TRUE(dav.client.make_folder("d", Wait()));
}

TEST(WebDavClient, FollowsFourRedirectsWithTheWholeBody) {
    std::string stored;
    ServedClient dav([&](Incoming const& request) -> Answer {
        auto left = request.target.back() - '0';
        // The location is relative, so /dav/4 leads to /dav/3 and so on down to /dav/0, which
        // stores the body after four redirects.
        if (left > 0) return {.status = 302, .headers = {{"Location", std::to_string(left - 1)}}};
        stored = request.body;
        return {.status = 201};
    });
    ASSERT_TRUE(dav.client.upload("4", "whole", Wait()));
    EXPECT_EQ(stored, "whole");
    // Starting at 5 would take a fifth redirect, one more than the client follows.
    EXPECT_EQ(dav.client.upload("5", "whole", Wait()).failure().message(), "重定向次数过多");
}

TEST(WebDavClient, ReportsRefusals) {
    Answer answer{
        403,
        {},
        "<d:error xmlns:d='DAV:' xmlns:s='s'><s:exception>E</s:exception><s:message>M</s:message></d:error>"};
    // Captured by reference, so the assignment to `answer` further down changes what the server
    // sends.
    ServedClient dav([&](Incoming const&) { return answer; });
    EXPECT_EQ(dav.client.make_folder("d", Wait()).failure().message(),
              "the server answered with status 403: E: M");
    // Records a test failure if a piece of the error page reaches the sink.
    auto never = [](std::string_view) { return ADD_FAILURE(), Result<>(); };
    EXPECT_EQ(dav.client.download("a", never, 1000, Wait()).failure().find<Refused>()->status, 403);

    // The outer status is a success, and the 423 stands in the response itself rather than in a
    // propstat, so the client finds it only by reading the body.
    answer = {
        207, {}, multistatus("<response><href>/a</href><status>HTTP/1.1 423 Locked</status></response>")};
    EXPECT_THAT(dav.client.remove("a", Wait()).failure().message(), HasSubstr("423"));
}

}  // namespace
}  // namespace tolmo::webdav
