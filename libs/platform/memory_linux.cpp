#include "platform/memory.h"

#include <malloc.h>

namespace tolmo {

void use_one_heap() { mallopt(M_ARENA_MAX, 1); }

void trim_memory() { malloc_trim(0); }

}  // namespace tolmo
