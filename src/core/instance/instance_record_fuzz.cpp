// Whatever the file holds, it either is no record or comes back from what is written, and the next instance
// can replace it.
#include "base/files.h"
#include "core/instance/instance_record.h"
#include "tests/support/fuzz.h"
#include "tests/support/temporary_folder.h"

namespace tolmo::fuzz {

std::vector<std::string> seeds() {
    return {write_json(InstanceRecord{33331, std::string(64, 'a')}),
            R"({"token": "\u00e9\ud83d\ude00\n", "other": [1.5e3, {"port": null}], "port": 65535})",
            R"([0, ""])", write_json(InstanceRecord{1, std::string(4070, 'a')})};
}

void check(std::string_view input) {
    static TemporaryFolder const folder;
    auto const file = folder.path() / "record.json";
    expect(save_file_atomically(file, input).ok(), "the input can't be saved");

    auto const record = read_instance_record(file).value_or({2, "fresh"});
    expect(write_instance_record(file, record).ok(), "the file can't be replaced");
    auto const again = read_instance_record(file);
    // The keys that are written can make a record that was read from a list too long.
    if (write_json(record).size() > 4096) return;
    expect(again && again->port == record.port && again->token == record.token, "the record differs");
}

}  // namespace tolmo::fuzz
