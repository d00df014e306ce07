/*
 * Offers one more slot while a ring leaves the row of slots out of the dim. Opening records the
 * pose at rest of each slot and starts the shakes. Late frames then take the middle of the row
 * from those poses, project it through the level's camera, and put the ring there with the card
 * below it. Without a camera or a row the whole dim shows instead. Disabling ends the shakes and
 * puts the slots back.
 */
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/render/MeshRenderer.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/WaitAreaAddButton.h"
#include "game/end_of_level/PaymentRow.h"
#include "game/end_of_level/popups/EGPPopup.h"
#include "game/flow/tutorial/FTUEFocus.h"
#include "game/level/LevelBase.h"
#include <algorithm>

namespace {

// The first offer of space. It leaves the row of slots out of its dim, shakes them once, and stands below them.
class EGPOutOfSpaceAddSlotPromptPopup : public EGPContinuePopup {
public:
    // One tag for the turning and the moving shake, so that one KillTagged ends both and leaves a
    // slot's other tweens running.
    static constexpr const char* AreaShakeTweenId = "EGPOutOfSpaceAddSlotPopup_AreaShake";

    void OnClickClose() {
        PressCloseThen([this] { controller->OnCloseOutOfSpaceAddSlotPrompt(); });
    }

    Ref<FTUEFocus> slotFocus;
    Ref<Object> wholeDim;  // while there is no row to leave out
    Vector2 ringMargin{0};  // units: beyond the outer slots' middles; above and below the row's

    // Where the ring goes: to the row of slots as the level's camera sees it, and on by these.
    Ref<Camera> worldCamera;  // instead of the level's
    Ref<Object> slotWorldAnchorOverride;  // instead of the slots
    bool tryResolveSlotAreaByName = true;  // in a level without slots
    std::string slotAreaObjectName = "ItemArea";
    Vector3 slotHighlightWorldOffset{0};  // from the slots' floor to the middle of their buckets
    Vector3 slotHighlightCameraRelativeOffset{0};  // to its right, up and away from it
    // While autoSlotHighlightScreenOffsetYFromCamera is on, only x of this counts; y is computed.
    Vector2 slotHighlightScreenOffset{0, 165};  // pixels of the display
    bool scaleScreenOffsetByReferenceResolution = false;
    float referenceScreenHeight = 1792;

    // Its height there can follow the camera, and its size that height.
    bool autoSlotHighlightScreenOffsetYFromCamera = true;
    // At the reference size and height the offset is 15. A camera of size 8.4 at height 15 gives
    // 15 - 4.5454545 * (8.4 - 9.5) = 20, so a closer view lifts the ring.
    float slotHighlightRefOrthoSize = 9.5f, slotHighlightRefCamY = 15, slotHighlightRefScreenOffsetY = 15;
    float slotHighlightScreenOffsetYPerOrtho = -4.5454545f, slotHighlightScreenOffsetYPerCamY = -0.6818182f;
    bool autoScaleSlotFocusRingFromScreenOffsetY = true;
    // Between these two offsets the ring grows from its min to its max scale, and beyond them it
    // stays at the nearer end. An offset of 20 is (20 - 15) / 7.5 = 0.67 of the way, which makes a
    // scale of 1.08.
    float slotFocusRingScaleAtRefScreenOffsetY = 15, slotFocusRingScaleAtHighScreenOffsetY = 22.5f;
    float slotFocusRingScaleMin = 1, slotFocusRingScaleMax = 1.12f;

    bool slotFocusFollowWhileOpen = true;  // false: it stays after its first frames
    int slotFocusExtraRefreshFrames = 3;

