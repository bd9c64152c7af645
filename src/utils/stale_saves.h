// A save that is killed leaves its temporary file, "NAME.tmp-PID-RANDOM", which may hold passwords.
// The copy on which a profile's new text is checked has the profile's extension after that.
#pragma once

namespace tolmo {

// Removes them from the data folder and its "profiles". Only for the only instance, before it saves anything.
void remove_stale_saves();

}  // namespace tolmo
