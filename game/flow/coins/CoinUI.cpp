/*
 * Turns an image about its z axis by the time of each frame and hides it through its alpha alone,
 * so a hidden coin stays active and goes on turning.
 */
#include "game/flow/coins/CoinUI.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Time.h"
#include "engine/ui/Image.h"
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(CoinUI, Component, OPTIONAL_FIELD(coinImage), FIELD(rotationSpeed), FIELD(autoRotate));

void CoinUI::OnWake() {
    if (!coinImage) coinImage = Get<Image>();
    HideCoin();
}

void CoinUI::Show(bool isShown) {
    if (coinImage) coinImage->SetAlpha(isShown ? 1 : 0);
}

void CoinUI::OnFrame() {
    if (autoRotate) object->SetLocalRotation(object->LocalRotation() * Euler(0, 0, rotationSpeed * Time::Delta()));
}
