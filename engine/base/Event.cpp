#include "engine/base/Event.h"

#include "engine/base/Log.h"
#include <algorithm>

bool EventCore::CanRun(const EventHandler& handler) {
    return handler.living ? handler.life.IsAlive() : !handler.isShared || !handler.shared.expired();
}

int EventCore::HandlerCount() const {
    return handlers ? int(std::count_if(handlers->begin(), handlers->end(), CanRun)) : 0;
}

// A raise that is going on keeps the list it began with: whoever changes it then gets a copy.
EventCore::Handlers& EventCore::Change() {
    if (!handlers) handlers = std::make_shared<Handlers>();
    else if (handlers.use_count() > 1) handlers = std::make_shared<Handlers>(*handlers);
    return *handlers;
}

void EventCore::AddHandler(EventHandler handler) {
    Handlers& list = Change();
    if (list.size() == list.capacity()) std::erase_if(list, [](const EventHandler& old) { return !CanRun(old); });
    list.push_back(std::move(handler));
}

void EventCore::RemoveHandler(const EventHandler& handler) {
    if (!handlers) return;
    for (size_t i = handlers->size(); i-- > 0;)
        if ((*handlers)[i].IsSameAs(handler)) {
            Handlers& list = Change();
            list.erase(list.begin() + ptrdiff_t(i));
            return;
        }
}

void EventCore::ReportCaughtException(const EventHandler& handler) {
    LogCaughtException(handler.life.IsAlive() ? handler.living : nullptr, "event handler");
}
