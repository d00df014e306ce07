/*
 * Settles how tasks end and wakes those who wait for them. End stores the error and the status,
 * then wakes the waiters; their list belongs to the main thread, so an end on another thread goes
 * through the queue. WhenAll, WhenAny and Forget are coroutines built on one wait, EndWait, which
 * tells that a task has ended and leaves its error to them.
 */
#include "engine/async/Task.h"

#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include <span>

TaskStatus TaskState::Status() const { return status.load(std::memory_order_acquire); }

// Completing doesn't count as completed yet, so the winner can write the value before others may
// read it.
bool TaskState::BeginEnd() {
    TaskStatus running = TaskStatus::Running;
    return status.compare_exchange_strong(running, TaskStatus::Completing, std::memory_order_acq_rel);
}

void TaskState::End(TaskStatus how, std::exception_ptr newError) {
    // ThrowError rethrows the stored error, and a null one must not be rethrown.
    if (how == TaskStatus::Cancelled && !newError)
        newError = std::make_exception_ptr(OperationCanceledException("A task was canceled."));
    error = std::move(newError);
    // A scripted run learns of it from the queue only, so that it goes the same way however quick the other thread is.
    if (MainThread::IsCurrent() || !DelayClock::IsHeld()) status.store(how, std::memory_order_release);
    if (MainThread::IsCurrent()) {
        WakeWaiters();
        return;
    }
    // TaskHold takes over a count without adding one, so it is added here and keeps the state
    // alive until the posted work is gone.
    Retain();
    MainThread::Post([held = TaskHold(this), how] {
        held->status.store(how, std::memory_order_release);
        held->WakeWaiters();
    });
}

void TaskState::Fail(std::exception_ptr newError) {
    TaskStatus how = TaskStatus::Failed;
    // An exception_ptr shows its type only when it is thrown again.
    try {
        std::rethrow_exception(newError);
    } catch (const OperationCanceledException&) {
        how = TaskStatus::Cancelled;
    } catch (...) {
    }
    End(how, std::move(newError));
}

void TaskState::WakeWaiters() {
    for (SleepId sleep : waiters) Coroutine::Wake(sleep);
    waiters.clear();
}
void TaskState::AddWaiter(SleepId sleep) {
    if (IsCompleted())
        Coroutine::Wake(sleep);  // it ended while the news of this wait was on its way from another thread
    else waiters.push_back(sleep);
}
void TaskState::RemoveWaiter(SleepId sleep) {
    std::erase_if(
        waiters, [&](const SleepId& waiter) { return waiter.slot == sleep.slot && waiter.sleep == sleep.sleep; });
}

void TaskState::ThrowError() const {
    if (!IsCompleted()) throw InvalidOperationException("The task is still running.");
    std::rethrow_exception(error);
}

namespace {
// A wait for the first of several tasks to end; throws none of their errors.
class EndWait {
public:
    explicit EndWait(std::span<const AnyTask> tasks) : tasks(tasks) {}
    // When the first of three tasks ends, the other two would otherwise keep the id of a wait that
    // is over.
    ~EndWait() {
        if (sleep.slot)
            for (const AnyTask& task : tasks) task.state->RemoveWaiter(sleep);
    }
    EndWait(const EndWait&) = delete;
    bool await_ready() const { return await_resume() >= 0; }
    template <class Promise> void await_suspend(std::coroutine_handle<Promise> handle) {
        handle.promise().Sleep(&Begin, this);
    }
    int await_resume() const {
        for (size_t i = 0; i < tasks.size(); i++)
            if (tasks[i].IsCompleted()) return int(i);
        return -1;
    }

private:
    static void Begin(void* wait, SleepId id) {
        auto& self = *static_cast<EndWait*>(wait);
        self.sleep = id;
        for (const AnyTask& task : self.tasks) task.state->AddWaiter(id);
    }
    std::span<const AnyTask> tasks;
    SleepId sleep;
};
}

Task<int> WhenAny(std::vector<AnyTask> tasks) {
    // Thrown inside the coroutine, so the call itself returns normally and its task fails with
    // this error.
    if (tasks.empty()) throw ArgumentException("There is no task to wait for.", "tasks");
    co_return co_await EndWait(tasks);
}

Task<void> WhenAll(std::vector<AnyTask> tasks) {
    std::vector<std::exception_ptr> errors;
    // Of several cancelled tasks the last in the list gives its error.
    std::exception_ptr cancelled;
    // Waiting in turn costs no extra time: with ends after 3, 1 and 2 s the first wait takes 3 s
    // and the others are over at once.
    for (const AnyTask& task : tasks) {
        co_await EndWait(std::span(&task, 1));
        if (task.IsFailed()) errors.push_back(task.Error());
        else if (task.IsCancelled()) cancelled = task.Error();
    }
    if (errors.size() > 1) throw AggregateException(std::move(errors));
    if (!errors.empty()) std::rethrow_exception(errors.front());
    if (cancelled) std::rethrow_exception(cancelled);
}

static Task<void> LogFailure(AnyTask task, std::string what) {
    co_await EndWait(std::span(&task, 1));
    if (task.IsFailed()) LogException(task.Error(), nullptr, what);
}
void AnyTask::Forget(std::string_view what) const {
    // A task that has already failed goes on from here too: its wait is over at once, and the
    // failure is logged within this call.
    if (IsSucceeded() || IsCancelled()) return;
    const Task<void> logging = LogFailure(*this, std::string(what.empty() ? "task" : what));
}

Task<void> Delay(double seconds, CancellationToken token) {
    co_await CancellableWait(MomentWait(MomentWait::Kind::RealTime, seconds), token);
}
