/*
 * Starts routines, lets them wait for one another and ends them. A Routine is just a place to look
 * up: once Coroutine::Find gives nothing there, it has ended, and the promise's destructor wakes
 * those who waited.
 */
#include "engine/async/Routine.h"

#include "engine/base/Log.h"
#include "engine/scene/Component.h"

bool RoutinePromise::CanStart() const {
    if (!Owner()) return false;                 // there is none, or it is dead
    if (Owner()->object->IsActive()) return true;
    LogLine(LogLevel::Warning, Owner(), "[Routine] Not started: its object is switched off.");
    return false;
}

RoutinePromise::~RoutinePromise() {
    for (SleepId sleep : waiters) Wake(sleep);
}

void RoutinePromise::unhandled_exception() noexcept { LogCaughtException(Owner(), "routine"); }

bool Routine::IsRunning() const { return Coroutine::Find(place); }

void Routine::Stop() const {
    if (Coroutine* running = Coroutine::Find(place)) running->End();
}

// With the awaited routine gone, nobody would wake this sleep later, so it is woken here.
void Routine::Awaiter::Begin(void* wait, SleepId id) {
    Coroutine* awaited = Coroutine::Find(static_cast<Awaiter*>(wait)->routine.place);
    if (awaited) static_cast<RoutinePromise*>(awaited)->waiters.push_back(id);
    else Coroutine::Wake(id);
}
