// Digests of contents.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace tolmo {

// SHA-256 as 64 lowercase hexadecimal digits.
std::string sha256_hex(std::string_view bytes);

// SHA-256 of a content that comes in pieces.
class Sha256 {
public:
    Sha256();
    void add(std::string_view bytes);
    std::string finish_hex();  // to be called once

private:
    std::shared_ptr<void> context_;
};

}  // namespace tolmo
