// Waits until the program that started it has ended, and then turns the desktop's proxy off if it still points at one
// of the given addresses. See proxy_cleanup.h.
//
//     brask-tolmo-proxy-cleanup DATA_FOLDER ADDRESS...
#include <csignal>

#include <unistd.h>

#include "sysrelay/desktop_proxy.h"

using namespace tolmo;

int main(int count, char** arguments) {
    // The end of a session signals all its processes at once, and the program may not get to its own cleanup.
    for (int signal : {SIGTERM, SIGINT, SIGHUP}) std::signal(signal, SIG_IGN);
    char unused;
    (void)!TEMP_FAILURE_RETRY(read(STDIN_FILENO, &unused, 1));  // nothing is ever written there

    Wait const wait(std::chrono::minutes(10));  // the desktop may refuse it for a while
    std::vector<std::string> const addresses(arguments + std::min(count, 2), arguments + count);
    for (Duration pause = std::chrono::milliseconds(200); !turn_off_desktop_proxy_at(addresses, wait);
         pause *= 2)
        if (!sleep_for(pause, wait)) return 1;
    return 0;
}
