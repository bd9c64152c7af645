/*
 * Keeps a libcurl share handle through which transfers use the same cookies, with a mutex for each
 * kind of shared data, as libcurl leaves the locking to its callbacks.
 */
#include "http/cookie_jar.h"

#include <mutex>
#include <new>

#include "http/transfer.h"

namespace tolmo::http {

struct CookieJar::Share {
    CURLSH* handle = curl_share_init();
    // libcurl names the kind of data by a number, which is the index here.
    std::array<std::mutex, CURL_LOCK_DATA_LAST> mutexes;

    static void lock(CURL*, curl_lock_data data, curl_lock_access, void* self) {
        static_cast<Share*>(self)->mutexes[data].lock();
    }
    static void unlock(CURL*, curl_lock_data data, void* self) {
        static_cast<Share*>(self)->mutexes[data].unlock();
    }
};

CookieJar::CookieJar() : share_(std::make_unique<Share>()) {
    if (!share_->handle) throw std::bad_alloc();
    curl_share_setopt(share_->handle, CURLSHOPT_USERDATA, share_.get());
    curl_share_setopt(share_->handle, CURLSHOPT_LOCKFUNC, &Share::lock);
    curl_share_setopt(share_->handle, CURLSHOPT_UNLOCKFUNC, &Share::unlock);
    curl_share_setopt(share_->handle, CURLSHOPT_SHARE, CURL_LOCK_DATA_COOKIE);
}

// libcurl still takes a lock during the cleanup, which works because `share_` with its mutexes is
// destroyed only after this body.
CookieJar::~CookieJar() { curl_share_cleanup(share_->handle); }

void CookieJar::attach_to(Transfer& transfer) {
    transfer.set(CURLOPT_SHARE, share_->handle);
    transfer.set(CURLOPT_COOKIEFILE, "");  // turns cookies on, without a file
}

}  // namespace tolmo::http
