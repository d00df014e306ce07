#include "backend/core/AccountEvents.h"

#include "backend/core/NakamaLogger.h"

namespace Nakama {

void LogListenerFailure(const char* eventName) {
    NakamaLogger::Auth().Exception(std::current_exception(), std::string(eventName) + " subscriber threw");
}

void PostAuthenticationEvent::NameNewest(const std::source_location& from) {
    const EventHandler& newest = handlers->back();
    std::erase_if(names, [&](const auto& named) { return named.first.IsSameAs(newest) || !CanRun(named.first); });
    names.emplace_back(newest, from.function_name());
}

std::string PostAuthenticationEvent::SubscriberName(const EventHandler& handler) const {
    for (const auto& [known, name] : names)
        if (known.IsSameAs(handler)) return name;
    return "<unknown>";
}

std::vector<PostAuthenticationEvent::StartedHook> PostAuthenticationEvent::StartAll(
    const std::string& userId, bool recovered, const CancellationToken& token) const {
    using Hook = Task<void> (*)(const EventHandler&, std::string, bool, CancellationToken);
    std::vector<StartedHook> started;
    const auto snapshot = handlers;
    if (!snapshot) return started;
    for (const EventHandler& handler : *snapshot) {
        if (!CanRun(handler)) continue;
        StartedHook hook{SubscriberName(handler), {}, handler.shared.lock()};
        try {
            hook.task = reinterpret_cast<Hook>(handler.call)(handler, userId, recovered, token);
        } catch (...) {
            hook.task = Task<void>::FromException(std::current_exception());
        }
        if (hook.task.IsSet()) started.push_back(std::move(hook));
    }
    return started;
}

}
