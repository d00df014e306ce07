#pragma once

class Component;

// Something that works for a component over time and ends with it: a routine or a task. Who runs the
// work makes and frees it; the component only keeps a list. Destroying a work takes it off the list.
class ComponentWork {
public:
    // A routine ends when its object is switched off, a task only when the component dies.
    enum class Ends : unsigned char { WithActivity, WithLife };

    ComponentWork() = default;
    ComponentWork(const ComponentWork&) = delete;
    void Join(Component* newOwner, Ends newEnds);
    void Leave();
    Component* Owner() const { return owner; }  // none before Join and after Leave

    // Called once, when it has just left the list. It may run clean-up that throws, starts or ends others.
    virtual void End() = 0;

protected:
    virtual ~ComponentWork() { Leave(); }

private:
    friend class Component;
    friend class SceneRuntime;
    Component* owner = nullptr;
    ComponentWork* next = nullptr;
    ComponentWork* previous = nullptr;
    Ends ends = Ends::WithLife;
};
