#pragma once
#include "engine/async/Wait.h"
#include <memory>

// Lets one task at a time into a stretch of code that waits, first come, first served. Main thread.
//     AsyncLock::Turn turn = co_await saving.Enter(token);        // until "turn" ends
class AsyncLock {
    struct State;

public:
    // The right to be inside. Gives way to the next one when it is dropped.
    class Turn {
    public:
        Turn() = default;
        Turn(Turn&& other) noexcept : state(std::move(other.state)) {}
        Turn& operator=(Turn&& other) noexcept;
        ~Turn() { Leave(); }
        void Leave();

    private:
        friend class AsyncLock;
        explicit Turn(std::shared_ptr<State> state) : state(std::move(state)) {}
        std::shared_ptr<State> state;
    };

    class Entry {
    public:
        Entry(std::shared_ptr<State> state, CancellationToken token)
            : state(std::move(state)), token(std::move(token)) {}
        ~Entry();
        Entry(const Entry&) = delete;
        bool await_ready();
        template <class Promise> void await_suspend(std::coroutine_handle<Promise> handle) {
            handle.promise().Sleep(&Begin, this);
        }
        Turn await_resume();                    // OperationCanceledException when the token was cancelled first

    private:
        friend class AsyncLock;
        static void Begin(void* wait, SleepId id);
        std::shared_ptr<State> state;
        CancellationToken token;
        CancellationCallback onCancel;
        SleepId sleep;
        bool isWaiting = false, isInside = false;
    };

    AsyncLock();
    AsyncLock(const AsyncLock&) = delete;
    Entry Enter(CancellationToken token = CancellationToken()) { return Entry(state, std::move(token)); }
    bool IsTaken() const;

private:
    std::shared_ptr<State> state;
};
