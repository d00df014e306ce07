/*
 * Play takes a gain and starts a routine that shows the amount, launches the icons one by one and
 * waits until each has landed and been destroyed. Every way out goes through End, which clears the
 * tweens and tokens and calls onDone; CompleteImmediately takes that way early after reporting the
 * full amount. Waiting for a clear menu is a routine of its own that only makes the given call, so
 * Play itself doesn't look at the menu. The flag isPlaying guards both Play and the early end.
 */
#include "liveops/foundation/ui/TokenFlight.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Haptics.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/ui/ShineAnimationCaller.h"
#include <algorithm>
#include <cmath>

TYPE_TABLE(TokenFlight, Component, FIELD(iconTemplate), FIELD(icon), OPTIONAL_FIELD(targetPosition),
    OPTIONAL_FIELD(levelNumber), FIELD(textAmount), FIELD(tokenImage), OPTIONAL_FIELD(shineAnimationCaller),
    OPTIONAL_FIELD(landParticle), FIELD(startDelay), FIELD(jumpDuration), FIELD(spawnStaggerDelay), FIELD(arcHeight),
    FIELD(spawnCircleRadius), FIELD(iconScaleUpDuration), FIELD(iconMoveUpAmount), FIELD(iconMoveUpDuration),
    FIELD(textScaleUpDuration), FIELD(textHoldDuration), FIELD(textMoveUpAmount), FIELD(textMoveUpAndFadeDuration),
    FIELD(easeType), FIELD(hapticOnLand));

void TokenFlight::WhenMenuIsClear(Callback<void()> call) {
    whenClear = std::move(call);
    // One waiting routine serves all who ask; a later call only replaces the callback it will
    // find.
    if (!deferral) deferral = WaitForTheMenu();
}

// Race and journey come first as soon as they wish to open, all else while it is up.
bool TokenFlight::IsMenuTaken() const {
    using Arbiter = MainMenuPopupCollision;
    return Arbiter::ShouldDeferTokenGainFlyAnimationsOnMainMenu() ||
           Arbiter::IsAutoOfferMainMenuSequentialGateActive() ||
           !Arbiter::TryGetActivePresentationBlockReasonForLiveOps(nullptr).empty();
}

bool TokenFlight::IsAboutToPlay() const { return bool(deferral) && !IsMenuTaken(); }

Routine TokenFlight::WaitForTheMenu() {
    while (IsMenuTaken()) {
        while (IsMenuTaken()) co_await NextFrame();
        co_await UnscaledSeconds(0.1f);         // where one card goes, the next may come
    }
    const Callback<void()> call = std::exchange(whenClear, nullptr);
    if (call) call();
}

void TokenFlight::Play(TokenGain newGain) {
    if (isPlaying) return;
    gain = std::move(newGain);
    isPlaying = true;
    textAmount->SetText("+" + std::to_string(gain.tokens));
    // Without a target or on an inactive object, onLanded and onDone are called before Play
    // returns, and onBegin is not called at all.
    if (!targetPosition || !object->IsActive()) return CompleteImmediately();
    flight = Fly();
}

Routine TokenFlight::Fly() {
    co_await UnscaledSeconds(startDelay);
    if (gain.onBegin) gain.onBegin();
    ShowAmount();
    co_await UnscaledSeconds(textScaleUpDuration);
    for (int i = 0; i < gain.icons; i++) {
        if (i > 0) co_await UnscaledSeconds(spawnStaggerDelay);
        // Each icon carries the running total, rounded: 10 tokens on 3 icons land as 3, 7 and 10.
        // With more icons than tokens a total can repeat.
        Launch(int(std::lrint(double(i + 1) / gain.icons * gain.tokens)));
    }
    while (std::ranges::any_of(flying, [](Object* each) { return each != nullptr; })) co_await NextFrame();
    // Without icons nothing lands, so the whole amount is reported here.
    if (gain.icons <= 0 && gain.onLanded) gain.onLanded(gain.tokens);
    End();
}

// Side by side with what the last win has brought for other events, over the next level's box.
void TokenFlight::TakePlaceInRow() {
    constexpr float gap = 50, aboveNumber = 208;
    // Widths of 110 and 150 make a row of 310 with centres at 55 and 235; less half the row, that
    // is -100 and 80. A single flight ends up at 0.
    float row = -gap, place = 0;
    for (const TokenFlight* each : FindAll<TokenFlight>()) {
        // Flights still in their start delay count too: Play has already set their flag and their
        // text, so their width is known.
        if (!each->isPlaying) continue;
        const float width = std::max(each->textAmount->ContentSize(Canvas::Width).x, 110.0f);  // of its picture
        if (each == this) place = row + gap + width / 2;
        row += gap + width;
    }
    if (!levelNumber) return;
    const Object* panel = levelNumber->Parent();
    // The place is worked out beside the number and carried over in world space, as this object
    // may hang under another parent.
    object->SetPosition(panel->PointToWorld(levelNumber->LocalPosition() + Vector3(place - row / 2, aboveNumber, 0)));
}

