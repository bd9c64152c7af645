// One failure out of two: of an operation, and of undoing what it had done by then.
//
//     auto const undone = undo();
//     return undone ? changed.failure() : attach_rollback_failure(changed.failure(), undone.failure());
#pragma once

#include "base/failure.h"

namespace tolmo {

// Its text includes both. If one of them is about the system proxy, it can still be found in
// the result by its type, since the page shows such failures in their own way.
Failure attach_rollback_failure(Failure const& earlier, Failure const& rollback);

}  // namespace tolmo
