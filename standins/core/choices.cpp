#include "standins/core/choices.h"

#include "base/files.h"
#include "data/json.h"
#include "standins/core/config.h"

namespace tolmo::standin {

Choices::Choices(std::filesystem::path const& folder) : file_(folder / "cache.db") {
    auto const text = read_bytes(file_);
    auto const kept = text ? read_json(*text).value_or({}) : Value();
    for (auto const& [group, node] : mapping_in(kept, "selected")) by_group_[text_of(group)] = text_of(node);
}

void Choices::set(std::string const& group, std::string const& node) {
    std::lock_guard guard(mutex_);
    by_group_[group] = node;
    Mapping all;
    for (auto const& [name, chosen] : by_group_) all.set(name, chosen);
    (void)save_file_atomically(file_, write_json(Mapping{{"selected", all}}));
}

Choices::ByGroup Choices::all() const {
    std::lock_guard guard(mutex_);
    return by_group_;
}

}  // namespace tolmo::standin
