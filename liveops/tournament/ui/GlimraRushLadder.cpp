#include "liveops/tournament/ui/GlimraRushLadder.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Label.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "liveops/tournament/GlimraRushManager.h"
#include <algorithm>

TYPE_TABLE(GlimraRush::GlimraRushLadder, Component, FIELD(multiplierHighlights), FIELD(startDelay), FIELD(fadeDuration),
    FIELD(scaleDuration), FIELD(scaleEase));
TYPE_TABLE(GlimraRush::GlimraRushSuccessMultiplier, GlimraRush::GlimraRushLadder, FIELD(glimraRushIcon), FIELD(title),
    FIELD(stage), FIELD(jumpPower), FIELD(jumpDuration), FIELD(firstJumpDuration), FIELD(offscreenLeftOffset),
    FIELD(iconTargetScale), FIELD(iconPositionYOffset));
TYPE_TABLE(GlimraRush::GlimraRushFailMultiplier, GlimraRush::GlimraRushLadder, FIELD(frame));

namespace GlimraRush {

static const GlimraRushManager* JoinedRush() {
    const GlimraRushManager* rush = GlimraRushManager::instance;
    return rush && rush->IsActiveEventRunning() && rush->currentData.isStarted ? rush : nullptr;
}

// ---- the light

int GlimraRushLadder::StairOf(int step) const {
    return std::max(0, std::min(step, int(multiplierHighlights.size()) - 1));
}

Object* GlimraRushLadder::LitStair() const {
    for (int i = 0; i < int(multiplierHighlights.size()); i++)
        if (LightOf(i)->IsActiveSelf()) return multiplierHighlights[size_t(i)];
    return nullptr;
}

void GlimraRushLadder::Light(int step, int highest) {
    const int litStair = StairOf(step), last = int(multiplierHighlights.size()) - 1;
    Tweens::Kill(this);
    if (const GlimraRushManager* rush = GlimraRushManager::instance) {
        PutInTheMiddle(std::min(last, rush->GetMaxMultiplierIndex()) + 1);
        for (int i = 0; i <= last; i++)
            for (Label* label : multiplierHighlights[size_t(i)]->GetAllInChildren<Label>(true))
                label->SetText("x" + std::to_string(rush->GetMultiplierValue(i < last ? i : std::max(i, highest))));
    }
    for (int i = 0; i <= last; i++) {
        const Ref<Object> light = LightOf(i);
        light->SetActive(i == litStair);
        light->SetLocalScale(1);
        Need<CanvasGroup>(light).alpha = 1;
        if (i == litStair) multiplierHighlights[size_t(i)]->SetAsLastSibling();
    }
}

void GlimraRushLadder::PutInTheMiddle(int stairs) {
    const auto rect = [this](int stair) -> RectTransform& {
        return Need<RectTransform>(multiplierHighlights[size_t(stair)]);
    };
    const int all = int(multiplierHighlights.size());
    const float apart = all > 1 ? rect(1).left - rect(0).left : 0;
    for (int i = 0; i < all; i++) {
        multiplierHighlights[size_t(i)]->SetActive(i < stairs);
        rect(i).left = apart * (float(i) + float(all - stairs) / 2);
        rect(i).Place();
    }
}

void GlimraRushLadder::MoveLight(int fromStep, int toStep) {
    Light(fromStep, std::max(fromStep, toStep));
    const int from = StairOf(fromStep), to = StairOf(toStep);
    if (from == to) return;
    multiplierHighlights[size_t(to)]->SetAsLastSibling();
    const Ref<Object> old = LightOf(from), next = LightOf(to);
    next->SetActive(true);
    next->SetLocalScale(0);
    Need<CanvasGroup>(next).alpha = 0;

    const float nextDelay = startDelay + 0.4f * scaleDuration;
    Sequence& move = Tweens::NewSequence();
    move.Insert(startDelay, UiMoves::Fade(old->Get<CanvasGroup>(), 0, fadeDuration));
    move.Insert(startDelay, Tweens::Scale(old, 0, scaleDuration).SetEase(Ease::InBack));
    move.InsertCallback(startDelay + scaleDuration, [old] { old->SetActive(false); });
    move.Insert(nextDelay, UiMoves::Fade(next->Get<CanvasGroup>(), 1, fadeDuration));
    if (to < from) move.InsertCallback(nextDelay, [] { SoundManager::Play("BucketLand", 0.7f); });
    move.Insert(nextDelay, Tweens::Scale(next, 1, scaleDuration).SetEase(scaleEase)).SetTarget(this);
}

// ---- after a win

void GlimraRushSuccessMultiplier::SetupAndPlay() {
    const GlimraRushManager* rush = JoinedRush();
    // The level's number has moved on already.
    const bool isShown =
        rush && (!GameManager::instance || GameManager::instance->level - 1 >= rush->config.unlockLevel);
    object->SetActive(isShown);
    glimraRushIcon->SetActive(isShown);
    if (!isShown) return;
    MakeRoom();
    const int fromStep = rush->LastActiveMultiplierIndexBeforeWin, toStep = rush->currentData.currentMultiplierIndex,
              from = StairOf(fromStep), to = StairOf(toStep);
    MoveLight(fromStep, toStep);
    Tweens::Kill(glimraRushIcon);
    glimraRushIcon->SetLocalPosition(IconPlace(from));
    glimraRushIcon->SetLocalScale(iconTargetScale);
    if (from != to) JumpTo(to);
    else if (to == 0) JumpIn();
}

void GlimraRushSuccessMultiplier::MakeRoom() {
    Need<RectTransform>(this).LayOut();
    if (std::exchange(hasRoom, true)) return;
    title->SetLocalPosition(title->LocalPosition() + Vector3(0, 80, 0));
    stage->SetLocalPosition(stage->LocalPosition() - Vector3(0, 118, 0));
    stage->SetLocalScale(0.8f);
}

// The middle of a stair's upper edge.
Vector3 GlimraRushSuccessMultiplier::IconPlace(int stair) const {
    Vector3 corners[4];
    Need<RectTransform>(multiplierHighlights[size_t(stair)]).WorldCorners(corners);
    return glimraRushIcon->Parent()->PointToLocal((corners[1] + corners[2]) / 2.0f) +
           Vector3(0, iconPositionYOffset, 0);
}

// It gives way under its own weight, and is up again. The higher the stair, the higher the tone.
void GlimraRushSuccessMultiplier::LandOn(Sequence& hop, float at, int stair) {
    const Vector3 rest(iconTargetScale);
    hop.InsertCallback(startDelay, [] { SoundManager::Play("BucketMove"); });
    hop.InsertCallback(at, [stair] { SoundManager::Play("Collect", 1 + 0.1f * float(stair)); });
    hop.Insert(at, Tweens::Scale(glimraRushIcon, rest * Vector3(1.18f, 0.78f, 1), 0.08f));
    hop.Insert(at + 0.08f, Tweens::Scale(glimraRushIcon, rest, 0.3f).SetEase(Ease::OutBack));
}

void GlimraRushSuccessMultiplier::JumpTo(int stair) {
    const float half = jumpDuration / 2;
    Sequence& hop = Tweens::NewSequence();
    hop.Insert(startDelay, Tweens::LocalJump(glimraRushIcon, IconPlace(stair), jumpPower, 1, jumpDuration));
    hop.Insert(startDelay, Tweens::Scale(glimraRushIcon, 1.3f * iconTargetScale, half));
    hop.Insert(startDelay + half, Tweens::Scale(glimraRushIcon, iconTargetScale, half).SetEase(Ease::InQuad));
    LandOn(hop, startDelay + jumpDuration, stair);
    hop.SetUnscaled().SetTarget(glimraRushIcon);
}

void GlimraRushSuccessMultiplier::JumpIn() {
    glimraRushIcon->SetLocalScale(0);
    glimraRushIcon->SetLocalPosition(IconPlace(0) + Vector3(offscreenLeftOffset, 0, 0));
    Sequence& hop = Tweens::NewSequence();
    hop.Insert(startDelay, Tweens::LocalJump(glimraRushIcon, IconPlace(0), jumpPower, 1, firstJumpDuration));
    hop.Insert(
        startDelay, Tweens::Scale(glimraRushIcon, iconTargetScale, 0.4f * firstJumpDuration).SetEase(Ease::OutBack));
    LandOn(hop, startDelay + firstJumpDuration, 0);
    hop.SetUnscaled().SetTarget(glimraRushIcon);
}

// ---- after a loss

// The loss may have been counted already.
void GlimraRushFailMultiplier::SetupAndPlay() {
    const GlimraRushManager* rush = JoinedRush();
    frame->SetActive(rush != nullptr);
    if (!rush) return;
    const int index = rush->currentData.currentMultiplierIndex;
    MoveLight(index > 0 ? index : rush->LastActiveMultiplierIndexBeforeReset, 0);
}

}
