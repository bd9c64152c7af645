// Threads: their names, and the pool that runs the program's tasks.
#pragma once

#include <concepts>
#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <source_location>
#include <string>
#include <thread>
#include <vector>

#include "base/wait.h"

namespace tolmo {

// The system keeps 15 characters; thread_name() returns the whole name. Without one, the first
// thread is "main" and others are "unnamed".
void set_thread_name(std::string name);
std::string const& thread_name();

// What to do with an exception that reached the edge of a task. It is a bug or exhausted memory.
// Called on the thread of the task, with the place where the task was started. Until a caller asks
// for these reports, they go to standard error.
using ExceptionReport = std::function<void(std::exception_ptr const& exception, std::source_location task)>;
void report_exceptions_to(ExceptionReport report);
void report_exception(std::exception_ptr const& exception,
                      std::source_location task = std::source_location::current()) noexcept;
std::string exception_text(std::exception_ptr const& exception);

// Runs a task's body; false if an exception ended it, which is reported.
template <std::invocable Body>
bool run_contained(Body&& body, std::source_location task = std::source_location::current()) noexcept {
    try {
        body();
        return true;
    } catch (...) {
        report_exception(std::current_exception(), task);
        return false;
    }
}

// A thread for an endless loop. The destructor ends the loop's Wait and joins
// the thread. Declare it last: then all that the loop uses is still there.
class LoopThread {
public:
    LoopThread(std::string name, std::move_only_function<void(Wait const&)> loop,
               std::source_location started_at = std::source_location::current());
    ~LoopThread();

private:
    Wait ending_;
    std::thread thread_;
};

// Runs tasks on threads of its own: as many as there are tasks at once, so a task may wait.
// Idle threads stay a while for the next task. The destructor waits for all tasks; their
// owners end their waits first.
class ThreadPool {
public:
    explicit ThreadPool(std::string name) : name_(std::move(name)) {}
    ~ThreadPool();
    ThreadPool(ThreadPool const&) = delete;
    ThreadPool& operator=(ThreadPool const&) = delete;

    void run(std::move_only_function<void()> task,
             std::source_location started_at = std::source_location::current());

private:
    struct Task {
        std::move_only_function<void()> run;
        std::source_location started_at;
    };
    void start_thread();
    void work(std::list<std::jthread>::iterator self);

    std::string const name_;
    std::mutex mutex_;
    std::condition_variable wanted_, ended_;
    std::deque<Task> waiting_;
    std::list<std::jthread> working_, finished_;
    std::size_t idle_ = 0;
    std::size_t started_ = 0;
    bool closing_ = false;
};

// The tasks of one service. Its destructor stops and awaits them, so declare it last: then all
// that the tasks use is still there.
class Tasks {
public:
    explicit Tasks(ThreadPool& pool) : pool_(pool) {}
    ~Tasks() { stop(); }

    // The task's Wait ends when the service stops.
    void run(std::move_only_function<void(Wait const&)> task,
             std::source_location started_at = std::source_location::current());
    void stop();

private:
    void count_ended();

    ThreadPool& pool_;
    Wait stopping_;
    std::mutex mutex_;
    std::condition_variable done_;
    std::size_t running_ = 0;
};

// Runs a function as a task and awaits its result elsewhere:
//     auto name = in_background(pool, [] { return slow_look_up(); });
//     …
//     if (auto found = name.get(wait)) …
template <class T>
class Pending {
public:
    // Nothing if the wait ended first; the function goes on in that case.
    std::optional<T> get(Wait const& wait) {
        std::unique_lock lock(state_->mutex);
        if (!wait_until(state_->changed, lock, wait, [&] { return state_->finished; })) return std::nullopt;
        if (state_->exception) std::rethrow_exception(state_->exception);
        return std::move(state_->value);
    }

private:
    struct State {
        std::mutex mutex;
        std::condition_variable_any changed;
        bool finished = false;
        std::optional<T> value;
        std::exception_ptr exception;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();

    template <class F>
    friend auto in_background(ThreadPool& pool, F function) -> Pending<std::invoke_result_t<F>>;
};

template <class F>
auto in_background(ThreadPool& pool, F function) -> Pending<std::invoke_result_t<F>> {
    Pending<std::invoke_result_t<F>> pending;
    pool.run([state = pending.state_, function = std::move(function)]() mutable {
        std::optional<std::invoke_result_t<F>> value;
        std::exception_ptr exception;
        try {
            value.emplace(function());
        } catch (...) {
            exception = std::current_exception();
        }
        std::lock_guard guard(state->mutex);
        state->value = std::move(value);
        state->exception = exception;
        state->finished = true;
        state->changed.notify_all();
    });
    return pending;
}

}  // namespace tolmo
