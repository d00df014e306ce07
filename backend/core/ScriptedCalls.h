#pragma once
#include <cstdint>
#include <string>

namespace Nakama {

// The calls under way while the clock is held. A held clock would outrun any server, so a scripted frame first
// waits for their answers, except for those that the stand-in server holds back. From any thread.
struct ScriptedCalls {
    // False when there was nothing to wait for. A call that takes very long counts as held from then on.
    static bool Wait();
    static void Settle();  // main thread: until calls, workers and the queue have nothing more to do at this time

    // The channel's side. It ignores the id 0.
    static uint64_t Began();
    static void Cancelled(uint64_t id);  // its end is near, held or not
    static void Ended(uint64_t id);
    static uint64_t StandInLife(const std::string& target);  // new after each start and stop; 0 for other servers

    // The stand-in's side.
    static constexpr const char* idHeader = "scripted-call";  // sent to nobody else
    static bool SetHeld(uint64_t id, bool isHeld);  // false when its caller has given up
    static void RenewStandIn(const std::string& target);  // "127.0.0.1:PORT"
    static void ForgetStandIn(const std::string& target);
};

}
