// Signs update packages as a publisher does, with minisign and a new key.
#pragma once

#include <fstream>

#include "base/base64.h"
#include "base/files.h"
#include "tests/support/shell_script.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {

class Publisher {
public:
    Publisher() { sh(folder_.path(), "minisign -G -W -p key.pub -s key"); }

    // Both in Base64, as the build settings and a manifest have them.
    std::string public_key() const { return in_base64("key.pub"); }
    std::string sign(std::string_view package, std::string const& version) const {
        std::ofstream(folder_.path() / "package") << package;
        sh(folder_.path(), "minisign -S -s key -m package -t version:" + version);
        return in_base64("package.minisig");
    }

private:
    std::string in_base64(char const* file) const {
        return to_base64(read_bytes(folder_.path() / file).take());
    }

    TemporaryFolder folder_;
};

}  // namespace tolmo
