#include "backend/core/ScriptedCalls.h"

#include "engine/async/DelayClock.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/async/Worker.h"
#include "engine/scene/FrameSteps.h"
#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>

namespace Nakama {

static constexpr int patienceSeconds = 20;      // of real time, for a server that stalls
static constexpr int maxRounds = 10000;         // in one moment; calls that never pause go on in the next

namespace {
enum class Stage { Running, Held, Cancelled };

struct Ledger {
    std::mutex lock;
    std::condition_variable changed;
    std::map<uint64_t, Stage> calls;
    std::map<std::string, uint64_t> standIns;
    uint64_t lastNumber = 0;                    // counts on with all that begins or ends

    bool IsQuiet() const {
        return std::all_of(calls.begin(), calls.end(), [](const auto& call) { return call.second == Stage::Held; });
    }
};
}
static Ledger& TheLedger() {
    static Ledger& ledger = *new Ledger;        // never destroyed: calls may end until the very last
    return ledger;
}

template <class Change> static auto Changing(Change change) {
    Ledger& ledger = TheLedger();
    std::lock_guard guard(ledger.lock);
    ledger.changed.notify_all();
    return change(ledger);
}

uint64_t ScriptedCalls::Began() {
    return Changing([](Ledger& ledger) {
        ledger.calls[++ledger.lastNumber] = Stage::Running;
        return ledger.lastNumber;
    });
}
void ScriptedCalls::Cancelled(uint64_t id) {
    Changing([&](Ledger& ledger) {
        if (ledger.calls.contains(id)) ledger.calls[id] = Stage::Cancelled;
    });
}
void ScriptedCalls::Ended(uint64_t id) {
    Changing([&](Ledger& ledger) { ledger.lastNumber += ledger.calls.erase(id); });
}
bool ScriptedCalls::SetHeld(uint64_t id, bool isHeld) {
    return Changing([&](Ledger& ledger) {
        const auto call = ledger.calls.find(id);
        if (call == ledger.calls.end() || call->second == Stage::Cancelled) return false;
        call->second = isHeld ? Stage::Held : Stage::Running;
        return true;
    });
}

uint64_t ScriptedCalls::StandInLife(const std::string& target) {
    return Changing([&](Ledger& ledger) { return ledger.standIns.contains(target) ? ledger.standIns[target] : 0; });
}
void ScriptedCalls::RenewStandIn(const std::string& target) {
    Changing([&](Ledger& ledger) { ledger.standIns[target] = ++ledger.lastNumber; });
}
void ScriptedCalls::ForgetStandIn(const std::string& target) {
    Changing([&](Ledger& ledger) { ledger.standIns.erase(target); });
}

bool ScriptedCalls::Wait() {
    Ledger& ledger = TheLedger();
    std::unique_lock guard(ledger.lock);
    if (ledger.IsQuiet()) return false;
    if (!ledger.changed.wait_for(guard, std::chrono::seconds(patienceSeconds), [&] { return ledger.IsQuiet(); }))
        for (auto& [id, stage] : ledger.calls) stage = Stage::Held;
    return true;
}

void ScriptedCalls::Settle() {
    for (int round = 0; round < maxRounds; round++) {
        Wait();
        Worker::WaitUntilIdle(patienceSeconds);
        if (MainThreadQueue::IsEmpty()) return;
        MainThreadQueue::RunAll();
    }
}

// Before the delays that fall due, so that no time limit overtakes an answer. An answer that came early must lead
// as far as one that was waited for.
static FrameStep awaitAnswers(FramePhase::MainThreadQueue, -1, "answers of the backend", [] {
    static uint64_t settledNumber = 0;
    if (!DelayClock::IsHeld()) return;
    if (Changing([](Ledger& ledger) { return ledger.lastNumber == settledNumber && ledger.IsQuiet(); })) return;
    ScriptedCalls::Settle();
    settledNumber = Changing([](Ledger& ledger) { return ledger.lastNumber; });
});

}
