/*
 * Shows the streak in the main menu: the lock, the dots with their bar, the number of rockets and
 * the fire. Begin draws the present state through Refresh and, when the player comes from the
 * gameplay scene, lets AnimateProgress lead from the old progress to the new one, a Show for each
 * step. It relies on prevProgress and shownSteps, which CoreStreakConfig sets when a level's
 * result comes in. The info popup at the end only opens, refreshes its plate and closes.
 */
#include "liveops/foundation/core_streak/CoreStreakMainMenu.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Label.h"
#include "engine/ui/Popup.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/Texts.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/MainMenuPopupCollision.h"
#include "liveops/foundation/core_streak/CoreStreakConfig.h"
#include "liveops/foundation/ui/EventButton.h"
#include <algorithm>
#include <cstdlib>

TYPE_TABLE(CoreStreakMainMenu, Component, FIELD(lockedObj), FIELD(lock), FIELD(unlockedObj), FIELD(onFireObj),
    FIELD(onFireScaleLoop), FIELD(lowerTextObj), FIELD(rocketArea), FIELD(noRocketArea), FIELD(dotParent),
    FIELD(rocketCountText), FIELD(progressFiller), FIELD(mainParticle), FIELD(levelText), FIELD(normalDot),
    FIELD(rocketDot), FIELD(playBtnObj));
TYPE_TABLE(CoreStreakInfoPopup, Component, FIELD(plate), METHOD(OpenPopup), METHOD(ClosePopup));

namespace {

constexpr int MostDots = 30;
constexpr float StepSeconds = 0.4f;

const CoreStreakConfig& Config() {
    const CoreStreakConfig* config = CoreStreakConfig::InUse();
    if (!config) throw InvalidOperationException("Core streak won't work without InitializeManager!");
    return *config;
}

// It grows into view or shrinks out of it; with no time it is just there or not.
void Pop(Object* part, bool isShown, float seconds) {
    if (!part) return;
    // A movement still running is finished first, so that its last SetActive is done and the
    // comparison below sees the final state.
    Tweens::Kill(part, true);
    if (part->IsActiveSelf() == isShown) return;
    // A part that leaves has to stay active while it shrinks; OnComplete then turns it off.
    part->SetActive(isShown || seconds > 0);
    part->SetLocalScale(isShown && seconds > 0 ? 0 : 1);
    if (seconds <= 0) return;
    Tweens::Scale(part, isShown ? 1 : 0, seconds).SetEase(isShown ? Ease::OutBack : Ease::InBack).OnComplete([=] {
        part->SetActive(isShown);
    });
}
}

void CoreStreakMainMenu::Begin() {
    object->SetActive(Config().isEnabled);
    if (!Config().isEnabled) return;
    if (!Tweens::IsTweening(onFireScaleLoop))
        Tweens::Scale(onFireScaleLoop, 1.1f, 0.4f).SetEase(Ease::InOutSine).SetLoops(-1, Loop::Yoyo);
    Refresh();
    static PerRun<bool> wasLocked;              // as the player last saw it
    // A visit while locked sets the flag; the next one with the streak unlocked finds it set,
    // clears it and so plays the opening once.
    const bool isLocked = !Config().IsUnlocked(), opensNow = std::exchange(*wasLocked, isLocked) && !isLocked;
    if (isLocked || GameManager::instance->lastSceneName != "SampleScene") return;
    if (opensNow) SpringOpen();
    // SpringOpen swaps the sides at 1.2 s and the new one grows for 0.4 s, so a delay of 2 s lets
    // that finish before the steps begin.
    AnimateProgress(opensNow ? 2 : 1);
    // Has to follow AnimateProgress, which reads the old value; the steps it has queued keep their
    // own start.
    CoreStreakConfig::prevProgress = CoreStreakConfig::Progress();  // a level left without a result changes nothing
    CoreStreakConfig::SetPause(false);
}

void CoreStreakMainMenu::Refresh() {
    Tweens::Kill(this);
    if (ShowLock()) return;
    // The dots are built at the first showing without the lock; later refreshes only change their
    // marks.
    if (marks.empty()) SetStreakDots();
    SetupProgress(CoreStreakConfig::Progress());
}

bool CoreStreakMainMenu::ShowLock() {
    const bool isLocked = !Config().IsUnlocked();
    lockedObj->SetActive(isLocked);
    unlockedObj->SetActive(!isLocked);
    levelText->SetVariable(Config().unlockLevel);
    return isLocked;
}

