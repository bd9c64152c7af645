// Locks for whole changes: held across files, requests and child processes, so they are served
// first come first served and a wait for one can be ended. They are not re-entrant.
//
// A function that may only run under a lock takes a witness of it:
//
//     using LifecycleLock = TaskLock<LockRank::CoreLifecycle>;
//     Result<> stop_core(LifecycleLock::Held const&, Wait const& wait);
//
// Where a class has two versions of a function, the one for callers that hold the lock ends in `_while_locked`.
//
// Builds with the standard library's checks end the program where a thread breaks the order of lock_rank.h.
//
// Short std::mutexes guard plain fields and are never held across anything that can wait.
#pragma once

#include <list>
#include <source_location>
#include <string_view>

#include "base/lock_rank.h"
#include "base/wait.h"

namespace tolmo {

struct LockRequest {
    LockRank rank;
    std::string_view function;  // of TaskLock, whose description has the rank's name
    std::source_location place;
};

// The mechanism without the type; use TaskLock.
class TaskLockBase {
protected:
    bool try_take(LockRequest const& request);
    Result<> take(LockRequest const& request, Wait const& wait);
    void release(LockRank rank);

private:
    struct Waiter {
        bool served = false;
    };
    std::mutex mutex_;
    std::condition_variable_any served_;
    std::list<Waiter*> waiters_;
    bool held_ = false;
};

template <LockRank rank>
class TaskLock : private TaskLockBase {
public:
    // Proof that the caller holds the lock, which its destructor releases. It stays on its thread.
    class Held {
    public:
        Held(Held&& other) noexcept : lock_(std::exchange(other.lock_, nullptr)) {}
        Held& operator=(Held&& other) noexcept {
            std::swap(lock_, other.lock_);
            return *this;
        }
        ~Held() {
            if (lock_) lock_->release(rank);
        }

    private:
        friend TaskLock;
        explicit Held(TaskLock* lock) : lock_(lock) {}
        TaskLock* lock_;
    };

    std::optional<Held> try_lock(std::source_location place = std::source_location::current()) {
        if (!try_take({rank, __PRETTY_FUNCTION__, place})) return std::nullopt;
        return Held(this);
    }
    // Fails only when the wait ends first.
    Result<Held> lock(Wait const& wait, std::source_location place = std::source_location::current()) {
        TRY(take({rank, __PRETTY_FUNCTION__, place}, wait));
        return Held(this);
    }

    TaskLock() = default;
    TaskLock(TaskLock const&) = delete;
    TaskLock& operator=(TaskLock const&) = delete;
};

}  // namespace tolmo