    float areaShakeDuration = 1.05f, areaShakeStrength = 14, areaShakeRandomness = 65,
          areaShakePositionStrength = 0.085f;
    int areaShakeVibrato = 10;
    bool areaShakeFadeOut = true;

protected:
    EGPPopupId Id() const override { return EGPPopupId::OutofSpace_AddSlotPrompt; }
    void OnEnable() override;
    void OnLateFrame() override {
        // The count starts at 0, so with following off and 3 extra frames the ring is placed on
        // four late frames, 0 to 3.
        if (slotFocusFollowWhileOpen || framesOpen <= slotFocusExtraRefreshFrames)
            wholeDim->SetActive(!TryApplySlotFocus());
        framesOpen++;
    }
    void OnDisable() override;

private:
    struct RestPose {
        Ref<Object> slot;
        Vector3 position;
        Quaternion rotation;
    };

    const Camera* ResolveSlotHighlightCamera() const;
    bool TryGetSlotRowCenterWorldPosition(Vector3& center, float& length) const;
    float ComputeDynamicSlotHighlightScreenOffsetY(const Camera& camera) const;
    float ComputeSlotFocusRingScale(float offsetY) const;
    Vector2 ScreenOffset(const Camera& camera) const;
    bool TryApplySlotFocus();
    void PlayAreaShake();
    void StopAreaShake();

