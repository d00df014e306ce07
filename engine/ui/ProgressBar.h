#pragma once
#include "engine/scene/Component.h"

// Shows how far something is. Its child "Fill" grows within the bar and keeps its round ends.
class ProgressBar : public Component {
public:
    float value = 0;                            // 0 … 1
    void Set(float newValue, float seconds = 0);            // moves there in that time

protected:
    void OnLateFrame() override;

private:
    float shown = -1;
};
