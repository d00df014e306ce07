/*
 * Plays the pending gain as a flight of icons and passes its course on to the bar. A request waits
 * for a clear menu, then Play starts the TokenFlight, whose beginning, landings and end open, feed
 * and close the bar's fill session. Finish then settles the gain, tells the caller and asks for
 * the claim, in that order.
 */
#include "liveops/collection_bar/ui/CollectionTokenGainFlyAnimation.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "liveops/collection_bar/ui/CollectionBarWidget.h"
#include "liveops/foundation/ui/TokenFlight.h"
#include <algorithm>

TYPE_TABLE(CollectionBar::CollectionTokenGainFlyAnimation, Component, FIELD(widget), FIELD(tokenCountOverride),
    FIELD(maxSpawnedIcons));

namespace CollectionBar {

PerRun<Ref<CollectionTokenGainFlyAnimation>> CollectionTokenGainFlyAnimation::Instance;

void CollectionTokenGainFlyAnimation::OnWake() {
    // The first to wake stays, and a later one does not push it out.
    if (!Instance) Instance = this;
}

bool CollectionTokenGainFlyAnimation::WillHandleTokenGain() {
    return CollectionBarManager::CanRunTokenSystem() && Instance && Instance->object->IsActive() && Instance->widget;
}

bool CollectionTokenGainFlyAnimation::IsHandling() const {
    const auto* flight = Get<TokenFlight>();
    return flight && flight->IsPlaying();
}

void CollectionTokenGainFlyAnimation::TryPlayTokenGainAnimation(Callback<void()> onComplete) {
    if (IsHandling()) return;
    Need<TokenFlight>(this).WhenMenuIsClear([this, onComplete] {
        Play(tokenCountOverride > 0 ? tokenCountOverride : *CollectionBarManager::PendingTokenGainToShow, onComplete);
    });
}

void CollectionTokenGainFlyAnimation::Play(int tokenCount, Callback<void()> onComplete) {
    // Checked again because the menu may have changed during the wait. On this way out onComplete
    // is not called.
    if (tokenCount < 1 || IsHandling() || !WillHandleTokenGain()) return;
    _onComplete = std::move(onComplete);
    _isCutShort = false;
    // Fixed at the start: with 12 tokens saved and 5 flying, the bar goes from 7 to 12, even if
    // more are won meanwhile.
    const int after = CollectionBarManager::instance->currentData.tokens;
    Need<TokenFlight>(this).Play({.tokens = tokenCount,
        .icons = std::min(tokenCount, maxSpawnedIcons),
        .onBegin =
            [=, this] {
                if (widget) widget->BeginTokenFlyFillSession(after - tokenCount, after);
            },
        .onLanded = [this](int) { NotifyLand(); },
        .onDone = [=, this] { Finish(after); }});
}

void CollectionTokenGainFlyAnimation::NotifyLand() {
    // One landing on an inactive object marks the whole flight, so Finish sets the bar to its end
    // count.
    if (!object->IsActive()) _isCutShort = true;
    if (widget && !_isCutShort) widget->OnFlyTokenLanded();
}

void CollectionTokenGainFlyAnimation::CompleteCurrentAnimationImmediately() {
    _isCutShort = true;
    Need<TokenFlight>(this).CompleteImmediately();
}

void CollectionTokenGainFlyAnimation::Finish(int tokensAfter) {
    // First of all, since the claim is refused while a gain is pending.
    CollectionBarManager::ClearPendingTokenGain();
    // Taken out before the call, so a callback that starts the next flight doesn't have its own
    // one wiped.
    const Callback<void()> onComplete = std::exchange(_onComplete, nullptr);
    if (object->IsBeingDestroyed()) return;  // with the menu
    if (widget && _isCutShort) widget->ForceCompleteFlyFill(tokensAfter);
    if (widget) widget->EndTokenFlyFillSession();
    if (onComplete) onComplete();
    if (object->IsActive()) CollectionBarWidget::TryBeginMilestoneSequencesOnAll();
}

}
