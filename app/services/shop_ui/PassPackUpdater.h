#pragma once
#include "engine/scene/Component.h"

// Dresses the shop's season pass pack for players who have other boosters than the classic three.
class PassPackUpdater : public Component {
public:
    Ref<Image> background, boosterIcon;

protected:
    void OnStart() override;
};
