// The XML documents with which a WebDAV server answers (RFC 4918). Elements are matched by namespace.
// A document that declares entities is refused, so none is ever expanded or fetched.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "base/failure.h"

namespace tolmo::webdav {

struct File {
    std::string href;  // as the server wrote it: still percent-encoded
    std::chrono::sys_seconds last_modified;
};

// The files in the answer to a PROPFIND, in its order and without the folders. The text is UTF-8.
Result<std::vector<File>> read_listing(std::string_view xml);

// The first status outside 2xx in a multistatus document, if there is one.
Result<std::optional<int>> find_failed_status(std::string_view xml);

// What the "exception" and "message" elements of an error document say; empty for any other text.
struct ErrorDocument {
    std::string exception, message;
};
ErrorDocument read_error_document(std::string_view xml);

}  // namespace tolmo::webdav
