#pragma once
#include "engine/scene/Component.h"

// In no scene: pictures have their colours in the scene files.
// Tints a picture as it starts; it stays as clear as it was.
class ColorFilter : public Component {
public:
    void ApplyColorFilter(Color filter);

    Ref<Image> targetRawImage;
    Color filterColor{1, 0, 1, 1};

protected:
    void OnStart() override { ApplyColorFilter(filterColor); }
};