void TokenFlight::ShowAmount() {
    TakePlaceInRow();
    Object* amount = textAmount->object;
    tokenImage->sprite = icon;
    const Ref<CanvasGroup> group = amount->Get<CanvasGroup>();
    // The last showing left the amount transparent and moved up, so alpha, place and scale all
    // start anew.
    group->alpha = 1;
    amount->SetActive(true);
    amount->SetLocalPosition(Vector3(0));
    amount->SetLocalScale(0);
    Sequence& show = Tweens::NewSequence();
    show.Append(Tweens::Scale(amount, 1, textScaleUpDuration).SetEase(Ease::OutBack)).AppendInterval(textHoldDuration);
    show.Append(Tweens::LocalMoveY(amount, textMoveUpAmount, textMoveUpAndFadeDuration).SetEase(easeType));
    show.Join(UiMoves::Fade(group, 0, textMoveUpAndFadeDuration)).SetUnscaled().SetTarget(this);
}

void TokenFlight::Launch(int landsOn) {
    Object* token = Need(iconTemplate).Create(object);
    Need<Image>(token).sprite = icon;
    textAmount->object->SetAsLastSibling();
    flying.push_back(token);
    // The square root spreads the icons evenly over the circle's area; without it they would crowd
    // the middle. A random value of 0.25 gives 15 of a radius of 30.
    const float angle = Random::Range(0.0f, 2 * Pi), far = spawnCircleRadius * std::sqrt(Random::Value());
    const Vector3 spawn{far * std::cos(angle), far * std::sin(angle), 0},
        start = spawn + Vector3(0, iconMoveUpAmount, 0);
    token->SetLocalPosition(spawn);
    token->SetLocalScale(0);

    const auto jump = [=, this](float t) {
        // Worked out anew at each update, so the token still arrives if the target moves. If the
        // target is gone, it comes down where it started.
        const Vector3 end = targetPosition ? object->PointToLocal(targetPosition->Position()) : start;
        // The way eases out while the arc peaks halfway: at t = 0.5 the token has covered 0.75 of
        // the distance and is lifted by the full arcHeight.
        token->SetLocalPosition(
            start + (end - start) * (1 - (1 - t) * (1 - t)) + Vector3(0, arcHeight * 4 * t * (1 - t), 0));
    };
    Sequence& way = Tweens::NewSequence();
    way.Append(Tweens::Scale(token, 1, iconScaleUpDuration).SetEase(Ease::OutBack));
    way.Append(Tweens::LocalMove(token, start, iconMoveUpDuration).SetEase(easeType));
    way.Append(Tweens::Value(0, 1, jumpDuration, jump))
        .Join(Tweens::Scale(token, 1.15f, 0.35f * jumpDuration).SetEase(easeType));
    way.Append(Tweens::Scale(token, 1, 0.15f * jumpDuration).SetEase(easeType));
    // The token is the target here, not this component, so End has to kill these tweens token by
    // token.
    way.SetUnscaled().SetTarget(token).OnComplete([=, this] { Land(token, landsOn); });
}

void TokenFlight::Land(Object* flown, int landsOn) {
    flown->Destroy();
    // The pitch rises with the total: 3 of 10 tokens sound at 1.12, the last at 1.4. The lower
    // bound of 1 avoids a division by zero.
    SoundManager::Play("Collect", 1 + 0.4f * float(landsOn) / float(std::max(gain.tokens, 1)));
    if (hapticOnLand) Haptics::Play(Haptic::Light);
    if (shineAnimationCaller) shineAnimationCaller->TriggerScaleUpAnimation();
    if (landParticle) landParticle->Restart();
    if (gain.onLanded) gain.onLanded(landsOn);
}

void TokenFlight::CompleteImmediately() {
    if (!isPlaying) return;
    flight.Stop();
    // This is the total, not what is still in the air, so it is right even after some icons have
    // landed.
    if (gain.onLanded) gain.onLanded(gain.tokens);
    End();
}

void TokenFlight::End() {
    Tweens::Kill(this);
    if (textAmount) textAmount->object->SetActive(false);
    for (Object* token : std::exchange(flying, {})) {
        if (!token) continue;
        // Killed before it is destroyed, so that no Land follows once the total has been told.
        Tweens::Kill(token);
        token->Destroy();
    }
    isPlaying = false;
    // The gain is emptied before the call, so onDone finds the flight over and can't be called a
    // second time for it.
    if (const Callback<void()> onDone = std::exchange(gain, {}).onDone) onDone();
}
