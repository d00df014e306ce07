#include "bench/Bench.h"

int main(int count, char** arguments) {
    const std::string_view command = count > 1 ? arguments[1] : "";
    if (command == "--bench") return RunBenches(count > 2 ? arguments[2] : "");
    return 0;
}
