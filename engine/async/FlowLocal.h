#pragma once
#include <memory>

struct FlowValues;

// The part of FlowLocal that needs no type.
class FlowLocalCore {
protected:
    const void* Find() const;                   // none when nothing was set in this flow
    void Put(std::shared_ptr<const void> value) const;      // none: takes it away
};

// A value that follows a task through its awaits and into the tasks and worker jobs that it starts. What
// is set inside a task stays unseen by its caller; work posted to the main thread starts without values.
// Use: static FlowLocal<bool> isInsideSave;
template <class T> class FlowLocal : FlowLocalCore {
public:
    FlowLocal() = default;
    FlowLocal(const FlowLocal&) = delete;
    T Get() const {
        const void* value = Find();
        return value ? *static_cast<const T*>(value) : T();
    }
    void Set(T value) const { Put(std::make_shared<const T>(std::move(value))); }
    void Clear() const { Put(nullptr); }
};

// The values in force on this thread. Whoever holds a pointer to some counts as their user.
class Flow {
public:
    static FlowValues* Keep();                  // the present ones, counted once more
    static FlowValues* Swap(FlowValues* values);            // puts others in their place and hands them over
    static void Drop(FlowValues* values);
};

// Puts values in force for as long as it stands.
class FlowScope {
public:
    explicit FlowScope(FlowValues* values = nullptr) : before(Flow::Swap(values)) {}
    ~FlowScope() { Flow::Drop(Flow::Swap(before)); }
    FlowScope(const FlowScope&) = delete;

private:
    FlowValues* before;
};
