#pragma once
#include "engine/base/Event.h"
#include "engine/scene/Component.h"

// Moves its content under the finger and lets it run on. The content is the child "Content", or the first one.
class ScrollView : public Component {
public:
    bool horizontal = false, vertical = true;
    bool hasInertia = true;
    float deceleration = 0.135f;                // part of the speed that is left after a second
    float elasticity = 0.1f;                    // seconds to come back from beyond an end; 0: stops hard there
    float scrollSensitivity = 1;                // to a mouse's wheel, which turns lists only
    Ref<RectTransform> content;

    Event<Vector2> onValueChanged;              // the new position
    Event<> onDragBegin, onDragEnd;

    Vector2 Position() const;                   // 0 … 1; x 0 is the left end, y 1 the top
    void SetPosition(Vector2 position);
    float VerticalPosition() const { return Position().y; }
    void SetVerticalPosition(float position);
    float HorizontalPosition() const { return Position().x; }
    void SetHorizontalPosition(float position);
    Vector2 Velocity() const { return velocity; }           // pixels a second
    void StopMovement() { velocity = Vector2(0); }
    bool IsDragging() const { return finger >= 0; }
    void Show(const RectTransform* element, float seconds = 0);     // scrolls until it is in view

protected:
    void OnWake() override;
    void OnLateFrame() override;
    void OnDisable() override;
    void OnDragBegin(const PointerEvent& event) override;
    void OnDrag(const PointerEvent& event) override;
    void OnDragEnd(const PointerEvent& event) override;

private:
    Vector2 Hidden() const;                     // how much larger the content is than the view
    Vector2 Offset() const;                     // of the content from its upper left place
    void SetOffset(Vector2 offset);
    void SlideTo(Vector2 offset, float seconds);
    Vector2 Beyond(Vector2 offset) const;       // how far an offset leaves the ends

    ScrollView* OuterViewFor(const PointerEvent& event) const;
    void RunOn(float seconds);
    void LetGo();
    bool TakesWheel() const;

    Vector2 velocity{0}, dragStart{0}, fingerStart{0}, lastOffset{0}, lastTold{-1e9f};
    Vector2 slideFrom{0}, slideTo{0};           // of Show and of a wheel
    float slideSeconds = 0, slidePassed = 0;
    bool isSliding = false;
    int finger = -1;
    Ref<ScrollView> handedTo;                   // has the present drag, which runs across this view
};
