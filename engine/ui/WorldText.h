#pragma once
#include "engine/scene/Component.h"

// Text that stands in the scene and faces the eye: counters, percents. White, heavy, with a dark outline.
class WorldText : public Component {
public:
    std::string text;
    float size = 0.4f;                          // height of a line in units, in the object's scale
    Color color;
    Color outline = Color::Hex(0x24306a);
    float outlineWidth = 0.1f;                  // on each side, in parts of the size
    bool isCovered = false;                     // true: things in front of it hide it
    int order = 50;                             // among clear things

    void SetText(std::string_view newText) { text = newText; }

protected:
    void OnEnable() override;
    void OnDisable() override;
};
