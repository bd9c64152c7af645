// What the program knows about itself from the start. Built once, and never changed.
#pragma once

#include "context/grants.h"
#include "context/permissions.h"
#include "context/product.h"

namespace tolmo {

struct AppContext {
    ProductSettings product = product_settings();
    std::map<std::string, PermissionManifest, std::less<>> permissions{{"mihomo", core_api_permissions()}};
    CommandGrantTable grants = command_grants(permissions.at("mihomo"));
};

}  // namespace tolmo
