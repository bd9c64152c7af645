// Every event that the page can receive: a field's key is the event's name, and its type is the payload.
#pragma once

#include "brask-tolmo-faults/fault.h"
#include "core/notify/notice_status.h"
#include "core/run_state_view.h"

namespace tolmo {

// Goes out as a list, without keys, so the order in `fields` is part of what the page relies on:
// status, message, fault. The fault is last, so leaving it out doesn't move the others.
struct NoticePayload {
    NoticeStatus status;
    std::string message;
    std::optional<Fault> fault = {};

    // Compares the fault too: the same status and message with another fault is a different
    // notice.
    bool operator==(NoticePayload const&) const = default;
    static constexpr Rules rules{.as_list = true};
    static constexpr auto fields =
        std::array{field<&NoticePayload::status>(), field<&NoticePayload::message>(),
                   field<&NoticePayload::fault>().omitted()};
};

// Unlike the bare uid of `profile_changed`, this one is wrapped in an object with the key "uid".
struct ProfileUpdatePayload {
    std::string uid;
    static constexpr auto fields = std::array{field<&ProfileUpdatePayload::uid>()};
};

// What would end the page, by the command that it calls once the user agrees.
enum class Leaving : std::uint8_t { exit_app, restart_app, entry_lightweight_mode };
// The enumerators' own names are the words that the page gets, hence their spelling. Renaming one
// changes the command that the page would call.
constexpr auto words(Leaving) { return words_as_named<Leaving>(); }

// Serves as a table of events. A new one needs a member for its type and an entry in `fields` for
// its name; the array takes its size from its entries, so a forgotten entry isn't noticed there.
struct TolmoEventPayloads {
    // The type std::monostate holds no data: such an event only says that something changed, and
    // the page has to fetch the rest itself.
    std::monostate refresh_brask, refresh_tolmo, refresh_profiles, refresh_proxy;
    NoticePayload notice;
    std::string profile_changed, timer_updated;  // a profile's uid
    ProfileUpdatePayload profile_started, profile_completed;
    // Carries the whole state, unlike the failures below, which are only announced.
    RunStateView run_state;
    std::monostate pending_failures;
    std::monostate link_question;
    Leaving leave_wanted;
    std::monostate group_picked;

    static constexpr auto fields = std::array{
        field<&TolmoEventPayloads::refresh_brask>().key("tolmo://refresh-brask-config"),
        field<&TolmoEventPayloads::refresh_tolmo>().key("tolmo://refresh-tolmo-config"),
        field<&TolmoEventPayloads::refresh_profiles>().key("tolmo://refresh-profiles"),
        field<&TolmoEventPayloads::refresh_proxy>().key("tolmo://refresh-proxy-config"),
        field<&TolmoEventPayloads::notice>().key("tolmo://notice-message"),
        field<&TolmoEventPayloads::profile_changed>().key("profile-changed"),
        field<&TolmoEventPayloads::timer_updated>().key("tolmo://timer-updated"),
        field<&TolmoEventPayloads::profile_started>().key("profile-update-started"),
        field<&TolmoEventPayloads::profile_completed>().key("profile-update-completed"),
        field<&TolmoEventPayloads::run_state>().key("tolmo://run-state-changed"),
        field<&TolmoEventPayloads::pending_failures>().key("tolmo://pending-failures-changed"),
        field<&TolmoEventPayloads::link_question>().key("tolmo://link-question-changed"),
        field<&TolmoEventPayloads::leave_wanted>().key("tolmo://leave-wanted"),
        field<&TolmoEventPayloads::group_picked>().key("tolmo://group-picked"),
    };
};

}  // namespace tolmo
