#pragma once
#include "engine/async/Wait.h"
#include <atomic>
#include <exception>
#include <optional>
#include <string_view>
#include <vector>

enum class TaskStatus : uint8_t { Running, Completing, Succeeded, Failed, Cancelled };

// What a task and all who know it share: its end, and who waits for that. The value is added below.
class TaskState {
public:
    TaskState() = default;
    TaskState(const TaskState&) = delete;
    void Retain() { users.fetch_add(1, std::memory_order_relaxed); }
    void Release() {
        if (users.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
    }

    TaskStatus Status() const;
    bool IsCompleted() const { return Status() >= TaskStatus::Succeeded; }
    bool BeginEnd();                            // true for the one caller that may end it
    // Wakes all who wait; none of them runs inside this call.
    void End(TaskStatus how, std::exception_ptr newError = nullptr);
    void Fail(std::exception_ptr newError);     // as Cancelled when that is what the error says
    void ThrowError() const;                    // also when it still runs
    const std::exception_ptr& Error() const { return error; }
    void AddWaiter(SleepId sleep);              // main thread
    void RemoveWaiter(SleepId sleep);

protected:
    virtual ~TaskState() = default;

private:
    void WakeWaiters();
    std::atomic<int> users = 1;
    std::atomic<TaskStatus> status = TaskStatus::Running;
    std::exception_ptr error;
    std::vector<SleepId> waiters;
};

struct Nothing {};
template <class T> class TaskValue : public TaskState {
public:
    using Value = std::conditional_t<std::is_void_v<T>, Nothing, T>;
    std::optional<Value> value;
};

// Counts one user of a task's state.
template <class State> class TaskHold {
public:
    explicit TaskHold(State* newlyMade) : state(newlyMade) {}
    TaskHold(const TaskHold& other) : state(other.state) {
        if (state) state->Retain();
    }
    TaskHold(TaskHold&& other) noexcept : state(std::exchange(other.state, nullptr)) {}
    template <class Other> TaskHold(const TaskHold<Other>& other) : state(other.Get()) {
        if (state) state->Retain();
    }
    TaskHold& operator=(TaskHold other) noexcept {
        std::swap(state, other.state);
        return *this;
    }
    ~TaskHold() {
        if (state) state->Release();
    }
    State* Get() const { return state; }
    State* operator->() const { return state; }

private:
    State* state;
};

// A task of any kind, to ask how it stands or to wait for its end. Two are equal when they are the same task.
class AnyTask {
public:
    AnyTask() : state(nullptr) {}               // no task
    template <class State> explicit AnyTask(const TaskHold<State>& state) : state(state) {}
    bool IsSet() const { return state.Get(); }
    bool IsCompleted() const { return state->IsCompleted(); }           // ended, in whatever way
    bool IsSucceeded() const { return state->Status() == TaskStatus::Succeeded; }
    bool IsFailed() const { return state->Status() == TaskStatus::Failed; }
    bool IsCancelled() const { return state->Status() == TaskStatus::Cancelled; }
    // The same object for everybody who asks; none while it runs.
    std::exception_ptr Error() const { return IsCompleted() ? state->Error() : nullptr; }
    void Forget(std::string_view what = "") const;      // nobody waits for it; a failure is logged
    bool operator==(const AnyTask& other) const { return state.Get() == other.state.Get(); }

