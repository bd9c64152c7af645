// Checks what `minisign -S` has signed.
#pragma once

#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo::updater {

// Takes the texts of the signature file and the public key file. Succeeds if both signatures in the file,
// over the content and over the trusted comment, are that key's, and returns the comment.
Result<std::string> verify_minisign(std::string_view content, std::string_view signature_file,
                                    std::string_view key_file);

}  // namespace tolmo::updater
