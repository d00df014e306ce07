#pragma once
#include "backend/core/GuardedEvent.h"
#include "sdk/LogCategory.h"

namespace Nakama {

using LogSource = LogCategory& (*)();           // &BattlePassLogger::Service

// An Event whose failing subscribers go to a package's log under a label; the next one is still told.
template <class... Args> class LiveOpsEvent : public GuardedEvent<Args...> {
public:
    LiveOpsEvent(LogSource log, const char* failureLabel) : log(log), failureLabel(failureLabel) {}
    LiveOpsEvent() = default;                   // without a log, the first failure reaches who raised it

    void Raise(Args... args) const { RaiseEventSafely(failureLabel, args...); }
    void operator()(Args... args) const { Raise(args...); }
    void RaiseEventSafely(std::string_view label, Args... args) const {
        const auto tell = [&] {
            if (!log) throw;
            log().Exception(std::current_exception(), label);
        };
        this->RaiseGuarded(tell, args...);
    }

private:
    LogSource log = nullptr;
    const char* failureLabel = "";
};

}
