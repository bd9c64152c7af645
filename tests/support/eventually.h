// For what another process or thread does in its own time:
//
//     EXPECT_TRUE(eventually([&] { return exists(file); }));
#pragma once

#include <chrono>
#include <thread>

namespace tolmo {

// Whether `holds` becomes true within 30 seconds of real time.
template <class Holds>
bool eventually(Holds holds) {
    using namespace std::chrono;
    for (auto const end = steady_clock::now() + 30s; !holds(); std::this_thread::sleep_for(10ms))
        if (steady_clock::now() > end) return false;
    return true;
}

}  // namespace tolmo
