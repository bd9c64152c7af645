// The services that commands work with. `app` creates them and makes them known here; a command
// names the ones that it needs by their type.
#pragma once

#include <stdexcept>
#include <typeindex>
#include <unordered_map>

#include <fmt/format.h>

namespace tolmo {

class Services {
public:
    template <class T>
    void add(T& service) {
        all_[typeid(T)] = &service;
    }

    // Throws where `app` has forgotten one: that shows as soon as the program starts.
    template <class T>
    T& get() const {
        auto found = all_.find(typeid(T));
        if (found == all_.end()) throw std::logic_error(fmt::format("no service {}", typeid(T).name()));
        return *static_cast<T*>(found->second);
    }

private:
    std::unordered_map<std::type_index, void*> all_;
};

}  // namespace tolmo
