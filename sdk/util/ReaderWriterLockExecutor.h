#pragma once
#include "engine/async/AsyncLock.h"
#include "engine/async/FlowLocal.h"
#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include <optional>

// A call from inside a running operation of the same executor; waiting would never end.
class ReentrantLockException : public InvalidOperationException {
public:
    explicit ReentrantLockException(const std::string& serviceName)
        : InvalidOperationException("Reentrant call detected on '" + serviceName +
                                    "'. Nested Execute calls within a lock operation are not supported.") {}
    const char* TypeName() const override { return "ReentrantLockException"; }
};

// Runs the operations of one service: any number of readers together, or one writer alone. A waiting
// writer keeps new readers out. Owned by the service, whose end is ShutdownAsync; after that it takes
// no more. Main thread; heavy parts of an operation go to a Worker.
//     executor.ExecuteWriteAsync([this](CancellationToken token) { return SaveAll(token); });
class ReaderWriterLockExecutor {
public:
    using ScopeFactory = Callback<std::shared_ptr<void>()>;     // what it makes stands around the operation

    explicit ReaderWriterLockExecutor(std::string serviceName, bool detectReentrance = false);
    ~ReaderWriterLockExecutor() { Dispose(); }

    template <class Action>
    auto ExecuteWriteAsync(
        Action writeAction, ScopeFactory scopeFactory = nullptr, CancellationToken token = CancellationToken()) {
        return Write(state, Callback<Answer<Action>(CancellationToken)>(std::move(writeAction)),
            std::move(scopeFactory), std::move(token));
    }
    template <class Action> auto ExecuteReadAsync(Action readAction, CancellationToken token = CancellationToken()) {
        return Read(state, Callback<Answer<Action>(CancellationToken)>(std::move(readAction)), std::move(token));
    }
    // Cancels what runs and waits for its end.
    Task<void> ShutdownAsync(std::optional<double> timeoutSeconds = std::nullopt);
    void Dispose();                             // the same without waiting

private:
    template <class Action> using Answer = std::invoke_result_t<Action&, CancellationToken>;

    struct State {
        std::string serviceName;
        bool detectReentrance = false;
        AsyncLock writeLock;                    // held by a writer to its end, by a reader while it enters
        int readers = 0;
        TaskSource<void> lastReaderLeft;        // renewed by the first reader
        CancellationSource shutdown;
        int activeOperations = 0;
        bool isShuttingDown = false;
        TaskSource<void> drained;
        FlowLocal<bool> isInside;               // follows an operation wherever it waits
    };

    // One operation from its admission to its end.
    class Operation {
    public:
        Operation(std::shared_ptr<State> state, const CancellationToken& token);
        ~Operation();
        Operation(const Operation&) = delete;
        CancellationToken Token() const { return cancellation.Token(); }

    private:
        std::shared_ptr<State> state;
        CancellationSource cancellation;
    };
    struct Inside {
        explicit Inside(State& state) : state(state) { state.isInside.Set(true); }
        ~Inside() { state.isInside.Set(false); }
        Inside(const Inside&) = delete;
        State& state;
    };
    struct Reading {
        explicit Reading(State& state);
        ~Reading();
        Reading(const Reading&) = delete;
        State& state;
    };

    template <class T>
    static Task<T> Write(std::shared_ptr<State> state, Callback<Task<T>(CancellationToken)> action,
        ScopeFactory scopeFactory, CancellationToken token) {
        Operation operation(state, token);
        const std::shared_ptr<void> scope = scopeFactory ? scopeFactory() : nullptr;
        AsyncLock::Turn turn = co_await state->writeLock.Enter(operation.Token());
        if (state->readers > 0) {
            auto lastReader = state->lastReaderLeft.Task();
            co_await lastReader;
        }
        Inside inside(*state);
        auto answer = action(operation.Token());
        if constexpr (std::is_void_v<T>) co_await answer;
        else co_return co_await answer;
    }
    template <class T>
    static Task<T> Read(
        std::shared_ptr<State> state, Callback<Task<T>(CancellationToken)> action, CancellationToken token) {
        Operation operation(state, token);
        AsyncLock::Turn turn = co_await state->writeLock.Enter(operation.Token());
        Reading reading(*state);
        turn.Leave();
        Inside inside(*state);
        auto answer = action(operation.Token());
        if constexpr (std::is_void_v<T>) co_await answer;
        else co_return co_await answer;
    }

    std::shared_ptr<State> state;
};
