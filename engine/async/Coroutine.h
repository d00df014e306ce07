// What tasks and routines have in common. The game includes Task.h, Routine.h or Wait.h instead.
#pragma once
#include "engine/scene/ComponentWork.h"
#include <coroutine>
#include <cstdint>
#include <memory>
#include <type_traits>

template <class T> class Ref;
struct FlowValues;

// One sleep of one coroutine. Waking it a second time, or after its end, does nothing.
struct SleepId {
    uint32_t slot = 0, sleep = 0;
};

// Base of the promises of all coroutines: lets them sleep, wakes them, and ends them with their component.
class Coroutine : public ComponentWork {
public:
    // Every wait calls this as its coroutine falls asleep; "begin" says where the sleep is woken from.
    void Sleep(void (*begin)(void* wait, SleepId id), void* wait);
    static void Wake(SleepId id);               // from any thread; it runs on from the main-thread queue
    static void Resume(SleepId id);             // at once; main thread, never from inside another coroutine
    static bool IsAsleep(SleepId id);

    void End() override;                        // runs the clean-up; one that is running ends at its next wait
    static void EndAll();                       // at the end of a run of the game

protected:
    Coroutine(std::coroutine_handle<> self, Component* component, Ends ends);
    ~Coroutine() override;

    // Its place in the table of coroutines, and the number of its life there.
    struct Place {
        uint32_t slot = 0, life = 0;
    };
    Place TakePlace();
    static Coroutine* Find(Place place);        // none once it has ended

private:
    friend class Routine;
    void LeaveRun();

    std::coroutine_handle<> self;
    uint32_t slot = 0;
    bool isRunning = true, mustEnd = false;
    FlowValues* flow = nullptr;                 // of FlowLocal: what is in force when it runs on,
    FlowValues* outerFlow;                      // and while it runs, what was in force before
};

// ---- below: how a promise finds the component that its coroutine works for

template <class T>
concept CoroutineLambda = requires { &std::remove_cvref_t<T>::operator(); };
template <class T> struct PointedComponent {
    static Component* Of(const T&) { return nullptr; }
    static constexpr bool isKnown = false;
};
template <class T>
    requires std::is_convertible_v<T*, Component*>
struct PointedComponent<T*> {
    static Component* Of(T* component) { return component; }
    static constexpr bool isKnown = true;
};
template <class T>
    requires std::is_convertible_v<T*, Component*>
struct PointedComponent<Ref<T>> {
    static Component* Of(const Ref<T>& component) { return component.Get(); }
    static constexpr bool isKnown = true;
};

template <class T> constexpr bool IsComponent = std::is_convertible_v<std::remove_cvref_t<T>*, Component*>;

// The component of a member function, or the one that a function takes by reference first.
inline Component* ComponentOf() { return nullptr; }
template <class First, class... Rest> Component* ComponentOf(const First& first, const Rest&... rest) {
    if constexpr (IsComponent<First>) return const_cast<First*>(&first);
    else if constexpr (CoroutineLambda<First>) {
        static_assert(
            std::is_empty_v<First>, "a coroutine outlives what its lambda holds: hand it over as parameters instead");
        return ComponentOf(rest...);
    } else return nullptr;
}

// The same for an object that is shared and knows it, by std::enable_shared_from_this.
inline std::shared_ptr<const void> SharedOwnerOf() { return nullptr; }
template <class First, class... Rest> std::shared_ptr<const void> SharedOwnerOf(const First& first, const Rest&...) {
    if constexpr (requires { first.weak_from_this(); }) return first.weak_from_this().lock();
    else return nullptr;
}
