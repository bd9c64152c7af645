// The requests that a second start sends to the running instance's local server.
#pragma once

#include <string_view>

namespace tolmo::hand_off {

inline constexpr std::string_view show_window_path = "/commands/visible";
inline constexpr std::string_view open_link_path = "/commands/scheme";
inline constexpr std::string_view link_key = "param";

inline constexpr auto token_header = "x-instance-token";
// Optional, and the same in all attempts of one start. An attempt that timed out may still be served, and
// its link must not be imported again.
inline constexpr auto start_id_header = "x-instance-start";
// The second start's program, percent-encoded. If it lies in another folder, the running instance gives way to it.
inline constexpr auto program_header = "x-instance-program";
// Optional: what the second start was given by the desktop, see Shell::accept_activation().
inline constexpr auto activation_header = "x-instance-activation";

}  // namespace tolmo::hand_off
