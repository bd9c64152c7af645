// For what another process or thread does in its own time:
//
//     EXPECT_TRUE(eventually([&] { return exists(file); }));
#pragma once

#include <chrono>
#include <thread>

namespace tolmo {

// How much longer everything may take with a sanitizer, on a busy machine:
//
//     EXPECT_LT(Clock::now() - begin, 4s * slowness);  // below what the mistake would cost
//
// It is more than such a mistake costs, which only a build without a sanitizer can tell.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr int slowness = 20;
#else
inline constexpr int slowness = 1;
#endif

// Whether `holds` becomes true in real time, however busy the machine is.
template <class Holds>
bool eventually(Holds holds) {
    using namespace std::chrono;
    for (auto const end = steady_clock::now() + 150s; !holds(); std::this_thread::sleep_for(10ms))
        if (steady_clock::now() > end) return false;
    return true;
}

}  // namespace tolmo
