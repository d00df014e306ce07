#include "liveops/foundation/ui/RewardFlight.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/platform/Haptics.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Likeness.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/DataManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/coins/CoinAnimationUI.h"
#include <algorithm>

TYPE_TABLE(
    RewardFlight, Component, FIELD(coinTarget), FIELD(lifeTarget), FIELD(boosterTarget), FIELD(homeTab), FIELD(popups));

PerRun<Ref<RewardFlight>> RewardFlight::Instance;

Object* RewardFlight::TargetOf(EventRewardKind kind) const {
    if (kind == EventRewardKind::Coins) return coinTarget;
    if (kind == EventRewardKind::EndlessLives) return lifeTarget;
    const float x = boosterTarget ? boosterTarget->Position().x : 0;
    return x > 0 && x < Display::Size().x ? boosterTarget : homeTab;
}

// The uppermost card with a button that closes it. A gift box may still lie over it.
static Object* CardToClose(const Object* popups) {
    for (int i = popups->ChildCount(); i-- > 0;) {
        Object* each = popups->Child(i);
        if (!each->IsActiveSelf()) continue;
        const Object* close = each->name == "Card" ? each->Find("Close") : nullptr;
        if (close && close->IsActive()) return each;
        if (Object* card = CardToClose(each)) return card;
    }
    return nullptr;
}

void RewardFlight::Fly(EventRewardKind kind, int amount, const Object* from, float lower) {
    RewardFlight* self = Instance;
    if (!self || !self->IsActiveAndEnabled() || !from || amount <= 0) return;
    const bool isCoin = kind == EventRewardKind::Coins, isLife = kind == EventRewardKind::EndlessLives;
    Ref<Object> target = self->TargetOf(kind);
    if (!target) return;
    if (isCoin || isLife) target = self->ShowAbove(target->Parent(), lower)->Find(target->name);

    const int icons = std::min(amount, isCoin ? 7 : 3);
    self->flying += icons;
    if (isCoin) self->flyingCoins += icons;
    const IconFlight flight{.icon = isCoin ? nullptr : EventRewardIcon(kind),
        .coinBounceDuration = 0.2f,
        .coinFadeInDuration = 0.1f,
        .coinScaleEnd = 0.7f,
        .coinRotationSpeed = isCoin ? 720.0f : 0};
    flight.Fly(self->object, from, target, icons, [=](int landed) { self->OnLanded(kind, landed == 1); });
}

static int StoredCoins() { return DataManager::instance ? DataManager::instance->money : 0; }

PaidCoins::PaidCoins(int justBefore) : known(StoredCoins() - justBefore) {}

void PaidCoins::CountAsTheyLand() {
    const int coins = StoredCoins() - std::exchange(known, StoredCoins());
    RewardFlight* flight = RewardFlight::Instance;
    if (coins <= 0 || !flight || flight->flyingCoins == 0 || !CoinAnimationUI::Instance) return;
    flight->uncounted += coins;
    CoinAnimationUI::Instance->TakeOff(coins);
}

void RewardFlight::OnLanded(EventRewardKind kind, bool isFirst) {
    const bool isCoin = kind == EventRewardKind::Coins;
    SoundManager::Play(isCoin ? "Collect Coin" : "Collect");
    if (isFirst) {
        Haptics::Play(Haptic::Light);
        PulseCounter(TargetOf(kind));
    }
    flying--;
    if (!isCoin) return;
    const int share = uncounted / flyingCoins--;            // the last one brings all that is left
    uncounted -= share;
    if (share > 0 && CoinAnimationUI::Instance) CoinAnimationUI::Instance->Land(share);
}

// ---- the counters above

Object* RewardFlight::ShowAbove(Object* counter, float lower) {
    ForgetGone();
    auto shown = std::ranges::find(above, counter, [](const Shown& each) { return each.counter.Get(); });
    if (shown == above.end()) {
        Object* likeness = MakeLikeness(counter, object);
        likeness->SetAsFirstSibling();
        auto* group = likeness->AddComponent<CanvasGroup>();
        group->alpha = 0;
        group->fadesAsOne = true;
        shown = above.insert(above.end(), {counter, likeness, lower});
        Follow(*shown);
    }
    FadeCounter(*shown, 1);
    return shown->likeness;
}

// How far the card covers the counter's foot.
static float Overlap(const Object* card, const Object* counter) {
    Vector3 cardAt[4], counterAt[4];            // from the lower left corner on
    RectTransform::Of(card)->WorldCorners(cardAt);
    RectTransform::Of(counter)->WorldCorners(counterAt);
    return cardAt[1].y - counterAt[0].y;
}

void RewardFlight::Follow(const Shown& shown) const {
    Object* card = popups ? CardToClose(popups) : nullptr;
    Object* layer = card ? card->Parent() : object;
    if (shown.likeness->Parent() != layer) {
        shown.likeness->SetParent(layer);
        shown.likeness->SetSiblingIndex(card ? card->SiblingIndex() : 0);
    }
    Need<RectTransform>(shown.counter).LayOut();            // a new text would be squeezed into the old width
    const float scale = object->Scale().y, lift = card ? Overlap(card, shown.counter) : 0;
    shown.likeness->SetPosition(
        shown.counter->Position() + Vector3(0, std::clamp(lift, 0.0f, 22 * scale) - shown.lower * scale, 0));
    UpdateLikeness(shown.likeness, shown.counter);
}

Tween& RewardFlight::FadeCounter(Shown& shown, float alpha) {
    auto* group = shown.likeness->Get<CanvasGroup>();
    Tweens::Kill(group);
    shown.isLeaving = alpha == 0;
    return UiMoves::Fade(group, alpha, 0.15f).SetUnscaled();
}

// A likeness goes once it has faded, or with the card that it lies behind.
void RewardFlight::ForgetGone() {
    std::erase_if(above, [](const Shown& each) { return !each.counter || !each.likeness; });
}

void RewardFlight::OnLateFrame() {
    ForgetGone();
    for (Shown& each : above) {
        Follow(each);
        if (flying > 0 || each.isLeaving) continue;
        FadeCounter(each, 0).SetDelay(0.5f).OnComplete([gone = each.likeness] { gone->Destroy(); });
    }
}

// What is under way ends here: the counters of the next scene show all that the player has.
void RewardFlight::OnDisable() {
    for (Object* flown : object->Children()) {
        Tweens::Kill(flown);
        flown->Destroy();
    }
    for (const Shown& each : above)
        if (each.likeness) each.likeness->Destroy();
    if (uncounted > 0 && CoinAnimationUI::Instance) CoinAnimationUI::Instance->Land(uncounted);
    flying = flyingCoins = uncounted = 0;
    above.clear();
}
