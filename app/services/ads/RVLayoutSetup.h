#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

class Plate;
class RectTransform;

// Dresses a button in its usual look or in that of a discount. All fields are set in its file.
class RVLayoutSetup : public Component {
public:
    void SetOriginal();
    void SetDiscount();                         // with a little show

    Ref<Plate> background;
    std::string defaultStyle, discountStyle;    // of the background
    std::vector<Ref<Object>> defaultObjs, discountObjs;
    Ref<RectTransform> discountArea;            // the badge, which bounces up
    Ref<Particles> particle;                    // may be none

private:
    void Wear(bool isDiscount);
};
