#pragma once
#include "engine/scene/Component.h"

// A coin that spins, and is clear until somebody shows it. On the template UI/FlyingIcon.
class CoinUI : public Component {
public:
    void ShowCoin() { Show(true); }
    void HideCoin() { Show(false); }

    Ref<Image> coinImage;                       // else its own
    float rotationSpeed = 360;                  // degrees a second
    bool autoRotate = true;

protected:
    void OnWake() override;
    void OnFrame() override;

private:
    void Show(bool isShown);
};