    TaskHold<TaskState> state;
};

template <class T> class TaskPromise;

// An answer that takes time. It starts at the call, many can await it, and it ends with a value, an
// error or a cancellation; who awaits it runs on from the main-thread queue, never inside the code that
// ends it. One that is a component's member function goes on while its object is hidden and ends as
// cancelled when the component dies. One of a shared object with std::enable_shared_from_this keeps that
// object alive until it ends.
//
//     Task<int> Wallet::Ask(std::string currency) { co_await Seconds(1); co_return 7; }
//     auto answer = wallet->Ask("coins");      // a task has a name before it is awaited,
//     int coins = co_await answer;             // for the compiler destroys some temporaries twice
//
// Parameters go by value. Checks that must throw at the call stand in a plain function before the coroutine.
template <class T> class [[nodiscard("await the task, keep it or Forget() it")]] Task : public AnyTask {
public:
    using promise_type = TaskPromise<T>;
    using Value = typename TaskValue<T>::Value;

    Task() = default;                           // no task
    explicit Task(const TaskHold<TaskValue<T>>& state) : AnyTask(state) {}
    template <class... Value> static Task FromResult(Value&&... value) {
        Task task(TaskHold(new TaskValue<T>));
        task.State().value.emplace(std::forward<Value>(value)...);
        task.state->End(TaskStatus::Succeeded);
        return task;
    }
    static Task FromException(std::exception_ptr error) {
        Task task(TaskHold(new TaskValue<T>));
        task.state->Fail(std::move(error));
        return task;
    }
    template <class Error>
        requires std::is_base_of_v<std::exception, Error>
    static Task FromException(Error error) {
        return FromException(std::make_exception_ptr(std::move(error)));
    }

    // The value of a task that ended; throws its error, or InvalidOperationException while it runs.
    const Value& Result() const {
        if (!IsSucceeded()) state->ThrowError();
        return *State().value;
    }

    class Awaiter {
    public:
        explicit Awaiter(const Task& task) : task(task) {}
        bool await_ready() const { return task.IsCompleted(); }
        template <class Promise> void await_suspend(std::coroutine_handle<Promise> handle) {
            handle.promise().Sleep(&Begin, this);
        }
        std::conditional_t<std::is_void_v<T>, void, const Value&> await_resume() const {
            if constexpr (std::is_void_v<T>) task.Result();
            else return task.Result();
        }

    private:
        static void Begin(void* wait, SleepId id) { static_cast<Awaiter*>(wait)->task.state->AddWaiter(id); }
        Task task;                              // keeps the value until the coroutine has it
    };
    Awaiter operator co_await() const& { return Awaiter(*this); }
    void operator co_await() && = delete;       // first give the task a name: auto answer = Ask(); co_await answer;

private:
    TaskValue<T>& State() const { return static_cast<TaskValue<T>&>(*state.Get()); }
};

// Ends a task by hand, as a callback of the outside world does. From any thread. Copies end the same task.
template <class T> class TaskSource {
public:
    TaskSource() : state(new TaskValue<T>) {}
    ::Task<T> Task() const { return ::Task<T>(state); }

    // True for the first of all these calls, which decides how the task ends.
    template <class... Value> bool TrySetResult(Value&&... value) const {
        if (!state->BeginEnd()) return false;
        state->value.emplace(std::forward<Value>(value)...);
        state->End(TaskStatus::Succeeded);
        return true;
    }
    bool TrySetException(std::exception_ptr error) const {
        if (!state->BeginEnd()) return false;
        state->Fail(std::move(error));
        return true;
    }
    template <class Error>
        requires std::is_base_of_v<std::exception, Error>
    bool TrySetException(Error error) const {
        return TrySetException(std::make_exception_ptr(std::move(error)));
    }
    bool TrySetCancelled() const {
        if (!state->BeginEnd()) return false;
        state->End(TaskStatus::Cancelled);
        return true;
    }

private:
    TaskHold<TaskValue<T>> state;
};

// Waits for all of them, whatever happens. Then one error goes on as it is, several as an
// AggregateException; without errors, one cancelled task makes this one cancelled.
Task<void> WhenAll(std::vector<AnyTask> tasks);
template <class T> Task<void> WhenAll(const std::vector<Task<T>>& tasks) {
    return WhenAll(std::vector<AnyTask>(tasks.begin(), tasks.end()));
}
template <class... T> Task<void> WhenAll(const Task<T>&... tasks) { return WhenAll(std::vector<AnyTask>{tasks...}); }

// Waits for the first of them to end, in whatever way, and gives its place in the list.
Task<int> WhenAny(std::vector<AnyTask> tasks);
template <class T> Task<int> WhenAny(const std::vector<Task<T>>& tasks) {
    return WhenAny(std::vector<AnyTask>(tasks.begin(), tasks.end()));
}
template <class... T> Task<int> WhenAny(const Task<T>&... tasks) { return WhenAny(std::vector<AnyTask>{tasks...}); }

// Ends after so many seconds of real time, also without frames (see DelayClock); INFINITY: never. A
// cancelled token ends it at once as cancelled.
Task<void> Delay(double seconds, CancellationToken token = CancellationToken());

// ---- below: what makes a function a task

template <class T> class TaskPromiseBase : public Coroutine {
public:
    ::Task<T> get_return_object() { return ::Task<T>(state); }
    std::suspend_never initial_suspend() noexcept { return {}; }
    std::suspend_never final_suspend() noexcept { return {}; }
    void unhandled_exception() noexcept { error = std::current_exception(); }

protected:
    TaskPromiseBase(std::coroutine_handle<> self, Component* component, std::shared_ptr<const void> owner)
        : Coroutine(self, component, Ends::WithLife), owner(std::move(owner)), state(new TaskValue<T>) {}
    ~TaskPromiseBase() override {
        if (error) state->Fail(std::move(error));
        else state->End(state->value ? TaskStatus::Succeeded : TaskStatus::Cancelled);
    }
    std::shared_ptr<const void> owner;
    TaskHold<TaskValue<T>> state;
    std::exception_ptr error;
};
template <class T> class TaskPromise : public TaskPromiseBase<T> {
public:
    template <class... Args>
    explicit TaskPromise(const Args&... args)
        : TaskPromiseBase<T>(
              std::coroutine_handle<TaskPromise>::from_promise(*this), ComponentOf(args...), SharedOwnerOf(args...)) {}
    template <class U = T> void return_value(U&& value) { this->state->value.emplace(std::forward<U>(value)); }
};
template <> class TaskPromise<void> : public TaskPromiseBase<void> {
public:
    template <class... Args>
    explicit TaskPromise(const Args&... args)
        : TaskPromiseBase<void>(
              std::coroutine_handle<TaskPromise>::from_promise(*this), ComponentOf(args...), SharedOwnerOf(args...)) {}
    void return_void() { state->value.emplace(); }
};
