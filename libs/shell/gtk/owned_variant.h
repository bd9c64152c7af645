// A GVariant that is released with its owner:
//
//     OwnedVariant const text(g_variant_get_child_value(tuple, 0));
//     OwnedVariant const made(g_variant_ref_sink(g_variant_new_string("…")));     a new one is floating
//
// GDBus takes a floating value over. Other functions don't, and it leaks unless it has an owner.
#pragma once

#include <memory>

#include <glib.h>

namespace tolmo {

struct UnrefVariant {
    void operator()(GVariant* value) const { g_variant_unref(value); }
};
using OwnedVariant = std::unique_ptr<GVariant, UnrefVariant>;

}  // namespace tolmo
