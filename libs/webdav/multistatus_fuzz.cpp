// Whatever a server answers, the texts taken from it are UTF-8, and its dates are in range.
#include "base/utf8.h"
#include "tests/support/fuzz.h"
#include "webdav/multistatus.h"

namespace tolmo::fuzz {
// The seeds lead to different readers: an error document, a document with an entity, which parse()
// refuses, and listings with the three standard date forms.
std::vector<std::string> seeds() {
    std::vector<std::string> seeds = {
        R"(<d:error xmlns:d="DAV:" xmlns:s="s"><s:exception>a</s:exception><s:message>b</s:message></d:error>)",
        R"(<!DOCTYPE m [<!ENTITY e "x">]><multistatus xmlns="DAV:"><response><href>&e;</href>)"
        "<status>HTTP/1.1 423 Locked</status></response></multistatus>"};
    // These listings hold a dated file and a folder without a date, so both successful ways
    // through read_response() are covered.
    for (auto const* date :
         {"Sun, 06 Nov 1994 08:49:37 GMT", "Sunday, 06-Nov-94 08:49:37 GMT", "Sun Nov  6 08:49:37 1994"})
        seeds.push_back(fmt::format(
            R"(<?xml version="1.0" encoding="utf-8"?><multistatus xmlns="DAV:"><response><href>/d/a%20&amp;</href>)"
            "<propstat><prop><getlastmodified>{}</getlastmodified><getcontentlength>7</getcontentlength></"
            "prop>"
            "<status>HTTP/1.1 200 OK</status></propstat></response><response><href>/d/</href><propstat><prop>"
            "<resourcetype><collection/></resourcetype></prop><status>HTTP/1.1 200 OK</status></propstat>"
            "</response></multistatus>",
            date));
    return seeds;
}

void check(std::string_view input) {
    using namespace std::chrono;
    auto const xml = repair_utf8(input);  // as the client decodes it
    // Refused input gives an empty list and passes: only what is actually taken from a document
    // has to meet the conditions.
    auto const files = webdav::read_listing(xml).value_or({});
    for (auto const& file : files) {
        expect(!file.href.empty() && !find_invalid_utf8(file.href), "bad href: " + file.href);
        // A day or a second too many carries over.
        auto const date = year_month_day(floor<days>(file.last_modified));
        // For example, 31 Dec 9999 23:59:60 becomes the first second of the year 10000.
        expect(date.year() >= -1y && date.year() <= 10000y, "bad date for " + file.href);
    }
    auto const failed = webdav::find_failed_status(xml).value_or({});
    // Dividing by 100 leaves the class, so 207 gives 2. An unreadable status is 0 and rightly
    // counts as a failure.
    expect(!failed || *failed / 100 != 2, "a success counts as a failure");
    auto const error = webdav::read_error_document(xml);
    expect(!find_invalid_utf8(error.exception + error.message), "bad message: " + error.message);
}

}  // namespace tolmo::fuzz
