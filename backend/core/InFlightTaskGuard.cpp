#include "backend/core/InFlightTaskGuard.h"

#include "engine/base/Exceptions.h"

namespace Nakama {

static Task<void> Drive(std::shared_ptr<InFlightTaskGuard::Factory> factory) {
    co_await Yield();
    auto work = (*factory)();
    co_await work;
}

static bool IsRunning(const Task<void>& task) { return task.IsSet() && !task.IsCompleted(); }

Task<void> InFlightTaskGuard::RunOrJoin(Factory factory) {
    if (!factory) throw ArgumentNullException("factory");
    if (!IsRunning(unscoped.task)) unscoped.task = Drive(std::make_shared<Factory>(std::move(factory)));
    return unscoped.task;
}

Task<void> InFlightTaskGuard::RunOrJoin(const std::string& scope, CancellationToken lifetime, Factory factory) {
    if (scope.empty()) throw ArgumentException("A non-empty scope is required.", "scope");
    if (!factory) throw ArgumentNullException("factory");
    Flight& flight = scoped[scope];
    if (!IsRunning(flight.task) || flight.lifetime.IsCancelled())
        flight = {Drive(std::make_shared<Factory>(std::move(factory))), std::move(lifetime)};
    else if (!flight.lifetime.CanBeCancelled()) flight.lifetime = std::move(lifetime);  // the first one that can end
    return flight.task;
}

void InFlightTaskGuard::Reset() {
    unscoped = {};
    scoped.clear();
}

}
