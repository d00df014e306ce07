/*
 * Shows tokens that were gained but not yet presented as a flight into the season button.
 * TryPlayTokenGainAnimation first sets arc and badge back to their state before the gain, then
 * waits for the menu to be clear. Fly hands the tokens to TokenFlight, whose reports move arc and
 * badge on through Land, and the end of the flight clears the pending gain.
 */
#include "liveops/season_pass/ui/PassTokenGainFlyAnimation.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "liveops/foundation/ui/TokenFlight.h"
#include "liveops/season_pass/PassProgression.h"
#include "liveops/season_pass/ui/SeasonButtonFillBar.h"
#include <algorithm>

TYPE_TABLE(GlimraPass::PassTokenGainFlyAnimation, Component, FIELD(fillBar));

namespace GlimraPass {

PerRun<Ref<PassTokenGainFlyAnimation>> PassTokenGainFlyAnimation::Instance;

void PassTokenGainFlyAnimation::OnWake() {
    if (!Instance) Instance = this;
}

// When this is false, SeasonButtonFillBar plays the gain as ticks instead, so a missing bar or
// target doesn't lose it.
bool PassTokenGainFlyAnimation::WillHandleTokenGain() {
    return Instance && Instance->object->IsActive() && Instance->fillBar && Need<TokenFlight>(*Instance).targetPosition;
}

int PassTokenGainFlyAnimation::PendingGain() {
    if (!PassProgression::instance) return 0;
    // With 30 tokens pending but a total of 12, only 12 can be shown; more would put the starting
    // count below zero.
    return std::min(*PassProgression::PendingTokenGainToShow, PassProgression::instance->TotalTokens());
}

bool PassTokenGainFlyAnimation::IsHandling() const { return Need<TokenFlight>(this).IsPlaying(); }

void PassTokenGainFlyAnimation::TryPlayTokenGainAnimation() {
    if (PendingGain() <= 0 || IsHandling() || !WillHandleTokenGain()) return;
    tokensInFlight = PendingGain();
    landedTokens = 0;
    // Done before the wait, or the arc would already show the new total and then drop back when
    // the flight starts.
    ShowWhatHasLanded();
    Need<TokenFlight>(this).WhenMenuIsClear([this] { Fly(); });
}

void PassTokenGainFlyAnimation::Fly() {
    tokensInFlight = PendingGain();             // while they waited a new season may have begun without them
    if (tokensInFlight <= 0) return;
    const Ref<PassTokenGainFlyAnimation> self = this;  // leaving the menu ends the flight, too
    Need<TokenFlight>(this).Play({.tokens = tokensInFlight,
        .icons = tokensInFlight,
        .onLanded =
            [self](int landed) {
                if (self) self->Land(landed);
            },
        .onDone =
            [self] {
                if (self) self->tokensInFlight = 0;
                // Outside the check on purpose: the gain counts as shown even if this component is
                // gone by then.
                PassProgression::ClearPendingTokenGain();
            }});
}

void PassTokenGainFlyAnimation::Land(int landed) {
    // Stored even when the object is inactive, so a later ShowWhatHasLanded starts from the right
    // count. It is the sum so far, not the latest addition.
    landedTokens = landed;
    if (!object->IsActive() || object->IsBeingDestroyed()) return;
    ShowWhatHasLanded();
}

void PassTokenGainFlyAnimation::ShowWhatHasLanded() {
    if (tokensInFlight <= 0 || !fillBar || !PassProgression::instance) return;
    // With a total of 50, 8 in flight and 3 of them landed, this shows 45.
    const int shown = std::max(PassProgression::instance->TotalTokens() - tokensInFlight + landedTokens, 0);
    fillBar->SetFillForTokenCount(shown);
    fillBar->UpdateNotificationForTokenCount(shown);
}

void PassTokenGainFlyAnimation::CompleteCurrentAnimationImmediately() { Need<TokenFlight>(this).CompleteImmediately(); }

}
