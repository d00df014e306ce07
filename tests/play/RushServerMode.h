#pragma once

namespace Nakama {
class StandInBackend;
}

// The owner that the game itself doesn't have: it switches the tournament to the server, and ticks it for this run.
struct RushServerMode {
    static constexpr const char* container = "3f2b8c1e-7a4d-4e9b-9c65-0d1e2f3a4b5c";
    static void SetUp(Nakama::StandInBackend& backend);  // before the sign-in
    static void SwitchOn();                     // once the manager is there
};
