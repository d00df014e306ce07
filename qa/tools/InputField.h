#pragma once
#include "engine/scene/Component.h"

// A line that testers type into, for as long as it is shown. It writes to the Label on its object.
class InputField : public Component {
public:
    std::string text;
    std::string placeholder;                    // shown while it is empty

protected:
    void OnFrame() override;
};
