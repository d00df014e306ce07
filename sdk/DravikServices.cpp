/*
 * Keeps one shared object per type and the callbacks that wait for a type, both in a table behind
 * one lock. Adding an object stores it and takes its waiting callbacks out under the lock, then
 * runs them after it. Lookups copy the shared pointer out, so a caller's object stays alive even
 * when it is replaced or removed meanwhile. The end of a run empties the table.
 */
#include "sdk/DravikServices.h"

#include "engine/async/MainThread.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include <mutex>
#include <unordered_map>
#include <vector>

namespace {
struct Registrations {
    std::unordered_map<const std::type_info*, std::shared_ptr<void>> services;
    std::vector<std::pair<const std::type_info*, Callback<void(const std::shared_ptr<void>&)>>> waiting;
    static Registrations& Get();                // within the lock
};
struct EndOfRun {
    ~EndOfRun();
};
}
static std::mutex lock;
static PerRun<EndOfRun> endOfRun;               // the main thread's alone

Registrations& Registrations::Get() {
    static Registrations& registrations = *new Registrations;  // never destroyed: other threads ask until the very end
    // The end-of-run object belongs to the main thread, so other threads use the table without
    // touching it.
    if (MainThread::IsCurrent()) endOfRun.Get();
    return registrations;
}

// The services go after the lock, for one may still look for others when it goes, and even add some.
EndOfRun::~EndOfRun() {
    // Each round swaps the table for an empty one, and "last" is declared before the guard, so its
    // objects are destroyed after the unlock. With one service, the first round takes it and the
    // second finds nothing and ends; a service added by a destructor is caught by a further round.
    for (bool isEmpty = false; !isEmpty;) {
        Registrations last;
        std::lock_guard guard(lock);
        std::swap(last, Registrations::Get());
        isEmpty = last.services.empty() && last.waiting.empty();
    }
}

void DravikServices::AddService(const std::type_info& type, std::shared_ptr<void> service) {
    if (!service) throw ArgumentNullException("service");
    std::vector<Waiting> callbacks;
    std::shared_ptr<void> replaced;  // goes after the lock
    {
        std::lock_guard guard(lock);
        Registrations& registrations = Registrations::Get();
        replaced = std::exchange(registrations.services[&type], service);
        // The predicate also moves the matching callbacks out, so a callback that calls
        // WhenRegistered or AddService again can't disturb this list.
        std::erase_if(registrations.waiting, [&](auto& entry) {
            if (entry.first != &type) return false;
            callbacks.push_back(std::move(entry.second));
            return true;
        });
    }
    for (const Waiting& callback : callbacks) {
        // One callback's exception stops neither the others nor the caller that adds the service.
        try {
            callback(service);
        } catch (...) {
            LogCaughtException(nullptr, "A callback for " + ReadableName(type) + " failed");
        }
    }
}

std::shared_ptr<void> DravikServices::FindService(const std::type_info& type) {
    std::lock_guard guard(lock);
    const Registrations& registrations = Registrations::Get();
    const auto found = registrations.services.find(&type);
    return found == registrations.services.end() ? nullptr : found->second;
}

std::shared_ptr<void> DravikServices::GetService(const std::type_info& type) {
    if (std::shared_ptr<void> service = FindService(type)) return service;
    throw InvalidOperationException("No service is registered for " + ReadableName(type) + ".");
}

bool DravikServices::RemoveService(const std::type_info& type) {
    std::shared_ptr<void> removed;  // goes after the lock
    std::lock_guard guard(lock);
    Registrations& registrations = Registrations::Get();
    const auto found = registrations.services.find(&type);
    if (found == registrations.services.end()) return false;
    removed = std::move(found->second);
    registrations.services.erase(found);
    return true;
}

// The search and the entry into the waiting list share one lock, so a service added by another
// thread in between can't be missed.
void DravikServices::WhenRegistered(const std::type_info& type, Waiting callback) {
    std::shared_ptr<void> service;
    {
        std::lock_guard guard(lock);
        Registrations& registrations = Registrations::Get();
        const auto found = registrations.services.find(&type);
        if (found == registrations.services.end()) {
            registrations.waiting.emplace_back(&type, std::move(callback));
            return;
        }
        service = found->second;
    }
    // Runs unlocked, as the callback may use the services itself and the mutex is not recursive.
    // Here an exception does reach the caller.
    callback(service);
}
