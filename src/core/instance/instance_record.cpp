#include "core/instance/instance_record.h"

#include "base/files.h"
#include "base/system_error.h"
#include "core/owner_identity/private_files.h"

namespace tolmo {

Result<InstanceRecord> read_instance_record(std::filesystem::path const& file) {
    auto opened = TRY(open_private_user_file(file));
    std::string text(4096, '\0');  // a record has about 90 bytes
    auto size = read(opened.get(), text.data(), text.size());
    if (size < 0) return SystemError();
    text.resize(size);
    return read_json<InstanceRecord>(text);
}

Result<> write_instance_record(std::filesystem::path const& file, InstanceRecord const& record) {
    // A save keeps the permissions of the file that it replaces, and can't replace a folder.
    std::error_code ignored;
    if (!open_private_user_file(file)) std::filesystem::remove(file, ignored);
    return save_file_atomically(file, write_json(record)).context("failed to replace singleton record");
}

}  // namespace tolmo
