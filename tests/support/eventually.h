// For what another process or thread does in its own time:
//
//     EXPECT_TRUE(eventually([&] { return exists(file); }));
#pragma once

#include <chrono>
#include <thread>

namespace tolmo {

// How much longer everything may take with a sanitizer, on a busy machine:
//
//     EXPECT_LT(Clock::now() - begin, 4s * slowness);
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr int slowness = 5;
#else
inline constexpr int slowness = 1;
#endif

// Whether `holds` becomes true within 30 seconds of real time, or longer with a sanitizer.
template <class Holds>
bool eventually(Holds holds) {
    using namespace std::chrono;
    for (auto const end = steady_clock::now() + 30s * slowness; !holds(); std::this_thread::sleep_for(10ms))
        if (steady_clock::now() > end) return false;
    return true;
}

}  // namespace tolmo
