#pragma once
#include "engine/scene/Component.h"

// Left where a bucket has started from; goes as soon as one of the three sides beside and behind it is open.
class NavmeshBlocker : public Component {
public:
    float rayDistance = 1.5f;
    int rayLayerMask = -1;                      // all layers

protected:
    void OnFrame() override;

private:
    int framesSeen = 0;                         // the first two only let the board settle
};
