#pragma once
#include "engine/scene/Component.h"
#include <limits>

class Graphic;
class LayoutGroup;

// The place of an interface element within its parent's rectangle, in pixels of a 1080 x 1920 screen. An element
// without one fills its parent.
//
// Files give distances from the parent's edges, as one measures them in a picture; two of left, right and width
// (top, bottom and height) are enough. What is missing follows from the content, and without any it is centred:
//     "RectTransform": { "left": 36, "right": 36, "top": 34, "height": 92 }
//
// Code may also use anchors, as fractions of the parent from its lower left corner, and the pivot's distance from
// them, y up. Both forms and the object's own position agree at any time, so tweens may move any of them.
class RectTransform final : public Component {
public:
    static constexpr float Unset = std::numeric_limits<float>::infinity();
    float left = Unset, right = Unset, top = Unset, bottom = Unset, width = Unset, height = Unset;
    void Place();                               // after a change of these; waking does it, too

    Vector2 anchorMin{0.5f}, anchorMax{0.5f}, pivot{0.5f};          // turns and scales about the pivot
    void SetAnchors(Vector2 min, Vector2 max);  // keeps AnchoredPosition and SizeDelta
    void SetPivot(Vector2 newPivot);            // the rectangle stays where it is
    Vector2 AnchoredPosition() const;
    void SetAnchoredPosition(Vector2 position);
    Vector2 SizeDelta() const { return sizeDelta; }         // size beyond that of the anchors
    void SetSizeDelta(Vector2 size);

    Vector2 Size() const { return size; }
    void SetSize(Vector2 newSize);              // whatever the anchors are
    void SetWidth(float newWidth) { SetSize({newWidth, size.y}); }
    void SetHeight(float newHeight) { SetSize({size.x, newHeight}); }
    Vector4 LocalArea() const;                  // left, bottom, right, top, counted from the pivot

    float minWidth = 0;                         // where the content decides
    std::string bleed;                          // edges that run on to the display's: "bottom", "left right", "all"
    bool ignoresLayout = false;                 // a layout above leaves it alone
    float share = 0;                            // of the space that a layout has left over

    void WorldCorners(Vector3 corners[4]) const;            // lower left, upper left, upper right, lower right
    bool Contains(Vector2 displayPosition) const;
    Vector2 ToLocal(Vector2 displayPosition) const;         // from the pivot
    Vector2 OnDisplay() const;                  // where the pivot lies
    bool IsInsideOfRectUI(const RectTransform* other) const;      // wholly
    RectTransform* ParentRect() const;
    static RectTransform* Of(const Object* object);         // none when it has no rectangle

    void LayOut();                              // everything in it at once, instead of at the frame's end
    static void LayOutAll();

protected:
    void OnWake() override;
    int ExecutionOrder() const override { return -1000; }

private:
    friend class Canvas;
    friend class LayoutGroup;
    friend struct Layouter;
    void Follow() const;                        // takes over what moved the object itself
    void Settle();                              // writes size and position for the parent as it is
    void FitContent();
    Vector2 OwnSize() const {
        return {
            unstretched.x == Unset ? sizeDelta.x : unstretched.x, unstretched.y == Unset ? sizeDelta.y : unstretched.y};
    }
    Vector2 AnchorPoint() const;                // from the parent's pivot
    void KnowComponents() const;                // looks for the next two when the object got others
    LayoutGroup* Layout() const;

    mutable Vector2 anchoredPosition{0};
    mutable Vector2 lastLocal{0};               // as last written to the object
    Vector2 sizeDelta{100}, size{100};
    Vector2 parentSize{0}, parentPivot{0.5f};
    Vector2 growsFrom{0.5f};                    // the point that stays when the content changes the size
    Vector4 lastPut{Unset};                     // by a layout: a tween may move it on from there
    Vector2 unstretched{Unset};                 // its own size where a layout made it larger
    mutable Ref<LayoutGroup> layout;
    mutable std::vector<Ref<Graphic>> graphics;
    mutable size_t knownComponents = 0;
    mutable const Component* lastComponent = nullptr;
    bool fitsWidth = false, fitsHeight = false, isPlaced = false;
};
