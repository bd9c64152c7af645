// One node: what can carry a connection, with the delays that tests have found.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "data/value.h"

namespace tolmo::standin {

class Node {
public:
    // `seeded` delays are made up, as if the node had been tested before.
    Node(Value const& config, std::string provider, int seeded);

    Text const& name() const { return name_; }
    std::string const& type() const { return type_; }
    std::string const& server() const { return server_; }
    bool alive() const { return history_.empty() || history_.back().milliseconds > 0; }
    std::uint16_t last_delay(std::string const& url) const;
    // What a test finds; always the same.
    std::uint16_t delay_to(std::string const& url) const;
    // Adds a test's result; 0 if it failed.
    void record(std::string const& url, std::uint16_t milliseconds);
    // Its record as JSON; kept ready, since a core can have many thousands.
    std::string const& json() const { return json_; }

private:
    struct Delay {
        std::string time;
        std::uint16_t milliseconds;
    };
    static void remember(std::vector<Delay>& delays, Delay delay);
    static Value as_value(std::vector<Delay> const& delays);
    void write();

    Text name_;
    std::string type_, server_;
    Mapping fixed_part_;
    std::vector<Delay> history_;
    std::map<std::string, std::vector<Delay>> by_url_;
    std::string json_;
};

}  // namespace tolmo::standin
