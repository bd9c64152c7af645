// One libcurl transfer, run so that it ends with its `Wait`. Only for this library's own sources.
#pragma once

#include <array>
#include <string>

#include <curl/curl.h>

#include "http/client.h"

namespace tolmo::http {

class Transfer {
public:
    // `socket` is the socket file that takes the place of the URL's host, if not empty.
    Transfer(std::string const& url, std::string socket);
    ~Transfer();
    Transfer(Transfer const&) = delete;
    Transfer& operator=(Transfer const&) = delete;

    template <class T>
    void set(CURLoption option, T value) {
        curl_easy_setopt(easy_, option, value);
    }
    template <class T>
    T get(CURLINFO info) const {
        T value{};
        curl_easy_getinfo(easy_, info, &value);
        return value;
    }
    CURL* handle() const { return easy_; }
    void set_tls(Tls const& tls);

    Result<> run(Wait const& wait);

private:
    std::optional<CURLcode> perform(Wait const& wait);
    bool found_full_queue(CURLcode code) const;
    Failure failure(CURLcode code) const;

    std::string const socket_;
    std::array<char, CURL_ERROR_SIZE> error_{};
    CURLM* multi_;
    CURL* easy_;
};

}  // namespace tolmo::http
