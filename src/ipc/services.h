// The services that commands work with. `AppServices` creates them as `Registered` members; a
// command names the ones that it needs by their type.
//
//     Registered<Tray> tray{registry, tray_needs()};
//     registry.get<Tray>().refresh_soon();
#pragma once

#include <stdexcept>
#include <typeindex>
#include <unordered_map>
#include <utility>

#include <fmt/format.h>

namespace tolmo {

class Services {
public:
    template <class T>
    void add(T& service) {
        all_[typeid(T)] = &service;
    }

    // Throws if it isn't registered: that shows as soon as the program starts.
    template <class T>
    T& get() const {
        auto found = all_.find(typeid(T));
        if (found == all_.end()) throw std::logic_error(fmt::format("no service {}", typeid(T).name()));
        return *static_cast<T*>(found->second);
    }

private:
    std::unordered_map<std::type_index, void*> all_;
};

// A member that commands can ask for by its type.
template <class T>
struct Registered : T {
    template <class... Args>
    explicit Registered(Services& all, Args&&... args) : T(std::forward<Args>(args)...) {
        all.add<T>(*this);
    }
    // For a braced list of the service's needs.
    template <class U = T>
    Registered(Services& all, typename U::Needs needs) : T(std::move(needs)) {
        all.add<T>(*this);
    }
};

}  // namespace tolmo
