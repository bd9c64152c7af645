// A configuration on its way to the script engine and back: several JSON texts, as engine/protocol.h
// tells. Small pieces cost the engine a third less time than one large text.
#pragma once

#include "base/failure.h"
#include "base/value.h"
#include "brask-tolmo-profile-script/engine/protocol.h"

namespace tolmo {

std::vector<std::string> to_pieces(Mapping const& config);

// All texts become one mapping. Fails if one isn't JSON, or is no object.
Result<Mapping> join_pieces(engine::Texts const& pieces);

}  // namespace tolmo
