// Has the core download the page of "external-ui" where it is missing, without holding up anything else
// (brask-tolmo-runtime-bundle/dashboard.h).
//
//     dashboard.on_core_loaded();     // after a start and a reload
#pragma once

#include <variant>

#include "brask-tolmo-task/watch_task.h"

namespace tolmo {

class Config;
namespace corelink {
class Mihomo;
}

class DashboardDownload {
public:
    struct Needs {
        Config const& config;
        corelink::Mihomo const& core;
    };
    explicit DashboardDownload(Needs needs);

    // Never waits.
    void on_core_loaded() { watch_.set(std::monostate()); }

private:
    void run(Wait const& current) const;

    Needs const needs_;
    WatchTask<std::monostate> watch_;
};

}  // namespace tolmo
