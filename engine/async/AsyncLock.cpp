/*
 * Keeps the queue behind the lock. An Entry takes a free lock at once or sleeps in line, and the
 * Turn it yields passes the lock on when dropped. Lock, entries and turns share one State, which
 * therefore outlives the lock object while any of them remains.
 */
#include "engine/async/AsyncLock.h"

#include "engine/base/Exceptions.h"
#include <algorithm>
#include <deque>

struct AsyncLock::State {
    bool isTaken = false;
    std::deque<Entry*> waiting;

    void Leave() {
        if (waiting.empty()) {
            isTaken = false;
            return;
        }
        // isTaken stays true through the handover, so a newcomer can't slip in ahead.
        Entry* next = waiting.front();          // it is inside from now on; its task hears of it later
        waiting.pop_front();
        next->isWaiting = false;
        next->isInside = true;
        Coroutine::Wake(next->sleep);
    }
};

AsyncLock::AsyncLock() : state(std::make_shared<State>()) {}
bool AsyncLock::IsTaken() const { return state->isTaken; }

AsyncLock::Turn& AsyncLock::Turn::operator=(Turn&& other) noexcept {
    if (this == &other) return *this;
    Leave();
    state = std::move(other.state);
    return *this;
}
void AsyncLock::Turn::Leave() {
    if (auto left = std::exchange(state, nullptr)) left->Leave();
}

bool AsyncLock::Entry::await_ready() {
    // Doesn't sleep and isn't inside, so await_resume throws, even if the lock is free.
    if (token.IsCancelled()) return true;
    if (state->isTaken) return false;
    state->isTaken = isInside = true;
    return true;
}

void AsyncLock::Entry::Begin(void* wait, SleepId id) {
    auto& self = *static_cast<Entry*>(wait);
    self.sleep = id;
    self.isWaiting = true;
    self.state->waiting.push_back(&self);
    // Cancelling only wakes the entry. If Leave picks it before it resumes, it has its turn and
    // doesn't throw.
    self.onCancel = self.token.OnCancel([id] { Coroutine::Wake(id); });
}

AsyncLock::Turn AsyncLock::Entry::await_resume() {
    onCancel.Remove();
    if (!isInside) throw OperationCanceledException("The operation was canceled.");
    // From here the Turn must leave, not the destructor.
    isInside = false;
    return Turn(state);
}

AsyncLock::Entry::~Entry() {
    if (isWaiting) std::erase(state->waiting, this);
    if (isInside) state->Leave();               // its task ended between its turn and hearing of it
}
