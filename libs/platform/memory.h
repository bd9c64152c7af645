// Keeps the program small while it sits in the tray.
//
//     use_one_heap();     // once, at the start
//     trim_memory();      // some seconds after something large was freed
#pragma once

namespace tolmo {

// Otherwise every thread that once built a large configuration keeps a heap of that size. Freed
// memory mostly stays in the one heap until trim_memory().
void use_one_heap();

// Returns freed memory to the system. Takes a few milliseconds.
void trim_memory();

// For a process that seldom needs much: each large piece goes back to the system as soon as it is freed.
void keep_no_freed_memory();

}  // namespace tolmo
