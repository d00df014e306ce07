#pragma once
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

// Counts the runs of the game in this process; each call ends every PerRun value, newest first.
void BeginNewRun();
extern uint32_t currentRun;
extern void (*endCoroutines)();                 // set by who runs them: they go before the values that they use

// The part of PerRun that needs no type: the list of values that exist.
class PerRunValue {
protected:
    friend void BeginNewRun();
    constexpr PerRunValue() = default;
    void Created(void (*end)(PerRunValue*));
    void Destroyed();
    bool exists = false;

private:
    void (*end)(PerRunValue*) = nullptr;
    PerRunValue* older = nullptr;
};

// Process-wide state that each run of the game creates anew, such as a service's shared instance.
// Use: static PerRun<Ref<SoundManager>> instance;     Nothing happens before its first use.
template <class T> class PerRun : PerRunValue {
public:
    constexpr PerRun() : nothing() {}
    ~PerRun() {
        if (exists) End(this);
    }
    PerRun(const PerRun&) = delete;

    T& Get() {
        if (!exists) {
            new (&value) T();
            Created(&End);
        }
        return value;
    }
    T& operator*() { return Get(); }
    decltype(auto) operator->() {
        if constexpr (requires(T& t) { t.operator->(); }) return Get().operator->();
        else return &Get();
    }
    operator T&() { return Get(); }
    template <class U> PerRun& operator=(U&& newValue) {
        Get() = std::forward<U>(newValue);
        return *this;
    }
    template <class U>
        requires std::is_convertible_v<T, U*>
    // So that a PerRun<Ref<Hud>> passes as a Hud*.
    operator U*() {
        return Get();
    }
    bool operator==(decltype(nullptr)) { return !static_cast<bool>(Get()); }
    explicit operator bool() { return static_cast<bool>(Get()); }

private:
    static void End(PerRunValue* self) {
        static_cast<PerRun*>(self)->value.~T();
        static_cast<PerRun*>(self)->Destroyed();
    }
    union {
        char nothing;
        T value;
    };
};
