#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include <memory>

class MeshRenderer;

// Text that stands in the scene and faces the eye: counters, percents. White, heavy, with a dark outline. Things in
// front of it don't hide it, except for the cover.
class WorldText : public Component {
public:
    WorldText();
    ~WorldText() override;

    static PerRun<Ref<MeshRenderer>> cover;     // something large that comes close to the eye for a while

    std::string text;
    float size = 0.4f;                          // height of a line in units, in the object's scale
    Color color;
    Color outline = Color::Hex(0x24306a);
    float outlineWidth = 0.1f;                  // on each side, in parts of the size
    int order = 50;                             // higher ones lie on top

    void SetText(std::string_view newText) { text = newText; }

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    friend struct WorldTexts;
    std::unique_ptr<struct TextLayout> layout;
    std::string laidOut;                        // the text that the layout shows
};
