#pragma once
#include "engine/scene/Component.h"
#include "game/conveyor/boosters/BoosterTypes.h"

// Lies behind the panel in which a booster waits for its target: a tap beside the board calls the booster off.
class PanelBackgroundHandler : public Component {
public:
    BoosterTypes panelType = BoosterTypes::MoveBlockedBucket;   // or FillABucket; set in the scene file

protected:
    friend struct TypeTableOf<PanelBackgroundHandler>;
    void OnEnable() override;
    void OnStart() override;
    void OnPointerClick(const PointerEvent& event) override;

private:
    void OnToggled(bool isOpen) { object->SetActive(isOpen); }
    Routine AllowClicks();
    bool canBeClicked = false;                  // not by the tap that opened it
};
