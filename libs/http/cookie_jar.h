// Cookies that several requests share, in memory only. Requests of any thread may use one jar at once.
//
//     http::CookieJar cookies;
//     TRY(http::send({.url = login, .cookies = &cookies}, wait));
//     TRY(http::send({.url = page, .cookies = &cookies}, wait));     // with what the first reply has set
#pragma once

#include <memory>

namespace tolmo::http {

class Transfer;

class CookieJar {
public:
    CookieJar();
    ~CookieJar();

    // For http::send. The jar must outlive the transfer.
    void attach_to(Transfer& transfer);

private:
    struct Share;
    std::unique_ptr<Share> share_;
};

}  // namespace tolmo::http
