#include "engine/async/Coroutine.h"

#include "engine/async/FlowLocal.h"
#include "engine/async/MainThread.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include <utility>
#include <vector>

namespace {
// The places of all coroutines that ever slept. Main thread only: one that starts on another thread
// takes its place when the main thread hears of its first sleep.
struct CoroutineSlot {
    Coroutine* coroutine = nullptr;             // none: the place is free
    uint32_t life = 0, sleep = 0;               // count on with every end and with every sleep
    uint32_t nextFree = 0;
    bool isAsleep = false;
};
}
static std::vector<CoroutineSlot>& Slots() {
    static auto& slots = *new std::vector<CoroutineSlot>(1);        // place 0 is nobody's; never destroyed
    return slots;
}
static constinit uint32_t firstFreeSlot = 0;

Coroutine::Coroutine(std::coroutine_handle<> self, Component* component, Ends ends)
    : self(self), outerFlow(Flow::Swap(Flow::Keep())) {
    if (!component) return;
    if (component->Life().IsAlive()) Join(component, ends);
    else mustEnd = true;
}

Coroutine::~Coroutine() {
    if (isRunning) LeaveRun();
    Flow::Drop(flow);
    if (!slot) return;
    CoroutineSlot& place = Slots()[slot];
    place.coroutine = nullptr;
    place.isAsleep = false;
    place.life++;
    place.nextFree = std::exchange(firstFreeSlot, slot);
}

Coroutine::Place Coroutine::TakePlace() {
    auto& slots = Slots();
    if (slot) return {slot, slots[slot].life};
    if (!firstFreeSlot) {
        slots.emplace_back();
        firstFreeSlot = uint32_t(slots.size() - 1);
    }
    slot = std::exchange(firstFreeSlot, slots[firstFreeSlot].nextFree);
    slots[slot].coroutine = this;
    return {slot, slots[slot].life};
}

Coroutine* Coroutine::Find(Place place) {
    const CoroutineSlot& found = Slots()[place.slot];
    return found.life == place.life ? found.coroutine : nullptr;
}

void Coroutine::LeaveRun() {
    isRunning = false;
    flow = Flow::Swap(std::exchange(outerFlow, nullptr));
}

void Coroutine::Sleep(void (*begin)(void* wait, SleepId id), void* wait) {
    LeaveRun();
    if (mustEnd) {
        self.destroy();                         // the wait goes with it
        return;
    }
    auto fallAsleep = [this, begin, wait] {
        CoroutineSlot& place = Slots()[TakePlace().slot];
        place.isAsleep = true;
        begin(wait, {slot, ++place.sleep});
    };
    if (MainThread::IsCurrent()) fallAsleep();
    else MainThread::Post(fallAsleep);
}

bool Coroutine::IsAsleep(SleepId id) {
    const CoroutineSlot& place = Slots()[id.slot];
    return place.isAsleep && place.sleep == id.sleep;
}

void Coroutine::Wake(SleepId id) { MainThreadQueue::Add(id); }

void Coroutine::Resume(SleepId id) {
    if (!IsAsleep(id)) return;
    CoroutineSlot& place = Slots()[id.slot];
    place.isAsleep = false;
    Coroutine& coroutine = *place.coroutine;
    coroutine.isRunning = true;
    coroutine.outerFlow = Flow::Swap(std::exchange(coroutine.flow, nullptr));
    coroutine.self.resume();                    // it may be gone afterwards
}

void Coroutine::End() {
    if (!std::exchange(mustEnd, true) && !isRunning) self.destroy();        // its clean-up may ask for its end, too
}

void Coroutine::EndAll() {
    for (size_t i = 1; i < Slots().size(); i++)             // clean-up may start others
        if (Slots()[i].coroutine) Slots()[i].coroutine->End();
    MainThreadQueue::Clear();
}
static const bool endsWithRun = (endCoroutines = &Coroutine::EndAll, true);
