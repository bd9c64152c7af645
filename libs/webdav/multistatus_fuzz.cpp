// Whatever a server answers, the texts taken from it are UTF-8, and its dates are in range.
// Begin with a real listing: libxml2's code gives the fuzzer no guidance.
#include "base/utf8.h"
#include "tests/support/fuzz.h"
#include "webdav/multistatus.h"

extern "C" int LLVMFuzzerTestOneInput(char const* data, std::size_t size) {
    using namespace tolmo;
    using namespace std::chrono;
    auto const xml = repair_utf8({data, size});  // as the client decodes it
    auto const files = webdav::read_listing(xml).value_or({});
    for (auto const& file : files) {
        expect(!file.href.empty() && !find_invalid_utf8(file.href), "bad href: " + file.href);
        // A day or a second too many carries over.
        auto const date = year_month_day(floor<days>(file.last_modified));
        expect(date.year() >= -1y && date.year() <= 10000y, "bad date for " + file.href);
    }
    auto const failed = webdav::find_failed_status(xml).value_or({});
    expect(!failed || *failed / 100 != 2, "a success counts as a failure");
    auto const error = webdav::read_error_document(xml);
    expect(!find_invalid_utf8(error.exception + error.message), "bad message: " + error.message);
    return 0;
}
