/*
 * Asks the core for its dashboard page and, if only a folder listing comes back, has the core
 * download the page. on_core_loaded() merely sets the watch, which then does the asking in run().
 */
#include "core/manager/dashboard_download.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-runtime-bundle/dashboard.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "corelink/mihomo.h"
#include "http/encoding.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

// Without a page, the core lists the folder's files.
Result<bool> is_missing_page(corelink::Mihomo const& core, std::string_view name, Wait const& wait) {
    // The name is encoded, so that a space or a slash in it can't change the path.
    auto const path = name.empty() ? "/ui/" : fmt::format("/ui/{}/", http::percent_encode(name));
    auto const reply = TRY(http::send(TRY(build_request(core.config(), "GET", path)), Wait(wait, 5s)));
    // Only a listing that names the mark in quotes counts as a missing page. Another status, such
    // as 404, leads to no download.
    return reply.status == 200 && reply.body.contains(fmt::format("\"{}\"", dashboard_mark));
}

}  // namespace

DashboardDownload::DashboardDownload(Needs needs)
    : needs_(needs),
      watch_(
          "dashboard-download", [this](std::monostate, Wait const& current) { run(current); },
          [](std::monostate) { log_error(LogCategory::Core, "the dashboard's download panicked"); }) {}

void DashboardDownload::run(Wait const& current) const {
    auto const runtime = needs_.config.runtime.latest();
    if (!runtime->config || !(*runtime->config)["external-ui"].text()) return;
    auto const* name = (*runtime->config)["external-ui-name"].text();
    auto const is_missing = is_missing_page(needs_.core, name ? name->view() : "", current);
    // A core that couldn't be asked is left alone too: a failure doesn't show that the page is
    // missing.
    if (!is_missing || !*is_missing) return;
    // Until it has taken its whole configuration, the core doesn't know the address yet.
    auto const done = retry({.attempts = 3, .delay = 1s}, current, [&](Attempt&) -> Result<> {
        TRY(needs_.core.ask(corelink::endpoint("upgrade_ui"), {}, current));
        return {};
    });
    // A download that was called off is no failure worth a warning.
    if (!done && !current.ended())
        log_warn(LogCategory::Core, "the dashboard could not be downloaded: {}", done.failure().full());
}

}  // namespace tolmo
