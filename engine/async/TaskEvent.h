#pragma once
#include "engine/async/Task.h"
#include "engine/base/Event.h"

// An Event whose handlers return tasks. Raising it calls all of them, in order of subscription; its task
// ends when all of theirs have, and fails with all their errors, those thrown at the call included.
template <class... Args> class TaskEvent : public EventOf<Task<void>, Args...> {
    static_assert((!std::is_reference_v<Args> && ...), "a reference would dangle after a handler's first wait");

public:
    Task<void> Raise(Args... args) const { return RaiseAll(this->handlers, args...); }

private:
    static Task<void> RaiseAll(std::shared_ptr<EventCore::Handlers> snapshot, Args... args) {
        if (!snapshot) co_return;
        std::vector<std::shared_ptr<void>> owners;          // live as long as their tasks
        std::vector<AnyTask> tasks;
        for (const EventHandler& handler : *snapshot) {
            if (!EventCore::CanRun(handler)) continue;
            if (handler.isShared) owners.push_back(handler.shared.lock());
            try {
                tasks.push_back(reinterpret_cast<typename TaskEvent::Caller>(handler.call)(handler, args...));
            } catch (...) {
                tasks.push_back(Task<void>::FromException(std::current_exception()));
            }
        }
        auto all = WhenAll(std::move(tasks));
        co_await all;
    }
};
