#pragma once
#include "engine/base/Callback.h"
#include <memory>
#include <type_traits>
#include <typeinfo>

// Where the SDK, the backend packages and the game find each other's services: one shared object per
// interface, for one run of the game. From any thread.
// Use: DravikServices::Add<IStorageService>(storage);  DravikServices::Get<IStorageService>()->Flush();
class DravikServices {
public:
    template <class T> using Service = std::shared_ptr<std::type_identity_t<T>>;

    template <class T> static void Add(Service<T> service) {  // replaces an earlier one
        AddService(typeid(T), std::move(service));
    }
    template <class T> static Service<T> Get() {  // throws InvalidOperationException when there is none
        return std::static_pointer_cast<T>(GetService(typeid(T)));
    }
    template <class T> static Service<T> TryGet() {  // or none
        return std::static_pointer_cast<T>(FindService(typeid(T)));
    }
    template <class T> static bool TryGet(std::shared_ptr<T>& service) {
        service = TryGet<T>();
        return service != nullptr;
    }
    template <class T> static bool IsRegistered() { return FindService(typeid(T)) != nullptr; }
    template <class T> static bool Remove() { return RemoveService(typeid(T)); }

    // Runs the callback once: now when the service is there, else when it is added next.
    template <class T>
    static void WhenServiceRegistered(Callback<void(const std::shared_ptr<std::type_identity_t<T>>&)> callback) {
        WhenRegistered(typeid(T),
            [callback](const std::shared_ptr<void>& service) { callback(std::static_pointer_cast<T>(service)); });
    }

private:
    using Waiting = Callback<void(const std::shared_ptr<void>&)>;
    static void AddService(const std::type_info& type, std::shared_ptr<void> service);
    static std::shared_ptr<void> GetService(const std::type_info& type);
    static std::shared_ptr<void> FindService(const std::type_info& type);
    static bool RemoveService(const std::type_info& type);
    static void WhenRegistered(const std::type_info& type, Waiting callback);
};
