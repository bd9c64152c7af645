// A home for the driven program, with files that are there before it starts, and whatever it leaves:
//
//     ProgramHome home;
//     home.write("tolmo.yaml", "language: fa");
//     DrivenProgram program(home.path());
#pragma once

#include <fstream>

#include "base/files.h"
#include "data/yaml.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {

class ProgramHome {
public:
    std::filesystem::path const& path() const { return folder_.path(); }

    // In the folder with the program's own files.
    std::filesystem::path operator/(std::string_view name) const {
        return path() / ".local/share/app.brask.tolmo" / name;
    }
    void write(std::string_view name, std::string_view content) const {
        create_directories((*this / name).parent_path());
        std::ofstream(*this / name) << content;
    }
    std::string read(std::string_view name) const { return read_bytes(*this / name).take(); }
    Mapping document(std::string_view name) const { return *read_yaml(read(name)).take().mapping(); }

    // Gives the stand-in core its plan (see standins/core/README.md). One that runs may be reading the former.
    void plan_core(std::string_view yaml) const {
        create_directories(path() / "core");
        auto const saved = save_file_atomically(path() / "core/plan.yaml", yaml, {.lasting = false});
        if (!saved) throw std::runtime_error(saved.failure().full());
    }

private:
    TemporaryFolder folder_;
};

}  // namespace tolmo
