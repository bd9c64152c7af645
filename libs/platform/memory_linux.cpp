#include "platform/memory.h"

#include <malloc.h>

namespace tolmo {

void use_one_heap() {
    mallopt(M_ARENA_MAX, 1);
    // By itself malloc would give back the memory of each large answer, and page it in again for the next.
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 128 << 20);
    // Only short pieces are put by for the next of their size: with longer ones among them, a large YAML text
    // takes longer to read.
    mallopt(M_MXFAST, 64);
}

void trim_memory() { malloc_trim(0); }

// By itself malloc raises both limits after the first large piece.
void keep_no_freed_memory() {
    mallopt(M_MMAP_THRESHOLD, 128 << 10);
    mallopt(M_TRIM_THRESHOLD, 1 << 20);
}

}  // namespace tolmo
