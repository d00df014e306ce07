#pragma once
#include <cstdint>
#include <new>
#include <type_traits>
#include <utility>

// Counts the runs of the game in this process; each call makes every PerRun value start afresh.
void BeginNewRun();
extern uint32_t currentRun;

// Process-wide state that each run of the game creates anew, such as a service's shared instance.
// Use: static PerRun<Ref<SoundManager>> instance;     Nothing happens before its first use.
template <class T> class PerRun {
public:
    constexpr PerRun() : nothing() {}
    ~PerRun() { if (run) value.~T(); }
    PerRun(const PerRun&) = delete;

    T& Get() {
        if (run != currentRun) {
            if (run) value.~T();
            run = 0;
            new (&value) T();
            run = currentRun;
        }
        return value;
    }
    T& operator*() { return Get(); }
    decltype(auto) operator->() {
        if constexpr (requires(T& t) { t.operator->(); }) return Get().operator->();
        else return &Get();
    }
    operator T&() { return Get(); }
    template <class U> PerRun& operator=(U&& newValue) { Get() = std::forward<U>(newValue); return *this; }
    template <class U> requires std::is_convertible_v<T, U*>
    operator U*() { return Get(); }             // so that a PerRun<Ref<Hud>> passes as a Hud*
    bool operator==(decltype(nullptr)) { return !static_cast<bool>(Get()); }
    explicit operator bool() { return static_cast<bool>(Get()); }

private:
    union { char nothing; T value; };
    uint32_t run = 0;
};
