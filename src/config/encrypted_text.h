// How the secrets among the settings are kept in their file: encrypted, with a key that lies beside it
// and is made when it is first needed. Everywhere else they are plain text.
//
//     field<&ITolmo::webdav_password>("webdav_password").omitted().kept_as(encrypted_text),
#pragma once

#include "data/shape.h"

namespace tolmo {

// Base64 of the encrypted JSON text of the value.
Result<std::string> encrypt_field_value(std::string_view value);
// None for an empty text. Fails when the key is another one by now, or the text was changed.
Result<std::optional<std::string>> decrypt_field_value(std::string_view kept);

inline constexpr Keeping encrypted_text{encrypt_field_value, decrypt_field_value};

}  // namespace tolmo
