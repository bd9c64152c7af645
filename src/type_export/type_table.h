// What the compiler can't tell about a named type: one row each. A type without a row is keyed by its C++ name.
//
//     type_row("tolmo::ITolmo").key();     // "app_lib::config::tolmo::ITolmo"
#pragma once

#include "type_export/description.h"

namespace tolmo {

struct TypeRow {
    std::string_view name;  // in C++, without "tolmo::"
    std::string_view module_path;
    DeclaredAt location = {};
    std::string_view case_style = {};  // of an enumeration's texts
    std::string_view doc = {};         // of an enumeration; a record carries its own

    TypeKey key() const;
    void fill_header(NamedTypeDescription& entry) const;
};

// `name` may begin with "tolmo::", and must outlive the row.
TypeRow type_row(std::string_view name);

// The sort key of a command in the exported descriptions.
std::size_t export_position(std::string_view command);

}  // namespace tolmo
