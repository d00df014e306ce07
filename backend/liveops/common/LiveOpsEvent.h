#pragma once
#include "engine/base/Event.h"
#include "sdk/LogCategory.h"

namespace Nakama {

using LogSource = LogCategory& (*)();           // &BattlePassLogger::Service

// An Event whose failing subscribers go to a package's log under a label; the next one is still told.
template <class... Args> class LiveOpsEvent : public Event<Args...> {
public:
    LiveOpsEvent(LogSource log, const char* failureLabel) : log(log), failureLabel(failureLabel) {}
    LiveOpsEvent() = default;                   // without a log, the first failure reaches who raised it

    void Raise(Args... args) const { RaiseEventSafely(failureLabel, args...); }
    void operator()(Args... args) const { Raise(args...); }
    void RaiseEventSafely(std::string_view label, Args... args) const {
        const auto snapshot = this->handlers;
        if (!snapshot) return;
        for (const EventHandler& handler : *snapshot) {
            if (!this->CanRun(handler)) continue;
            const std::shared_ptr<void> keepAlive = handler.shared.lock();
            try {
                reinterpret_cast<typename LiveOpsEvent::Caller>(handler.call)(handler, args...);
            } catch (...) {
                if (!log) throw;
                log().Exception(std::current_exception(), label);
            }
        }
    }

private:
    LogSource log = nullptr;
    const char* failureLabel = "";
};

}
