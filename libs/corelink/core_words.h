// What the core's words stand for. This is the one place that knows them.
//
//     return fail("{}", output).with(fault_in(output));
#pragma once

#include <string_view>
#include <vector>

#include "brask-tolmo-faults/fault.h"

namespace tolmo::corelink {

// For all that the core has printed. It prints its progress first, and errors that it can live with: the last one counts,
// or why it crashed. That stands in the value "said", if there is one.
Fault fault_in(std::string_view output, FaultKind otherwise = FaultKind::CoreRejected);

// The fault of a core that has ended. A core that can't run at all says why in no log line: "This program can only be run on
// AMD64 processors with v3 microarchitecture support."
Fault fault_in_last_words(std::string_view output);

// Of what a check has printed to its standard error: some builds exit with 0 even after a fatal error.
bool reports_failure(std::string_view errors);
// Why the core crashed, as it does over a group's broken "filter": its standard output ends before that.
std::string_view crash_reason(std::string_view errors);

// Where the text that the core was to read is no YAML, or has a value of a wrong type. Takes what a fault has as "said":
// other errors quote names, which may look the same.
std::optional<std::size_t> line_in(std::string_view said);

// Whether a message of the feed "/logs" is about a list that the core has downloaded, or tried to.
bool is_about_provider(std::string_view log_message);

// Why the core could not load a list of nodes ("proxy") or rules ("rule") the last time, from the lines that it has printed.
// Empty if none says so.
std::string provider_failure_in(std::vector<std::string> const& lines, std::string_view kind,
                                std::string_view provider);

// Which node the core refuses, counted from 0: "proxy 12: …". Takes what a fault has as "said", too, and holds only for a
// configuration without names that may look the same.
std::optional<std::size_t> refused_node_in(std::string_view said);

// Whether the core refuses to replace itself because there is no newer one.
bool is_newest_already(std::string_view answer);

}  // namespace tolmo::corelink
