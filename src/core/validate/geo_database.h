// Databases that tell the country or the network of an address, in the format "MaxMind DB". The core reads a record only
// when a connection needs it, and ends if it finds there what it doesn't expect.
//
//     if (look_at_geo_database(TRY(read_bytes(file))) == GeoDataState::Damaged) …      // the core must not get this file
#pragma once

#include <string>
#include <string_view>

#include "core/validate/geo_data_files.h"

namespace tolmo {

// Takes no longer than the file's size allows, whatever it holds.
GeoDataState look_at_geo_database(std::string_view file);

// A database that the core takes, and in which it finds no address.
std::string empty_geo_database(std::string_view kind);

}  // namespace tolmo
