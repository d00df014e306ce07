#include "backend/core/AccountEvents.h"

#include "backend/core/AccountConflict.h"
#include "backend/core/NakamaLogger.h"
#include "engine/base/EnumName.h"

namespace Nakama {

void LogListenerFailure(const char* eventName) {
    NakamaLogger::Auth().Exception(std::current_exception(), std::string(eventName) + " subscriber threw");
}

void LogLinkListenerFailure(LinkResult result) {
    NakamaLogger::Linking().ExceptionTag("NakamaLinkingHandler", std::current_exception(),
        Format("An OnAccountLinked subscriber threw while handling '{0}'. The link result itself is unaffected.",
            EnumName(result)));
}

void LogUnlinkListenerFailure(bool success) {
    NakamaLogger::Linking().ExceptionTag("NakamaLinkingHandler", std::current_exception(),
        Format("An OnAccountUnlinked subscriber threw while handling '{0}'. The unlink result itself is unaffected.",
            success));
}

void LogMergeListenerFailure(AccountMergeOption option) {
    NakamaLogger::Accounts().ExceptionTag("NakamaAccountMergeHandler", std::current_exception(),
        Format(
            "An OnAccountMerged subscriber threw while handling the '{0}' merge completion. The merge outcome itself is unaffected.",
            EnumName(option)));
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
