#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Exceptions.h"
#include "sdk/util/LightLock.h"
#include <memory>

enum class LazyMode {
    None,                       // one thread only
    PublicationOnly,            // several threads may make a value; the first one made counts
    ExecutionAndPublication,    // made exactly once; the others wait
};

// A value that is made on first use and can be made anew after a reset.
template <class T> class LazyRef {
public:
    explicit LazyRef(Callback<std::shared_ptr<T>()> valueFactory, LazyMode mode = LazyMode::ExecutionAndPublication)
        : valueFactory(std::move(valueFactory)), mode(mode) {
        if (!this->valueFactory) throw ArgumentNullException("valueFactory");
    }

    std::shared_ptr<T> Reference() {
        if (std::shared_ptr<T> made = value.load()) return made;
        if (mode != LazyMode::ExecutionAndPublication) return Publish(valueFactory());
        LightLock::Guard guard(lock);
        std::shared_ptr<T> made = value.load();
        return made ? made : Publish(valueFactory());
    }
    std::shared_ptr<T> operator->() { return Reference(); }
    bool IsValueCreated() const { return value.load() != nullptr; }
    void Reset() { value.store(nullptr); }

private:
    std::shared_ptr<T> Publish(std::shared_ptr<T> made) {
        std::shared_ptr<T> none;
        return value.compare_exchange_strong(none, made) ? made : none;
    }
    Callback<std::shared_ptr<T>()> valueFactory;
    LazyMode mode;
    std::atomic<std::shared_ptr<T>> value;
    LightLock lock;                             // held while the factory runs
};
