#pragma once
#include "engine/base/Callback.h"
#include "engine/base/Ref.h"
#include "engine/scene/Object.h"

template <class T> struct TypeTableOf;
class ComponentWork;
struct PointerEvent;

// Gives an object a behaviour. Life: wake (when the object first becomes active, inside the creating
// call), enable, start (before its first step, trigger or frame), frames while active, disable,
// destroy. What leaves one of these calls is caught and logged, and the frame goes on.
// Overrides never call the base: an empty OnFrame takes the component off the list of frames.
class Component : public Living {
public:
    Object* object = nullptr;                   // set once, before wake; never none while it lives

    void SetEnabled(bool enabled);
    bool IsEnabled() const { return isEnabled; }
    bool IsActiveAndEnabled() const { return isEnabled && object->IsActive(); }
    void Destroy();                             // this component alone, at the frame's end
    uint32_t CallLater(float seconds, Callback<void()> call);       // game time; dropped when the component dies
    void CancelCall(uint32_t callLater);        // what CallLater gave; 0 or a past one does nothing
    void StopAllRoutines();

    template <class T> T* Get() const { return object->Get<T>(); }
    Vector3 Position() const { return object->Position(); }

protected:
    friend class Object;
    friend class ComponentWork;
    friend class SceneRuntime;
    Component() = default;
    ~Component() override;

    virtual int ExecutionOrder() const { return 0; }        // lower ones wake, start and step first
    virtual void OnWake() {}
    virtual void OnEnable() {}
    virtual void OnStart() {}
    virtual void OnFixedStep();
    virtual void OnFrame();
    virtual void OnLateFrame();
    virtual void OnDisable() {}
    virtual void OnDestroy() {}
    virtual void OnPause(bool) {}               // the game was minimised, or came back
    virtual void OnFocus(bool) {}
    virtual void OnQuit() {}
    virtual void OnTriggerEnter(Collider*) {}
    virtual void OnPointerDown(const PointerEvent&);      // on a collider or an interface element of this object
    virtual void OnPointerUp(const PointerEvent&);
    virtual void OnPointerClick(const PointerEvent&);
    virtual void OnPointerEnter(const PointerEvent&);
    virtual void OnPointerExit(const PointerEvent&);
    virtual void OnDragBegin(const PointerEvent&);
    virtual void OnDrag(const PointerEvent&);
    virtual void OnDragEnd(const PointerEvent&);

private:
    friend struct TypeTableOf<Component>;
    ComponentWork* firstWork = nullptr;         // routines and tasks, in the order in which they began
    int order = 0;                              // its ExecutionOrder, asked once
    bool isEnabled = true, hasWoken = false, hasStarted = false;
    bool isRunning = false;                     // between its enable and its disable
    bool isWaitingForStart = false, isBeingDestroyed = false, isEnding = false;
    uint8_t wantedSteps = 7, joinedSteps = 0;   // one bit each: fixed steps, frames, late frames
};
