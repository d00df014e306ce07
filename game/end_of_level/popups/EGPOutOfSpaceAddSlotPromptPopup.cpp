#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"
#include "game/conveyor/BucketAreas.h"
#include "game/end_of_level/PaymentRow.h"
#include "game/end_of_level/popups/EGPPopup.h"
#include "game/flow/tutorial/FTUEFocus.h"
#include "game/level/LevelBase.h"
#include <algorithm>

namespace {

// The first offer of space. It leaves the row of slots out of its dim, shakes them once, and stands below them.
class EGPOutOfSpaceAddSlotPromptPopup : public EGPContinuePopup {
public:
    static constexpr const char* AreaShakeTweenId = "EGPOutOfSpaceAddSlotPopup_AreaShake";

    void OnClickClose() {
        PressCloseThen([this] { controller->OnCloseOutOfSpaceAddSlotPrompt(); });
    }

    Ref<FTUEFocus> slotFocus;
    Ref<Object> wholeDim;  // while there is no row to leave out
    Vector3 slotHighlightWorldOffset{0};  // from the slots' floor to the middle of their buckets
    Vector2 ringMargin{0};  // units: beyond the outer slots' middles; above and below the row's
    float areaShakeDuration = 1.05f, areaShakeStrength = 14, areaShakeRandomness = 65,
          areaShakePositionStrength = 0.085f;
    int areaShakeVibrato = 10;
    bool areaShakeFadeOut = true;

protected:
    EGPPopupId Id() const override { return EGPPopupId::OutofSpace_AddSlotPrompt; }
    void OnEnable() override;
    void OnLateFrame() override { wholeDim->SetActive(!TryApplySlotFocus()); }
    void OnDisable() override;

private:
    struct RestPose {
        Ref<Object> slot;
        Vector3 position;
        Quaternion rotation;
    };

    bool TryApplySlotFocus();
    void PlayAreaShake();
    void StopAreaShake();

    std::vector<RestPose> _areaShakeRestore;
};

void EGPOutOfSpaceAddSlotPromptPopup::OnEnable() {
    EGPContinuePopup::OnEnable();
    Pop(payments->object, 0.12f);
    Pop(closeButton, 0.24f);
    PulseBestPayment();
    PlayAreaShake();
}

void EGPOutOfSpaceAddSlotPromptPopup::OnDisable() {
    EGPContinuePopup::OnDisable();
    StopAreaShake();
}

// By the poses at rest, so that the ring doesn't shake along.
bool EGPOutOfSpaceAddSlotPromptPopup::TryApplySlotFocus() {
    const LevelBase* level = LevelBase::instance;
    const Camera* camera = level && level->levelCamera ? level->levelCamera.Get() : Camera::Main();
    Vector3 least(1e9f), most(-1e9f);
    for (const RestPose& pose : _areaShakeRestore) {
        if (!pose.slot) continue;
        const Vector3 place = pose.slot->Parent()->PointToWorld(pose.position) + slotHighlightWorldOffset;
        least = glm::min(least, place);
        most = glm::max(most, place);
    }
    const Vector3 row = (least + most) / 2.0f;
    if (!camera || least.x > most.x || camera->WorldToScreen(row).z <= 0) {
        slotFocus->Unfocus();
        return false;
    }
    const Vector3 middle = camera->WorldToScreen(row);
    const float pixelsPerUnit = (camera->WorldToScreen(row + camera->object->Right()).x - middle.x) / Canvas::Scale();
    RectTransform* ring = RectTransform::Of(slotFocus->focusImage);
    slotFocus->Focus(middle.x, middle.y, 1);
    ring->SetSize((Vector2(most.x - least.x, 0) + 2.0f * ringMargin) * pixelsPerUnit);
    RectTransform* card = RectTransform::Of(popupRoot);
    card->SetAnchoredPosition({0, ring->AnchoredPosition().y - (ring->Size().y + card->Size().y) / 2 - 80});
    return true;
}

void EGPOutOfSpaceAddSlotPromptPopup::PlayAreaShake() {
    StopAreaShake();
    if (!BucketAreas::instance) return;
    for (Object* slot : BucketAreas::instance->waitingAreas) {
        if (!slot) continue;
        Tweens::Complete(slot);  // it may still be making room for another
        _areaShakeRestore.push_back({slot, slot->LocalPosition(), slot->LocalRotation()});
        Tweens::ShakeRotation(slot, areaShakeDuration, areaShakeStrength * Vector3(1, 1, 0.35f), areaShakeVibrato,
            areaShakeRandomness, areaShakeFadeOut)
            .SetUnscaled()
            .SetTag(AreaShakeTweenId);
        if (areaShakePositionStrength > 0)
            Tweens::ShakePosition(slot, areaShakeDuration, areaShakePositionStrength * Vector3(1, 1, 0.5f),
                areaShakeVibrato, areaShakeRandomness, areaShakeFadeOut)
                .SetUnscaled()
                .SetTag(AreaShakeTweenId);
    }
}

void EGPOutOfSpaceAddSlotPromptPopup::StopAreaShake() {
    Tweens::KillTagged(AreaShakeTweenId);
    for (const RestPose& pose : std::exchange(_areaShakeRestore, {})) {
        if (!pose.slot) continue;
        pose.slot->SetLocalPosition(pose.position);
        pose.slot->SetLocalRotation(pose.rotation);
    }
}

}

TYPE_TABLE(EGPOutOfSpaceAddSlotPromptPopup, EGPContinuePopup, FIELD(slotFocus), FIELD(wholeDim),
    FIELD(slotHighlightWorldOffset), FIELD(ringMargin), FIELD(areaShakeDuration), FIELD(areaShakeStrength),
    FIELD(areaShakeVibrato), FIELD(areaShakeRandomness), FIELD(areaShakeFadeOut), FIELD(areaShakePositionStrength),
    METHOD(OnClickClose));
