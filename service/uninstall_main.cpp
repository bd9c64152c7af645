#include "service/setup.h"

int main(int count, char** arguments) {
    return tolmo::service::run_uninstaller({arguments + 1, arguments + count});
}
