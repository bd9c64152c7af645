// A save that is killed leaves its temporary file, "NAME.tmp-PID-RANDOM", which may hold passwords.
// The copy on which a profile's new text is checked has the profile's extension after that.
#pragma once

namespace tolmo {

// Removes them from the data folder and its "profiles". Only for the only instance, before it saves anything.
// A profile's file that no item of the list names stays: a list that was lost may come back from a copy.
void remove_stale_saves();

}  // namespace tolmo
