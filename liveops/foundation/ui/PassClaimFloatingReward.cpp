#include "liveops/foundation/ui/PassClaimFloatingReward.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/UiMoves.h"
#include "game/conveyor/boosters/ExtraSlotIconOverrideUtility.h"

TYPE_TABLE(GlimraPass::PassClaimFloatingReward, Component, FIELD(spawnScaleMultiplier), FIELD(moveUpAmount),
    FIELD(duration), FIELD(moveEase), FIELD(container));

namespace GlimraPass {

PerRun<Ref<PassClaimFloatingReward>> PassClaimFloatingReward::Instance;

void PassClaimFloatingReward::OnWake() {
    if (Instance) return object->Destroy();
    Instance = this;
    object->KeepAcrossScenes();
}

Object* PassClaimFloatingReward::ShowFloatingReward(
    const RectTransform* source, const Template* form, int minimum, int coins) {
    if (!source || !form) return nullptr;
    Object* reward = Need(form).Create(container);
    ExtraSlotIconOverrideUtility::TryReplaceImagesInHierarchy(reward);
    const std::vector<Label*> labels = reward->GetAllInChildren<Label>(true);
    if (minimum > 0 && !labels.empty()) labels[0]->SetText("x" + ThousandsApart(minimum));
    if (minimum > 0 && coins > 0 && labels.size() > 1) labels[1]->SetText(ThousandsApart(coins));
    return Float(reward, source);
}

Object* PassClaimFloatingReward::ShowFloatingRewardFromSource(const RectTransform* source) {
    return source ? Float(MakeLikeness(source->object, container), source) : nullptr;
}

Object* PassClaimFloatingReward::Float(Object* reward, const RectTransform* source) const {
    const Vector3 middle = source->object->PointToWorld({(Vector2(0.5f) - source->pivot) * source->Size(), 0});
    const float scale = source->object->Scale().x / container->Scale().x;
    if (auto* rect = RectTransform::Of(reward)) rect->SetPivot(Vector2(0.5f));
    reward->SetPosition(middle);
    reward->SetLocalScale((scale < 0.01f ? 1 : scale) * spawnScaleMultiplier);
    auto* group = reward->Get<CanvasGroup>();
    if (!group) group = reward->AddComponent<CanvasGroup>();
    group->interactable = group->blocksTouches = false;
    Sequence& rise = Tweens::NewSequence();
    rise.Append(Tweens::LocalMoveY(reward, reward->LocalPosition().y + moveUpAmount, duration).SetEase(moveEase));
    rise.Join(UiMoves::Fade(group, 0, duration).SetEase(Ease::InQuad));
    rise.SetUnscaled().SetTarget(reward).OnComplete([reward] { reward->Destroy(); });
    return reward;
}

}
