#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

// Passes a press on its collider on to listeners of the scene file, at the end of the frame.
class BucketClickHandler : public Component {
public:
    Event<> OnBucketClicked;

protected:
    void OnPointerDown(const PointerEvent& event) override;

private:
    Routine RaiseAtEndOfFrame();
};
