// Why the desktop's proxy setting isn't as the user wants it. The page knows the kinds by their
// codes, so this is found in a failure however deep it lies.
//
//     return SystemProxyError{SystemProxyErrorKind::GuardStopped, reason};
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "data/record.h"

namespace tolmo {

enum class SystemProxyErrorKind : std::uint8_t {
    PrivilegeRequired,
    DirectFallback,
    SidecarWhileServiceReady,
    GuardStopped,
    CoreNotReady,
    SystemCallFailed,
};

struct SystemProxyError {
    SystemProxyErrorKind kind;
    std::string detail{};  // of DirectFallback and GuardStopped

    std::string_view code() const { return row().code; }
    std::string message() const { return fmt::format(fmt::runtime(row().text), detail); }

    friend DebugForm debug_form(SystemProxyError const& error) {
        auto const& row = error.row();
        return row.text.contains("{}") ? DebugForm(row.name).with("detail", error.detail)
                                       : DebugForm(row.name);
    }

private:
    struct Row {
        std::string_view name;
        std::string_view code;
        std::string_view text;
    };
    Row const& row() const {
        static constexpr std::array<Row, 6> rows{{
            {"PrivilegeRequired", "SYSPROXY_PRIVILEGE_REQUIRED",
             "system proxy write requires elevated privileges"},
            {"DirectFallback", "SYSPROXY_DIRECT_FALLBACK", "system proxy failed and fell back to direct: {}"},
            {"SidecarWhileServiceReady", "SYSPROXY_SIDECAR_WHILE_SERVICE_READY",
             "system proxy write was refused locally while the service was ready"},
            {"GuardStopped", "SYSPROXY_GUARD_STOPPED",
             "system proxy guard stopped after repeated failures: {}"},
            {"CoreNotReady", "SYSPROXY_CORE_NOT_READY",
             "the core is not ready, so the system proxy was not enabled"},
            {"SystemCallFailed", "SYSPROXY_SYSTEM_CALL_FAILED",
             "a Windows system call failed while writing the system proxy"},
        }};
        return rows[static_cast<std::size_t>(kind)];
    }
};

// Marks the failure of a change that went half through; it lies above the failure itself.
struct SystemProxyPartlyApplied {
    std::string message() const {
        return "the system proxy was left partly applied; turning it off was attempted";
    }
};

}  // namespace tolmo
