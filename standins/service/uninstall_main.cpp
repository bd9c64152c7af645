/*
 * Passes the arguments after the program's name to run_uninstaller, whose result becomes the exit
 * code.
 */
#include "standins/service/setup.h"

int main(int count, char** arguments) {
    return tolmo::standin::run_uninstaller({arguments + 1, arguments + count});
}
