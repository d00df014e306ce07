// Events of the account whose listeners are called one by one, so that the log can say which one misbehaves.
#pragma once
#include "backend/core/GuardedEvent.h"
#include "engine/async/TaskEvent.h"
#include <source_location>
#include <string>

namespace Nakama {

enum class LinkResult;
enum class AccountMergeOption;

// Within a catch block. Those with an outcome are for the events of linking, unlinking and merging.
void LogListenerFailure(const char* eventName);
void LogLinkListenerFailure(LinkResult result);
void LogUnlinkListenerFailure(bool success);
void LogMergeListenerFailure(AccountMergeOption option);

// An Event that names itself in the log when a listener throws; the next one is still told.
template <class... Args> class NamedEvent : public GuardedEvent<Args...> {
public:
    explicit NamedEvent(const char* name) : name(name) {}
    explicit NamedEvent(void (*logFailure)(Args...)) : logFailure(logFailure) {}  // in words of its own

    void Raise(Args... args) const {
        this->RaiseGuarded([&] { logFailure ? logFailure(args...) : LogListenerFailure(name); }, args...);
    }
    void operator()(Args... args) const { Raise(args...); }

private:
    const char* name = nullptr;
    void (*logFailure)(Args...) = nullptr;
};

// The hooks that run after a sign-in: (user id, recovered, token of the user's session).
class PostAuthenticationEvent : public TaskEvent<std::string, bool, CancellationToken> {
public:
    template <class Owner, class Method>
    void Add(const Owner& owner, Method method, std::source_location from = std::source_location::current()) {
        TaskEvent::Add(owner, method);
        NameNewest(from);
    }
    void Add(Task<void> (*function)(std::string, bool, CancellationToken),
        std::source_location from = std::source_location::current()) {
        TaskEvent::Add(function);
        NameNewest(from);
    }

    struct StartedHook {
        std::string subscriber;  // the function that added it
        Task<void> task;  // failed when the hook threw
        std::shared_ptr<void> owner;  // lives as long as this
    };
    std::vector<StartedHook> StartAll(const std::string& userId, bool recovered, const CancellationToken& token) const;

private:
    void NameNewest(const std::source_location& from);
    std::string SubscriberName(const EventHandler& handler) const;
    std::vector<std::pair<EventHandler, const char*>> names;
};

}
