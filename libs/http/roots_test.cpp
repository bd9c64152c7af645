/*
 * Reads the built-in roots as PEM until OpenSSL returns no further certificate. An unreadable one
 * ends the loop as well, which can show as a low count.
 */
#include "http/roots.h"

#include <gtest/gtest.h>
#include <openssl/pem.h>

namespace tolmo::http {
namespace {

TEST(BuiltinRoots, CanBeRead) {
    auto const roots = builtin_roots();
    auto* text = BIO_new_mem_buf(roots.data(), static_cast<int>(roots.size()));
    int count = 0;
    while (auto* certificate = PEM_read_bio_X509(text, nullptr, nullptr, nullptr)) {
        X509_free(certificate);
        ++count;
    }
    BIO_free(text);
    EXPECT_GT(count, 50);
}

}  // namespace
}  // namespace tolmo::http