void CoreStreakMainMenu::SpringOpen() {
    // Refresh has just shown the open side, so the locked one is put back for the spring.
    // unlockedObj has to be off, or Pop would find it shown already and do nothing.
    lockedObj->SetActive(true);
    unlockedObj->SetActive(false);
    Sequence& spring = EventButton::SpringOff(lock, object);
    spring.InsertCallback(1.2f, [this] {
        lockedObj->SetActive(false);
        Pop(unlockedObj, true, StepSeconds);
        mainParticle->Restart();
    });
    opening = &spring.AppendInterval(2 * StepSeconds);  // what opened is seen
}

void CoreStreakMainMenu::SetStreakDots() {
    marks.clear();
    // Backwards, because each DestroyNow shortens the list and would shift the children still to
    // come.
    for (int i = dotParent->ChildCount() - 1; i >= 0; i--) dotParent->Child(i)->DestroyNow();
    const int count = std::clamp(Config().completeStep, 0, MostDots);
    for (int i = 0; i < count; i++) {
        const bool hasRocket = std::ranges::count(Config().rocketsPerStep, i + 1) > 0;
        Object* dot = Need(hasRocket ? rocketDot : normalDot).Create(dotParent);
        // Five dots stand at 0, 0.25, 0.5, 0.75 and 1 of the width. A single dot goes to the
        // middle, which also avoids a division by zero.
        const Vector2 anchor{count > 1 ? float(i) / float(count - 1) : 0.5f, 0.5f};
        Need<RectTransform>(dot).SetAnchors(anchor, anchor);
        marks.push_back(dot->Find("Mark"));
    }
}

void CoreStreakMainMenu::Show(int progress, float seconds) {
    const int dots = int(marks.size()), reached = std::min(progress, dots), rockets = Config().GetRocketCount(progress);
    for (int i = 0; i < dots; i++) Pop(marks[size_t(i)], i < reached, seconds);
    // The bar ends at the last dot reached: 3 of 5 give 2 / 4 = 0.5, where the third dot is
    // anchored.
    progressFiller->Set(dots > 1 ? float(reached - 1) / float(dots - 1) : float(reached), seconds);
    Pop(rocketArea, rockets > 0, seconds);
    Pop(noRocketArea, rockets == 0, seconds);
    rocketCountText->SetText(rockets > 0 ? Format("x{0}", rockets) : "");
    const bool isOnFire = progress >= Config().completeStep;
    Pop(onFireObj, isOnFire, seconds);
    Pop(playBtnObj, isOnFire, seconds);
    Pop(lowerTextObj, !isOnFire, seconds);
}

void CoreStreakMainMenu::AnimateProgress(float delay) {
    // With prevProgress 2, progress 5 and one step already seen, start is 2, way is 1 and from is
    // 3, so only steps 4 and 5 are played. After a loss way is -1 and the dots go out one by one.
    const int top = int(marks.size()), start = std::clamp(*CoreStreakConfig::prevProgress, 0, top),
              to = std::clamp(CoreStreakConfig::Progress(), 0, top), way = to > start ? 1 : -1,
              from = start + way * std::min(*CoreStreakConfig::shownSteps, std::abs(to - start));
    Tweens::Kill(this);
    // At rest the unclamped progress is passed: with completeStep 40 there are only 30 dots, and
    // 30 wouldn't count as on fire.
    SetupProgress(from == to ? CoreStreakConfig::Progress() : from);
    if (from == to) return;
    Sequence& steps = Tweens::NewSequence();
    steps.AppendInterval(delay).AppendCallback([this, way] {
        Tweens::PunchScale(object, Vector3(-0.2f), 0.7f, 5, 0.3f);
        if (way > 0) mainParticle->Restart();
    });
    // The end lies one step beyond to, in either direction, so that to itself is shown: from 3
    // down to 0 the steps are 2, 1 and 0.
    for (int step = from + way; step != to + way; step += way) {
        steps.AppendCallback([this, step, start] {
            // Noted as each step plays, not in advance, so that it counts just what the player has
            // seen.
            CoreStreakConfig::shownSteps = std::abs(step - start);
            Show(step, StepSeconds);
            SoundManager::Play("Collect", 0.9f + 0.05f * float(step));
        });
        steps.AppendInterval(StepSeconds);
    }
    // With this as its target, the Kill(this) in Refresh stops the sequence.
    change = &steps.SetTarget(this);
}

void CoreStreakMainMenu::OnLateFrame() {
    // Asked again in each frame, since a screen can come up or close in the middle of a sequence.
    for (Tween* movement : {opening.Get(), change.Get()}) MainMenuPopupCollision::HoldWhileCovered(movement);
}

void CoreStreakInfoPopup::OpenPopup() {
    Need<Popup>(this).Open();
    // Done at each opening, as the progress may have changed since the last one.
    plate->Refresh();
}
void CoreStreakInfoPopup::ClosePopup() { Need<Popup>(this).Close(); }
