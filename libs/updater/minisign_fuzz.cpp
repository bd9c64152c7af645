// The input is laid over a real signature file by XOR, so small inputs are near misses. None may pass for
// another content or another comment.
#include "tests/support/fuzz.h"
#include "updater/minisign.h"

namespace tolmo::fuzz {

using namespace updater;

namespace {

constexpr char key_file[] =
    "untrusted comment: c\nRWTs5G3cKGVtkv5r94DgTz/H9wKVSRwHM/lqI0QwriJ3fa7LixJ5gSTx\n";
// Of the content "package".
constexpr char signature_file[] =
    "untrusted comment: c\n"
    "RUTs5G3cKGVtkmhy2wKiv1MA80ERwCSS0/HWp4Ev8N3wGd+DaA26916drbgBbk+61+TdufjtjpffYf2OT/tRA7r3xCytcK3PyQ8=\n"
    "trusted comment: version:2.6.1\n"
    "04ClJdT6TlIhkfycaU1xw3Ub/oH2CfxXbjh+a3xl/8aXq0lb36Q9JL6W6hw4ag7VOOPJtbOM4mLWX1+g/KRqBg==\n";

}  // namespace

std::vector<std::string> seeds() {
    return {"", std::string(sizeof signature_file, '\0'), signature_file, key_file};
}

void check(std::string_view raw) {
    std::string changed = signature_file;
    changed.resize(std::max(changed.size(), raw.size()));
    for (std::size_t at = 0; at < raw.size(); ++at) changed[at] ^= raw[at];

    auto const comment = verify_minisign("package", changed, key_file);
    expect(comment ? *comment == "version:2.6.1" : !raw.empty(), "wrong verdict:\n" + changed);
    expect(!verify_minisign("packagf", changed, key_file), "passes for another content:\n" + changed);
    expect(!verify_minisign("packagf", raw, key_file) && !verify_minisign("packagf", signature_file, raw),
           "passes for another content");
}

}  // namespace tolmo::fuzz
