// A list of nodes or rules that lives outside of the configuration: in a file, at an address, or both.
#pragma once

#include <filesystem>
#include <string>

#include "base/failure.h"
#include "base/value.h"
#include "base/wait.h"
#include "standins/core/moment.h"

namespace tolmo::standin {

class ProviderFile {
public:
    ProviderFile(Value const& config, std::filesystem::path const& folder);

    // "File", "HTTP" or "Inline"
    std::string const& vehicle() const { return vehicle_; }
    bool is_missing() const { return vehicle_ == "HTTP" && !std::filesystem::exists(file_); }
    Moment updated_at() const { return updated_at_; }
    // What the address said about the subscription's traffic, or null.
    Value const& figures() const { return figures_; }

    Result<> update(Wait const& wait);
    // The text of the file, or the entries that the configuration holds itself.
    std::string text() const;
    List const& payload() const { return payload_; }

private:
    std::string vehicle_, url_;
    std::filesystem::path file_;
    List payload_;
    Moment updated_at_;
    Value figures_;
};

}  // namespace tolmo::standin
