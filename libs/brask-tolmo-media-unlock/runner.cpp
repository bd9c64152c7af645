/*
 * Runs the checks in the table of services, one by name or all of them on a thread pool, and
 * stamps each verdict with the service's name and the local time. Both ways go through
 * run_unlock_check(), which sets the deadline. In check_all() the workers share the table through
 * an atomic counter, and one mutex guards both the callback and the list of results.
 */
#include "brask-tolmo-media-unlock/runner.h"

#include <fmt/chrono.h>

#include "base/unix_time.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-media-unlock/checks.h"

namespace tolmo::media_unlock {

namespace {

constexpr std::chrono::seconds check_deadline{15};
constexpr int max_concurrent_checks = 4;

struct Service {
    std::string_view name;
    Check* check;
};
// The names serve as keys: check_item() compares them exactly, and pending_items() hands them out
// in this order.
constexpr Service services[] = {
    {"哔哩哔哩大陆", check_bilibili_mainland},
    {"哔哩哔哩港澳台", check_bilibili_hk_mo_tw},
    {"ChatGPT Web", check_chatgpt},
    {"Claude", check_claude},
    {"Gemini", check_gemini},
    {"Muse AI", check_muse_ai},
    {"YouTube Premium", check_youtube_premium},
    {"Bahamut Anime", check_bahamut_anime},
    {"Netflix", check_netflix},
    {"Disney+", check_disney_plus},
    {"Prime Video", check_prime_video},
    {"Spotify", check_spotify},
    {"TikTok", check_tiktok},
};

std::string current_check_time() { return fmt::format("{:%Y-%m-%d %H:%M:%S}", local_time()); }

UnlockItem run_unlock_check(Service const& service, CheckClient& client, Wait const& wait) {
    Wait limited(wait, check_deadline);
    auto verdict = service.check(client, limited);
    // Tested after the check has returned, so it replaces even a "Yes" and its region once the
    // time is up.
    if (limited.ended()) verdict = {"Failed"};  // a check takes an ended request for a service's refusal
    return {std::string(service.name), std::move(verdict.status), std::move(verdict.region),
            current_check_time()};
}

}  // namespace

std::vector<UnlockItem> pending_items() {
    std::vector<UnlockItem> items;
    for (auto const& service : services) items.push_back({std::string(service.name), "Pending"});
    return items;
}

Result<UnlockItem> check_item(CheckClient& client, std::string_view name, Wait const& wait) {
    auto const* service = std::ranges::find(services, name, &Service::name);
    if (service == std::end(services)) return fail("未知的流媒体检测项目: {}", name);
    return run_unlock_check(*service, client, wait);
}

std::vector<UnlockItem> check_all(CheckClient& client, ThreadPool& pool,
                                  std::function<void(UnlockItem const&)> const& on_complete,
                                  Wait const& wait) {
    std::atomic<std::size_t> next = 0;
    std::mutex mutex;
    std::vector<UnlockItem> finished;
    auto work = [&](Wait const&) {
        // Each worker takes the next index until the table is used up: four workers begin with 0
        // to 3, and the first to finish takes 4. The increment is atomic, so no service is checked
        // twice.
        for (std::size_t kind; (kind = next++) < std::size(services);) {
            // Caught inside the loop, an exception costs one service its item, and the worker goes
            // on with the next.
            try {
                auto item = run_unlock_check(services[kind], client, wait);
                // Taken after the check, so checks overlap but callbacks don't. A slow callback
                // holds up the other workers.
                std::lock_guard guard(mutex);
                on_complete(item);
                finished.push_back(std::move(item));
            } catch (...) {
                log_error(LogCategory::Network, "任务执行失败: {}", exception_text(std::current_exception()));
            }
        }
    };
    Tasks workers(pool);
    for (int started = 0; started < max_concurrent_checks; ++started) workers.run(work);
    workers.stop();  // waits for them; only `wait` ends their checks
    return finished;
}

}  // namespace tolmo::media_unlock
