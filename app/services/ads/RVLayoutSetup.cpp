/*
 * Switches a button between two looks by restyling its plate and showing one of two sets of
 * objects. Both public methods first kill the tweens aimed at this component, so that a show cut
 * short can't change the look later.
 */
#include "app/services/ads/RVLayoutSetup.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Plate.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"

TYPE_TABLE(RVLayoutSetup, Component, FIELD(background), FIELD(defaultStyle), OPTIONAL_FIELD(defaultObjs),
    FIELD(discountStyle), FIELD(discountArea), FIELD(discountObjs), OPTIONAL_FIELD(particle));

void RVLayoutSetup::Wear(bool isDiscount) {
    background->SetStyle(isDiscount ? discountStyle : defaultStyle);
    for (Object* part : discountObjs) part->SetActive(isDiscount);
    for (Object* part : defaultObjs) part->SetActive(!isDiscount);
    if (isDiscount && particle) particle->Play();
}

void RVLayoutSetup::SetOriginal() {
    Tweens::Kill(this);                         // the discount may still be on its way
    // A killed show leaves the plate at whatever scale it had reached.
    background->object->SetLocalScale(1);
    Wear(false);
}

void RVLayoutSetup::SetDiscount() {
    Tweens::Kill(this);
    // The look changes in the callback, while the plate is at its smallest; the badge moves only
    // once the plate is back at 1.
    Tweens::NewSequence()
        .Append(Tweens::Scale(background->object, 0.8f, 0.3f).SetEase(Ease::OutCubic))
        .AppendCallback([this] { Wear(true); })
        .Append(Tweens::Scale(background->object, 1, 0.3f).SetEase(Ease::OutBack))
        .Append(UiMoves::AnchoredMove(discountArea, {discountArea->AnchoredPosition().x, 50}, 0.5f)
                .SetEase(Ease::OutBounce))
        .SetUnscaled()
        .SetTarget(this);
}
