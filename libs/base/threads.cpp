#include "base/threads.h"

#include <pthread.h>
#include <unistd.h>

#include "base/print_error.h"

namespace tolmo {

namespace {
constexpr auto idle_time = std::chrono::seconds(10);

thread_local std::string own_name;

std::mutex report_mutex;
ExceptionReport exception_report;
}  // namespace

void set_thread_name(std::string name) {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    own_name = std::move(name);
}

std::string const& thread_name() {
    if (own_name.empty()) own_name = gettid() == getpid() ? "main" : "unnamed";
    return own_name;
}

void report_exceptions_to(ExceptionReport report) {
    std::lock_guard guard(report_mutex);
    exception_report = std::move(report);
}

void report_exception(std::exception_ptr const& exception, std::source_location task) noexcept {
    try {
        std::unique_lock lock(report_mutex);
        auto report = exception_report;
        lock.unlock();
        if (report)
            report(exception, task);
        else
            print_error("{}:{}: the task ended with an exception: {}\n", task.file_name(), task.line(),
                        exception_text(exception));
    } catch (...) {
        // The report itself failed, and there is no other place to send it.
    }
}

std::string exception_text(std::exception_ptr const& exception) {
    try {
        std::rethrow_exception(exception);
    } catch (std::exception const& known) {
        return known.what();
    } catch (...) {
        return "Unknown panic payload";
    }
}

LoopThread::LoopThread(std::string name, std::move_only_function<void(Wait const&)> loop,
                       std::source_location started_at)
    : thread_([this, name = std::move(name), loop = std::move(loop), started_at]() mutable {
          set_thread_name(std::move(name));
          run_contained([&] { loop(ending_); }, started_at);
      }) {}

LoopThread::~LoopThread() {
    ending_.stop();
    thread_.join();
}

ThreadPool::~ThreadPool() {
    std::unique_lock lock(mutex_);
    closing_ = true;
    wanted_.notify_all();
    ended_.wait(lock, [&] { return working_.empty(); });
}

void ThreadPool::run(std::move_only_function<void()> task, std::source_location started_at) {
    std::list<std::jthread> finished;  // joined once the lock is free
    std::lock_guard guard(mutex_);
    finished.swap(finished_);
    waiting_.push_back({std::move(task), started_at});
    if (waiting_.size() <= idle_)
        wanted_.notify_one();
    else
        start_thread();
}

void ThreadPool::start_thread() {
    auto self = working_.emplace(working_.end());
    try {
        *self = std::jthread([this, self, name = fmt::format("{}-{}", name_, started_++)] {
            set_thread_name(name);
            work(self);
        });
    } catch (std::system_error const&) {
        // The machine has no more threads: one that is working takes the task later.
        working_.erase(self);
        if (!working_.empty()) return;
        waiting_.pop_back();
        throw;
    }
}

void ThreadPool::work(std::list<std::jthread>::iterator self) {
    std::unique_lock lock(mutex_);
    for (;;) {
        if (waiting_.empty()) {
            if (closing_) break;
            ++idle_;
            auto wanted = wanted_.wait_for(lock, idle_time, [&] { return !waiting_.empty() || closing_; });
            --idle_;
            if (!wanted) break;
            continue;
        }
        auto task = std::move(waiting_.front());
        waiting_.pop_front();
        lock.unlock();
        run_contained(task.run, task.started_at);
        task.run = nullptr;
        lock.lock();
    }
    finished_.splice(finished_.end(), working_, self);
    ended_.notify_all();
}

void Tasks::run(std::move_only_function<void(Wait const&)> task, std::source_location started_at) {
    {
        std::lock_guard guard(mutex_);
        ++running_;
    }
    try {
        pool_.run([this, task = std::move(task), started_at]() mutable {
            run_contained([&] { task(stopping_); }, started_at);
            task = nullptr;
            count_ended();
        });
    } catch (...) {
        count_ended();  // no thread could be started
        throw;
    }
}

void Tasks::count_ended() {
    std::lock_guard guard(mutex_);
    --running_;
    done_.notify_all();
}

void Tasks::stop() {
    stopping_.stop();
    std::unique_lock lock(mutex_);
    done_.wait(lock, [&] { return running_ == 0; });
}

}  // namespace tolmo
