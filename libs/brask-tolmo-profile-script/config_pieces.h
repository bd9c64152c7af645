// Splits a configuration for the script engine and joins the result; see engine/protocol.h. Small
// pieces cost the engine a third less time than one large text.
#pragma once

#include "base/failure.h"
#include "brask-tolmo-profile-script/engine/protocol.h"
#include "data/value.h"

namespace tolmo {

// At least one.
std::vector<Mapping> cut_into_pieces(Mapping const& config);

// The pieces that came back as one mapping again. Fails if one isn't JSON, or is no object.
Result<Mapping> join_pieces(engine::Texts const& received, std::vector<Mapping> const& sent);

}  // namespace tolmo
