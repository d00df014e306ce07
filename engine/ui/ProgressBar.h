#pragma once
#include "engine/scene/Component.h"

// Shows how far something is. Its child "Fill" grows within the bar and keeps its round ends; a child "Text" may say
// it.
class ProgressBar : public Component {
public:
    float value = 0;  // 0 … 1
    float covered = 0;  // pixels at its end that something lies on: only a full bar runs on behind that
    void Set(float newValue, float seconds = 0);  // moves there in that time; 0: at once

protected:
    void OnLateFrame() override;

private:
    float from = 0, seconds = 0, passed = 0, shown = -1;
};
