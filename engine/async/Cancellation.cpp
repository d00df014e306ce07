/*
 * Lets work be told, from any thread, that it should stop. Sources, tokens and callback handles
 * share one CancellationState: OnCancel adds an entry, Cancel sets the flag once and runs the
 * entries in order, and Remove takes one out or waits until it has ended. The lock guards the list
 * but is open while a callback runs.
 */
#include "engine/async/Cancellation.h"

#include "engine/async/DelayClock.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

class CancellationState {
public:
    struct Entry {
        uint64_t id = 0;
        Callback<void()> call;
    };
    std::atomic<bool> isCancelled = false;
    std::mutex lock;                            // of all below
    std::condition_variable callEnded;
    std::vector<Entry> entries;
    uint64_t lastId = 0, running = 0;
    std::thread::id runningOn;
    std::vector<CancellationCallback> parents;  // of a linked source; set once

    void Cancel() {
        std::unique_lock guard(lock);
        // Set under the lock, so OnCancel either sees the flag or adds its entry in time for the
        // loop below. A second Cancel returns at once, even while the first still runs callbacks.
        if (isCancelled.exchange(true)) return;
        runningOn = std::this_thread::get_id();
        // Takes the front anew each time, because a callback may remove entries that are still to
        // come.
        while (!entries.empty()) {
            Entry entry = std::move(entries.front());
            entries.erase(entries.begin());
            running = entry.id;
            // The mutex isn't recursive, and the callback may call Remove, OnCancel or Cancel on
            // this same state.
            guard.unlock();
            try {
                entry.call();
            } catch (...) {
                LogCaughtException(nullptr, "callback of a cancellation");
            }
            entry.call = nullptr;               // what it holds goes before somebody is told that it ended
            guard.lock();
            running = 0;
            callEnded.notify_all();
        }
    }
    void Remove(uint64_t id) {
        std::unique_lock guard(lock);
        auto found = std::find_if(entries.begin(), entries.end(), [&](const Entry& entry) { return entry.id == id; });
        if (found != entries.end()) {
            Entry removed = std::move(*found);  // destroyed after the lock: it may hold what removes others
            entries.erase(found);
            guard.unlock();
            return;
        }
        // No longer listed, the entry has run or is running. Another thread waits for it to end;
        // the cancelling thread must not, or a callback that removes itself would wait for itself
        // forever.
        if (runningOn != std::this_thread::get_id()) callEnded.wait(guard, [&] { return running != id; });
    }
};

CancellationCallback& CancellationCallback::operator=(CancellationCallback&& other) noexcept {
    if (this == &other) return *this;
    // Ends the old stay first, so its callback is over before the new one takes its place.
    Remove();
    state = std::move(other.state);
    id = std::exchange(other.id, 0);
    return *this;
}
void CancellationCallback::Remove() {
    if (auto from = std::exchange(state, nullptr)) from->Remove(id);
}

bool CancellationToken::IsCancelled() const { return state && state->isCancelled; }
void CancellationToken::ThrowIfCancelled() const {
    if (IsCancelled()) throw OperationCanceledException("The operation was canceled.");
}
CancellationCallback CancellationToken::OnCancel(Callback<void()> call) const {
    CancellationCallback stay;
    if (!state) return stay;
    std::unique_lock guard(state->lock);
    if (state->isCancelled) {
        guard.unlock();
        call();
        return stay;
    }
    stay.state = state;
    // Ids start at 1 and aren't reused: 0 can mean that nothing is running.
    stay.id = ++state->lastId;
    state->entries.push_back({stay.id, std::move(call)});
    return stay;
}

CancellationSource::CancellationSource() : state(std::make_shared<CancellationState>()) {}
CancellationSource::CancellationSource(std::initializer_list<CancellationToken> tokens) : CancellationSource() {
    std::vector<CancellationCallback> parents;
    for (const CancellationToken& token : tokens)
        if (token.CanBeCancelled())
            parents.push_back(token.OnCancel([weak = std::weak_ptr(state)] {
                if (auto linked = weak.lock()) linked->Cancel();
            }));
    // The handles go with the linked state, which takes its callbacks off tokens that live longer.
    // If a token was cancelled before, Cancel has already run by now.
    state->parents = std::move(parents);
}
CancellationToken CancellationSource::Token() const {
    CancellationToken token;
    token.state = state;
    return token;
}
bool CancellationSource::IsCancelled() const { return state->isCancelled; }
void CancellationSource::Cancel() const {
    auto keep = state;                          // a callback may drop this source
    keep->Cancel();
}
void CancellationSource::CancelAfter(double seconds) const {
    // The timer doesn't keep the state alive; once the last source, token and handle are gone, it
    // finds nothing to cancel.
    MainThreadQueue::CallAt(DelayClock::Now() + seconds, [weak = std::weak_ptr(state)] {
        if (auto timed = weak.lock()) timed->Cancel();
    });
}
