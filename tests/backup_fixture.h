// What the tests of local and of WebDAV backups share.
#pragma once

#include <map>

#include <gmock/gmock.h>

#include "tests/driven_program.h"
#include "tests/program_home.h"

namespace tolmo {

// Makes `node` the only node of the current profile.
inline void write_profile(ProgramHome const& home, std::string const& node) {
    home.write(
        "profiles.yaml",
        fmt::format("current: L{0}\nitems: [{{uid: L{0}, type: local, name: P, file: L{0}.yaml}}]\n", node));
    home.write("profiles/L" + node + ".yaml",
               fmt::format("proxies: [{{name: {0}, type: socks5, server: a, port: 1}}]\n"
                           "proxy-groups: [{{name: Main, type: select, proxies: [{0}]}}]\n",
                           node));
}

inline Value node_of_running_core(DrivenProgram& program) {
    return program.call("plugin:mihomo|get_proxies")["proxies"]["Main"]["now"];
}

inline std::string detail_of(Value const& rejection) { return rejection["detail"].text()->str(); }

// All that a restore may change, by name.
inline std::map<std::string, std::string> documents_in(ProgramHome const& home) {
    std::map<std::string, std::string> documents;
    for (auto const* name : {"config.yaml", "tolmo.yaml", "profiles.yaml", "dns_config.yaml"})
        documents[name] = home.read(name);
    for (auto const& file : std::filesystem::directory_iterator(home / "profiles"))
        documents[file.path()] = read_bytes(file).value_or("");
    return documents;
}

}  // namespace tolmo
