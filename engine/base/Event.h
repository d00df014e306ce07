#pragma once
#include "engine/base/Ref.h"
#include <cstring>
#include <memory>
#include <vector>

// What an Event keeps of one handler; compared byte by byte when it is removed.
struct EventHandler {
    void* owner = nullptr;                      // none for a free function
    const Living* living = nullptr;             // the owner again, when it is Living
    LifeHandle life;
    std::weak_ptr<void> shared;                 // of an owner that is shared
    unsigned char method[2 * sizeof(void*)] = {};
    void (*call)() = nullptr;                   // the typed caller, cast back by Event
    bool isShared = false;

    bool IsSameAs(const EventHandler& other) const {
        return owner == other.owner && call == other.call && !std::memcmp(method, other.method, sizeof method);
    }
};

// The part of Event that needs no types.
class EventCore {
public:
    int HandlerCount() const;
    void Clear() { handlers.reset(); }
    void AddHandler(EventHandler handler);
    void RemoveHandler(const EventHandler& handler);        // the last equal one

protected:
    using Handlers = std::vector<EventHandler>;
    static bool CanRun(const EventHandler& handler);        // false once its owner is destroyed
    static void ReportCaughtException(const EventHandler& handler);
    std::shared_ptr<Handlers> handlers;         // replaced, never changed, while a raise reads it

private:
    Handlers& Change();
};

// How handlers that answer with R come and go. A handler is an object and a method, or a free function:
// removing and adding again leaves exactly one, removing an unknown one does nothing.
template <class R, class... Args> class EventOf : public EventCore {
public:
    template <class T, class Base> void Add(T* owner, R (Base::*method)(Args...)) { AddHandler(Make(owner, method)); }
    template <class T, class Base> void Remove(T* owner, R (Base::*method)(Args...)) {
        RemoveHandler(Make(owner, method));
    }
    template <class T, class Base> void Add(const std::shared_ptr<T>& owner, R (Base::*method)(Args...)) {
        EventHandler handler = Make(owner.get(), method);
        handler.shared = owner;
        handler.isShared = true;
        AddHandler(std::move(handler));
    }
    template <class T, class Base> void Remove(const std::shared_ptr<T>& owner, R (Base::*method)(Args...)) {
        RemoveHandler(Make(owner.get(), method));
    }
    void Add(R (*function)(Args...)) { AddHandler(Make(function)); }
    void Remove(R (*function)(Args...)) { RemoveHandler(Make(function)); }

protected:
    using Caller = R (*)(const EventHandler&, Args...);

private:
    template <class T, class Base> static EventHandler Make(T* owner, R (Base::*method)(Args...)) {
        static_assert(sizeof method <= sizeof EventHandler::method);
        EventHandler handler;
        Base* base = owner;
        handler.owner = base;
        if constexpr (std::is_base_of_v<Living, T>) {
            handler.living = owner;
            handler.life = owner->Life();
        }
        std::memcpy(handler.method, &method, sizeof method);
        handler.call = reinterpret_cast<void (*)()>(&CallMethod<Base>);
        return handler;
    }
    template <class Base> static R CallMethod(const EventHandler& self, Args... args) {
        R (Base::*target)(Args...);
        std::memcpy(&target, self.method, sizeof target);
        return (static_cast<Base*>(self.owner)->*target)(args...);
    }
    static EventHandler Make(R (*function)(Args...)) {
        EventHandler handler;
        std::memcpy(handler.method, &function, sizeof function);
        Caller caller = [](const EventHandler& self, Args... args) {
            R (*target)(Args...);
            std::memcpy(&target, self.method, sizeof target);
            return target(args...);
        };
        handler.call = reinterpret_cast<void (*)()>(caller);
        return handler;
    }
};

// Raised over a snapshot of its handlers, in order of subscription. One of a destroyed object is skipped;
// a throwing one is logged, the rest run.
template <class... Args> class Event : public EventOf<void, Args...> {
public:
    void Raise(Args... args) const {
        std::shared_ptr<EventCore::Handlers> snapshot = this->handlers;
        if (!snapshot) return;
        for (const EventHandler& handler : *snapshot) {
            if (!EventCore::CanRun(handler)) continue;
            std::shared_ptr<void> keepAlive = handler.isShared ? handler.shared.lock() : nullptr;
            try {
                reinterpret_cast<typename Event::Caller>(handler.call)(handler, args...);
            } catch (...) {
                EventCore::ReportCaughtException(handler);
            }
        }
    }
    void operator()(Args... args) const { Raise(args...); }
};
