#pragma once
#include <string>

// While it lives, a web server tells each game that starts the time, some frames later. The device's own clock may say
// anything.
struct TimeServer {
    // "Mon, 05 Jan 2026 12:00:00 GMT"; empty: in the end it can't be reached
    explicit TimeServer(std::string date, int frames = 20);
    ~TimeServer();
};
