#include "http/trust_store.h"

#include <map>
#include <mutex>
#include <new>
#include <string_view>

#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>

namespace tolmo::http {

namespace {

X509_STORE* read_store(std::string const& roots) {
    auto* store = X509_STORE_new();
    auto* text = BIO_new_mem_buf(roots.data(), static_cast<int>(roots.size()));
    if (!store || !text) throw std::bad_alloc();
    while (auto* certificate = PEM_read_bio_X509(text, nullptr, nullptr, nullptr)) {
        X509_STORE_add_cert(store, certificate);
        X509_free(certificate);
    }
    ERR_clear_error();  // the end of the text counts as an error
    BIO_free(text);
    X509_STORE_set_flags(store, X509_V_FLAG_PARTIAL_CHAIN);  // as libcurl does for the system's roots
    return store;
}

X509_STORE* store_of(std::string const& roots) {
    static std::mutex mutex;
    static auto& stores = *new std::map<std::string, X509_STORE*>;  // transfers may outlast static objects
    std::lock_guard guard(mutex);
    auto& store = stores[roots];
    if (!store) store = read_store(roots);
    return store;
}

CURLcode use_store(CURL*, void* context, void* store) {
    return SSL_CTX_set1_verify_cert_store(static_cast<SSL_CTX*>(context), store) ? CURLE_OK
                                                                                 : CURLE_OUT_OF_MEMORY;
}

// On a newer system libcurl may use a later OpenSSL than we do, and then neither can read the other's objects.
bool libcurl_has_our_openssl() {
    static bool const has_ours =  // asked once, since curl_version_info isn't thread-safe
        std::string_view(curl_version_info(CURLVERSION_NOW)->ssl_version)
            .starts_with(fmt::format("OpenSSL/{}.", OPENSSL_VERSION_MAJOR));
    return has_ours;
}

}  // namespace

void trust_only(CURL* transfer, std::string const& roots) {
    curl_easy_setopt(transfer, CURLOPT_CAINFO, nullptr);
    curl_easy_setopt(transfer, CURLOPT_CAPATH, nullptr);
    if (!libcurl_has_our_openssl()) {  // libcurl then reads the whole list for each connection
        curl_blob text{const_cast<char*>(roots.data()), roots.size(), CURL_BLOB_COPY};
        curl_easy_setopt(transfer, CURLOPT_CAINFO_BLOB, &text);
        return;
    }
    curl_easy_setopt(transfer, CURLOPT_SSL_CTX_FUNCTION, use_store);
    curl_easy_setopt(transfer, CURLOPT_SSL_CTX_DATA, store_of(roots));
}

}  // namespace tolmo::http
