#pragma once
#include <cstdint>
#include <type_traits>

// The place of one living thing in the table of lives. Main thread only.
struct LifeHandle {
    uint32_t slot = 0, generation = 0;
    bool IsAlive() const { return generations[slot] == generation; }        // slot 0 equals no handle
    bool operator==(const LifeHandle&) const = default;
    static const uint32_t* generations;         // one per slot, grown by Living
};

// Base of everything that a Ref can point to: objects, components, tweens.
class Living {
public:
    Living();
    virtual ~Living();
    Living(const Living&) = delete;
    Living& operator=(const Living&) = delete;
    LifeHandle Life() const { return life; }

protected:
    void EndLife();                             // every Ref to it equals none from now on

private:
    LifeHandle life;
};

[[noreturn]] void ThrowMissingReference(const char* type);
template <class T> const char* TypeNameOf() { return __PRETTY_FUNCTION__; }

// The only way to keep an object or a component over time. One to something destroyed equals
// none; using a missing one throws MissingReference. T may be an incomplete type or an interface.
template <class T> class Ref {
public:
    Ref() = default;
    Ref(decltype(nullptr)) {}
    Ref(T* target) : pointer(target), life(LifeOf(target)) {}
    template <class U>
        requires std::is_convertible_v<U*, T*>
    Ref(const Ref<U>& other) : pointer(other.Get()), life(pointer ? other.Life() : LifeHandle()) {}

    T* Get() const { return life.IsAlive() ? pointer : nullptr; }
    operator T*() const { return Get(); }
    T* operator->() const {
        if (!life.IsAlive()) ThrowMissingReference(TypeNameOf<T>());
        return pointer;
    }
    T& operator*() const { return *operator->(); }
    LifeHandle Life() const { return life; }
    bool WasSet() const { return life.slot != 0; }          // even if its target is gone by now

private:
    static LifeHandle LifeOf(T* target) {
        if (!target) return {};
        if constexpr (std::is_base_of_v<Living, T>) return target->Life();
        else if (auto* living = dynamic_cast<const Living*>(target)) return living->Life();
        return {};
    }

    T* pointer = nullptr;
    LifeHandle life;
};
