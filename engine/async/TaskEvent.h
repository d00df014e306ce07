#pragma once
#include "engine/async/Task.h"
#include "engine/base/Event.h"

// An Event whose handlers return tasks. Raising it calls all of them, in order of subscription; its task
// ends when all of theirs have, and fails with all their errors, those thrown at the call included.
template <class... Args> class TaskEvent : public EventCore {
public:
    template <class T, class Base> void Add(T* owner, Task<void> (Base::*method)(Args...)) {
        AddHandler(Make(owner, method));
    }
    template <class T, class Base> void Remove(T* owner, Task<void> (Base::*method)(Args...)) {
        RemoveHandler(Make(owner, method));
    }
    template <class T, class Base> void Add(const std::shared_ptr<T>& owner, Task<void> (Base::*method)(Args...)) {
        EventHandler handler = Make(owner.get(), method);
        handler.shared = owner;
        handler.isShared = true;
        AddHandler(std::move(handler));
    }
    template <class T, class Base> void Remove(const std::shared_ptr<T>& owner, Task<void> (Base::*method)(Args...)) {
        RemoveHandler(Make(owner.get(), method));
    }
    void Add(Task<void> (*function)(Args...)) { AddHandler(Make(function)); }
    void Remove(Task<void> (*function)(Args...)) { RemoveHandler(Make(function)); }

    Task<void> Raise(Args... args) const { return RaiseAll(handlers, args...); }

private:
    using Caller = Task<void> (*)(const EventHandler&, Args...);

    static Task<void> RaiseAll(std::shared_ptr<Handlers> snapshot, Args... args) {
        if (!snapshot) co_return;
        std::vector<std::shared_ptr<void>> owners;          // live as long as their tasks
        std::vector<AnyTask> tasks;
        for (const EventHandler& handler : *snapshot) {
            if (!CanRun(handler)) continue;
            if (handler.isShared) owners.push_back(handler.shared.lock());
            try {
                tasks.push_back(reinterpret_cast<Caller>(handler.call)(handler, args...));
            } catch (...) {
                tasks.push_back(Task<void>::FromException(std::current_exception()));
            }
        }
        auto all = WhenAll(std::move(tasks));
        co_await all;
    }
    template <class T, class Base> static EventHandler Make(T* owner, Task<void> (Base::*method)(Args...)) {
        static_assert(sizeof method <= sizeof EventHandler::method);
        EventHandler handler;
        Base* base = owner;
        handler.owner = base;
        if constexpr (std::is_base_of_v<Living, T>) {
            handler.living = owner;
            handler.life = owner->Life();
        }
        std::memcpy(handler.method, &method, sizeof method);
        Caller caller = [](const EventHandler& self, Args... args) {
            Task<void> (Base::*target)(Args...);
            std::memcpy(&target, self.method, sizeof target);
            return (static_cast<Base*>(self.owner)->*target)(args...);
        };
        handler.call = reinterpret_cast<void (*)()>(caller);
        return handler;
    }
    static EventHandler Make(Task<void> (*function)(Args...)) {
        EventHandler handler;
        std::memcpy(handler.method, &function, sizeof function);
        Caller caller = [](const EventHandler& self, Args... args) {
            Task<void> (*target)(Args...);
            std::memcpy(&target, self.method, sizeof target);
            return target(args...);
        };
        handler.call = reinterpret_cast<void (*)()>(caller);
        return handler;
    }
};
