#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/Need.h"
#include "engine/ui/RectTransform.h"

namespace {
// Moves its element to a second place when, at its start, it doesn't fit into the given area.
class SafeAreaAlternate : public Component {
public:
    Ref<RectTransform> areaRect, alternateRect;

protected:
    void OnStart() override {
        RectTransform::LayOutAll();
        if (!Need<RectTransform>(this).IsInsideOfRectUI(areaRect)) object->SetPosition(alternateRect->Position());
    }
};
}

// In no scene: the canvas keeps all present screens clear of notches.
TYPE_TABLE(SafeAreaAlternate, Component, FIELD(areaRect), FIELD(alternateRect));
