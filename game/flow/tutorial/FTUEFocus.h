#pragma once
#include "engine/scene/Component.h"

// A ring round something on the screen, with the rest dimmed. See the template UI/Focus.
class FTUEFocus : public Component {
public:
    void Focus(float screenX, float screenY, float scale);      // pixels of the display
    void FocusWorld(Vector3 point, const Camera* camera = nullptr);
    void Unfocus();

    Ref<Object> focusImage, backgroundImage;    // set by the template
};