    // Also the ring's list of slots: while it is empty, the row has to come from the override or
    // the named area.
    std::vector<RestPose> _areaShakeRestore;
    int framesOpen = 0;
};

void EGPOutOfSpaceAddSlotPromptPopup::OnEnable() {
    // The base fills the payment row, and PulseBestPayment looks at which of its buttons shows, so
    // the base goes first.
    EGPContinuePopup::OnEnable();
    Pop(payments->object, 0.12f);
    Pop(closeButton, 0.24f);
    PulseBestPayment();
    PlayAreaShake();
    framesOpen = 0;
    const EGPPopupView* next = controller->GetPopupView(EGPPopupId::OutOfSpace_FreeSpaceOfferPopup);
    if (auto* popup = next ? next->Get<EGPPopup>() : nullptr) popup->PreloadOfferVideo();
}

void EGPOutOfSpaceAddSlotPromptPopup::OnDisable() {
    EGPContinuePopup::OnDisable();
    StopAreaShake();
    // PlayAreaShake switched these buttons off, so the search has to take in inactive ones.
    for (WaitAreaAddButton* button : FindAll<WaitAreaAddButton>(true)) button->UpdateUI();
}

const Camera* EGPOutOfSpaceAddSlotPromptPopup::ResolveSlotHighlightCamera() const {
    // The camera set in the template wins, then the level's, then the main one. The result may
    // still be null, which TryApplySlotFocus checks.
    if (worldCamera) return worldCamera;
    const LevelBase* level = LevelBase::instance;
    return level && level->levelCamera ? level->levelCamera.Get() : Camera::Main();
}

// By the poses at rest, so that the ring doesn't shake along. The length is that between the outer slots' middles.
bool EGPOutOfSpaceAddSlotPromptPopup::TryGetSlotRowCenterWorldPosition(Vector3& center, float& length) const {
    // Starts inside out, so that the first slot sets both corners. If none does, least.x stays
    // above most.x and that tells that there are no slots. A single slot makes them equal: it
    // counts, with length 0.
    Vector3 least(1e9f), most(-1e9f);
    for (const RestPose& pose : _areaShakeRestore) {
        if (!pose.slot) continue;
        // The recorded position is local, so it goes through the parent as that stands now, and
        // the row is still found if the parent has moved.
        const Vector3 place = pose.slot->Parent()->PointToWorld(pose.position);
        least = glm::min(least, place);
        most = glm::max(most, place);
    }
    const bool hasSlots = least.x <= most.x;
    center = (least + most) / 2.0f;
    length = hasSlots ? most.x - least.x : 0;
    // The override moves only the middle; the length still comes from the slots, if there are any.
    if (slotWorldAnchorOverride) center = slotWorldAnchorOverride->Position();
    if (slotWorldAnchorOverride || hasSlots) return true;
    const Object* area =
        tryResolveSlotAreaByName && !slotAreaObjectName.empty() ? FindObject(slotAreaObjectName) : nullptr;
    if (!area) return false;
    const std::vector<MeshRenderer*> meshes = area->GetAllInChildren<MeshRenderer>(true);
    // Starts from the first mesh and not from an empty box, which would pull the world's origin
    // into the bounds. An area without meshes counts as a point at its position. The length stays
    // 0 here, so the ring gets its size from the margins alone.
    Bounds all = meshes.empty() ? Bounds{area->Position(), area->Position()} : meshes[0]->WorldBounds();
    for (const MeshRenderer* mesh : meshes) all.Include(mesh->WorldBounds());
    center = all.Center();
    return true;
}

float EGPOutOfSpaceAddSlotPromptPopup::ComputeDynamicSlotHighlightScreenOffsetY(const Camera& camera) const {
    // A camera that isn't orthographic has no such size to go by, so a fixed 5 is put into the
    // formula.
    const float size = camera.isOrthographic ? camera.orthographicSize : 5;
    return slotHighlightRefScreenOffsetY + slotHighlightScreenOffsetYPerOrtho * (size - slotHighlightRefOrthoSize) +
           slotHighlightScreenOffsetYPerCamY * (camera.Position().y - slotHighlightRefCamY);
}

float EGPOutOfSpaceAddSlotPromptPopup::ComputeSlotFocusRingScale(float offsetY) const {
    if (!autoScaleSlotFocusRingFromScreenOffsetY) return 1;
    const float range = slotFocusRingScaleAtHighScreenOffsetY - slotFocusRingScaleAtRefScreenOffsetY;
    // Equal ends would divide by zero; they count as the low end and give the min scale.
    const float part =
        range == 0 ? 0 : std::clamp((offsetY - slotFocusRingScaleAtRefScreenOffsetY) / range, 0.0f, 1.0f);
    return slotFocusRingScaleMin + (slotFocusRingScaleMax - slotFocusRingScaleMin) * part;
}

Vector2 EGPOutOfSpaceAddSlotPromptPopup::ScreenOffset(const Camera& camera) const {
    Vector2 offset = slotHighlightScreenOffset;
    if (autoSlotHighlightScreenOffsetYFromCamera) offset.y = ComputeDynamicSlotHighlightScreenOffsetY(camera);
    // Comes after the automatic height, so that one is scaled too, and so is what the ring's scale
    // is computed from. With a display 896 pixels high and a reference of 1792, an offset of 15
    // becomes 7.5.
    if (scaleScreenOffsetByReferenceResolution && referenceScreenHeight > 0.1f)
        offset *= Canvas::Scale() * Canvas::Height / referenceScreenHeight;
    return offset;
}

bool EGPOutOfSpaceAddSlotPromptPopup::TryApplySlotFocus() {
    const Camera* camera = ResolveSlotHighlightCamera();
    Vector3 row;
    float length;
    if (!camera || !TryGetSlotRowCenterWorldPosition(row, length)) {
        slotFocus->Unfocus();
        return false;
    }
    // The first offset is along the world's axes, the second along the camera's, so it is turned
    // with the camera before it is added.
    row += slotHighlightWorldOffset + camera->object->Rotation() * slotHighlightCameraRelativeOffset;
    const Vector3 middle = camera->WorldToScreen(row);
    // A point level with the camera or behind it has no usable place on the display.
    if (middle.z <= 0) {
        slotFocus->Unfocus();
        return false;
    }
    // Projects a second point one world unit to the camera's right; the distance on the display,
    // divided by the canvas scale, is the size of a world unit in canvas units.
    const float pixelsPerUnit = (camera->WorldToScreen(row + camera->object->Right()).x - middle.x) / Canvas::Scale();
    const Vector2 offset = ScreenOffset(*camera);
    const float scale = ComputeSlotFocusRingScale(offset.y);
    RectTransform* ring = RectTransform::Of(slotFocus->focusImage);
    slotFocus->Focus(middle.x + offset.x, middle.y + offset.y, scale);
    // A row of length 4 with margins of 0.5 and 1, at 50 canvas units to the world unit, makes a
    // ring of 250 by 100.
    ring->SetSize((Vector2(length, 0) + 2.0f * ringMargin) * pixelsPerUnit);
    RectTransform* card = RectTransform::Of(popupRoot);
    // Needs the ring placed and sized by the lines above. It leaves 80 between the ring's lower
    // edge and the card's upper one, if both have their pivot in the middle: a ring at 100, 200
    // high at scale 1, puts a card of 600 at 100 - 400 - 80 = -380, with its top at -80 and the
    // ring's bottom at 0.
    card->SetAnchoredPosition({0, ring->AnchoredPosition().y - (scale * ring->Size().y + card->Size().y) / 2 - 80});
    return true;
}

void EGPOutOfSpaceAddSlotPromptPopup::PlayAreaShake() {
    // Puts the slots back first, so that a shaken pose is never recorded as the one at rest.
    StopAreaShake();
    if (!BucketAreas::instance) return;
    // The ring would cut it in two, and the card sells the same.
    for (WaitAreaAddButton* button : FindAll<WaitAreaAddButton>()) button->object->SetActive(false);
    for (Object* slot : BucketAreas::instance->waitingAreas) {
        if (!slot) continue;
        Tweens::Complete(slot);  // it may still be making room for another
        // Has to stand between the Complete above and the shakes below: earlier it would hold a
        // pose halfway through a move, later one that is already shaken.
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
    // Comes before the loop asks IsTweening, or a shake that still runs would pass for a slot
    // making room.
    Tweens::KillTagged(AreaShakeTweenId);
    // The list is emptied as it is taken, so a second call puts nothing back.
    for (const RestPose& pose : std::exchange(_areaShakeRestore, {})) {
        if (!pose.slot) continue;
        const bool makesRoom = Tweens::IsTweening(pose.slot);           // for a slot that was bought
        // A slot that is still being moved keeps its present x, which belongs to that move; y and
        // z return to rest. Otherwise the whole position does.
        pose.slot->SetLocalPosition(
            {makesRoom ? pose.slot->LocalPosition().x : pose.position.x, pose.position.y, pose.position.z});
        pose.slot->SetLocalRotation(pose.rotation);
    }
}

}

// The two optional fields have something to fall back on: the level's camera, and the slots
// themselves.
TYPE_TABLE(EGPOutOfSpaceAddSlotPromptPopup, EGPContinuePopup, FIELD(slotFocus), FIELD(wholeDim), FIELD(ringMargin),
    OPTIONAL_FIELD(worldCamera), OPTIONAL_FIELD(slotWorldAnchorOverride), FIELD(tryResolveSlotAreaByName),
    FIELD(slotAreaObjectName), FIELD(slotHighlightWorldOffset), FIELD(slotHighlightCameraRelativeOffset),
    FIELD(slotHighlightScreenOffset), FIELD(scaleScreenOffsetByReferenceResolution), FIELD(referenceScreenHeight),
    FIELD(autoSlotHighlightScreenOffsetYFromCamera), FIELD(slotHighlightRefOrthoSize), FIELD(slotHighlightRefCamY),
    FIELD(slotHighlightRefScreenOffsetY), FIELD(slotHighlightScreenOffsetYPerOrtho),
    FIELD(slotHighlightScreenOffsetYPerCamY), FIELD(autoScaleSlotFocusRingFromScreenOffsetY),
    FIELD(slotFocusRingScaleAtRefScreenOffsetY), FIELD(slotFocusRingScaleAtHighScreenOffsetY),
    FIELD(slotFocusRingScaleMin), FIELD(slotFocusRingScaleMax), FIELD(slotFocusFollowWhileOpen),
    FIELD(slotFocusExtraRefreshFrames), FIELD(areaShakeDuration), FIELD(areaShakeStrength), FIELD(areaShakeVibrato),
    FIELD(areaShakeRandomness), FIELD(areaShakeFadeOut), FIELD(areaShakePositionStrength), METHOD(OnClickClose));
