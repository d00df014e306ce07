#pragma once
#include "engine/base/Event.h"

namespace Nakama {

// An Event that leaves a listener's failure to who raises it; the next listener is still told.
template <class... Args> class GuardedEvent : public Event<Args...> {
protected:
    template <class OnFailure> void RaiseGuarded(const OnFailure& onFailure, Args... args) const {  // in a catch block
        const auto snapshot = this->handlers;
        if (!snapshot) return;
        for (const EventHandler& handler : *snapshot) {
            if (!this->CanRun(handler)) continue;
            const std::shared_ptr<void> keepAlive = handler.shared.lock();
            try {
                reinterpret_cast<typename GuardedEvent::Caller>(handler.call)(handler, args...);
            } catch (...) {
                onFailure();
            }
        }
    }
};

}
