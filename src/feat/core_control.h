// Whole acts on the core, each under the update guard.
#pragma once

#include "core/manager/core_manager.h"
#include "core/manager/runtime_updater.h"

namespace tolmo {

class CoreControl {
public:
    struct Needs {
        CoreManager& manager;
        RuntimeUpdater& updater;
    };
    explicit CoreControl(Needs needs) : needs_(needs) {}

    Result<> restart_core(Wait const& wait);

private:
    Needs const needs_;
};

}  // namespace tolmo
