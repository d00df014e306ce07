#include "engine/async/Routine.h"

#include "engine/base/Log.h"
#include "engine/scene/Component.h"

static bool CanStartOn(const Component* component) {
    if (!component || !component->Life().IsAlive()) return false;
    if (component->object->IsActive()) return true;
    LogLine(LogLevel::Warning, component, "[Routine] Not started: its object is switched off.");
    return false;
}

RoutinePromise::RoutinePromise(std::coroutine_handle<> self, Component* component) : Coroutine(self, component, Ends::WithActivity), canStart(CanStartOn(component)) {}

RoutinePromise::~RoutinePromise() {
    for (SleepId sleep : waiters) Wake(sleep);
}

void RoutinePromise::unhandled_exception() noexcept { LogCaughtException(Owner(), "routine"); }

bool Routine::IsRunning() const { return Coroutine::Find(place); }

void Routine::Stop() const {
    if (Coroutine* running = Coroutine::Find(place)) running->End();
}

void Routine::Awaiter::Begin(void* wait, SleepId id) {
    Coroutine* awaited = Coroutine::Find(static_cast<Awaiter*>(wait)->routine.place);
    if (awaited) static_cast<RoutinePromise*>(awaited)->waiters.push_back(id);
    else Coroutine::Wake(id);
}
