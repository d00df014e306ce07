// The track: its path, a step further on it, and the prize.
#include "liveops/race_journey/race/GlimraRaceViews.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/SoundManager.h"
#include "game/flow/coins/CoinAnimationUI.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include <algorithm>
#include <cmath>

// Shows the race as a path of lids from a start point to the prize. Opening takes a snapshot of
// the race data, builds or reuses the path, and then either places the field on its step at once
// or plays the hop from the step before. The number of racers left, stored on opening, feeds the
// counters, the balls that drop and the prize panel alike. Once the race is won, the continue
// button leads to the prize panel, which works out the shared sum, and claiming sends that sum
// through the coin animation before the caller's callback runs.
TYPE_TABLE(GlimraRace::Progress, Component, FIELD(headerT), FIELD(onGoingObj), FIELD(finishedObj), FIELD(cloudParent),
    FIELD(tapToContinue), FIELD(pathParent), FIELD(pathPoints), FIELD(pathPointPrefab), FIELD(botPrefab),
    FIELD(playerPrefab), FIELD(startPathPoint), FIELD(prizePathPoint), FIELD(botFallParent), FIELD(players),
    FIELD(timerText), FIELD(playersText), FIELD(levelsText), FIELD(prizeText), FIELD(playersParticle),
    FIELD(levelsParticle), FIELD(descriptionLocalText), FIELD(shareLocalText), FIELD(prizePanel), FIELD(botsParent),
    FIELD(prizePlayerT), FIELD(coinSpawnPoint), FIELD(coinTargetPoint), FIELD(prizeTotalRewardText),
    FIELD(prizeRewardText), FIELD(prizeAnimateObjs), FIELD(prizeAftBotsAnimateObjs));

namespace GlimraRace {

// Dereferences without a test, so the manager must exist before anything below is called.
static GlimraRaceManager& Race() { return *GlimraRaceManager::instance.Get(); }
static std::string Coins(int amount) { return "<sprite=coin><space=14>" + ThousandsApart(amount); }
// The count is a float because tweens drive it; rounding keeps whole numbers on the label, so a
// run from 2 to 3 flips about halfway.
static void ShowCount(Label* label, float count, int total) {
    label->SetText(ThousandsApart(std::lrint(count)) + "/" + ThousandsApart(total));
}

// ---- life

void Progress::OnWake() {
    if (!GlimraRaceManager::instance) return;
    Race().onTimerUpdate.Add(this, &Progress::OnTimerUpdate);
    Race().onDataUpdate.Add(this, &Progress::OnDataUpdate);
}

void Progress::OnDisable() { Tweens::Kill(this); }

void Progress::Open(const GlimraRaceData& data, bool advance) {
    Tweens::Kill(this, true);
    if (!object->IsActiveSelf()) {
        Need<CanvasGroup>(this).alpha = advance ? 0 : 1;  // it comes by itself then, out of the menu
        UiMoves::Fade(Get<CanvasGroup>(), 1, 0.25f);
    }
    // This has to come before ShowTime, which returns early while the object is inactive.
    object->SetActive(true);
    Need<RectTransform>(this).LayOut();
    prizePanel->SetActive(false);
    tapToContinue->SetActive(false);
    ShowTime();
    const int total = Race().TotalLevels();
    descriptionLocalText->UpdateInteger("amount", total);
    prizeText->SetText(Coins(Race().RewardAmount()));
    prizeTotalRewardText->SetText(prizeText->text);
    // Compares with >= because the settings may have been lowered during a race: 7 wins against a
    // total of 5 still count as completed.
    isCompleted = data.isStarted && data.completedLevels >= total;
    isClaimed = data.isClaimed;
    // False means either that the old path was kept or that none could be built, so the result
    // can't stand in for the check that follows.
    const bool isNewPath = SetPath();
    if (!IsInitialized()) return;

    lastParticipantRemains = Race().GetRemainingParticipants(data.completedLevels);
    ShowCount(levelsText, float(std::min(data.completedLevels, total)), total);  // the settings may ask for fewer now
    ShowCount(playersText, float(lastParticipantRemains), Race().TotalParticipants());
    const bool isRunning = data.isStarted || !Race().IsInSeasonCooldown();
    // After a loss this is the step the player was trying for: 3 wins give level 4, and the hop
    // runs from 3 to 4. The clamp keeps it a valid index, as the path has total + 1 points.
    const int level = std::clamp(data.completedLevels + (isRunning ? 0 : 1), 0, total);  // or the one that was lost
    players->SetPlayer(isRunning);
    // PlayAdvance starts from the point at level - 1, so level 0 has nothing to hop from and is
    // shown standing.
    if (advance && level > 0) return PlayAdvance(level, isRunning);

    ShowPointsFrom(level);
    players->SetCount(lastParticipantRemains);
    StandOn(level);
    tapToContinue->SetActive(true);
    // At the start the prompt stays active but has no size.
    tapToContinue->SetLocalScale(level >= 1 ? 1.0f : 0.0f);
    // Needs a freshly built path, so opening the screen again at step 0 with the same path doesn't
    // repeat the entrance.
    if (level == 0 && isNewPath && data.isStarted) PlayEntrance();
}

void Progress::Close() {
    Tweens::Kill(this, true);
    // The pulse started by ShowPrizePanel loops without end and isn't given this screen as its
    // target, so it needs a kill of its own.
    Tweens::Kill(prizePlayerT);
    object->SetActive(false);
    prizePanel->SetActive(false);
}

void Progress::ShowTime() {
    if (!object->IsActive()) return;
    int seconds = 0;
    // The time is asked for only while a race is started; otherwise -1 goes to the countdown along
    // with the word for a finished race.
    const bool isOn = Race().currentData.isStarted && Race().RemainTimeInSeconds(seconds);
    timerText->SetText(Countdown(isOn ? seconds : -1, "Finished"));
    onGoingObj->SetActive(isOn);
    finishedObj->SetActive(!isOn);
}

// True tells the caller that nothing is left to show here. It is false while the prize panel is
// up, and also on the press that opens it.
bool Progress::OnContinueButtonPressed() {
    if (prizePanel->IsActiveSelf()) return false;
    if (!isCompleted || isClaimed) return true;
    ShowPrizePanel();
    return false;
}

// The button skips the CanTap test, which applies to taps elsewhere.
bool Progress::OnTap(bool fromContinueButton) { return (fromContinueButton || CanTap()) && OnContinueButtonPressed(); }

// ---- the path

bool Progress::SetPath() {
    const int levels = Race().TotalLevels();
    // A path has the start, levels - 1 points between and the prize, so 5 levels make 6 entries. A
    // matching count is all it takes to keep the old one.
    if (levels >= 1 && int(spawnedPaths.size()) == levels + 1) return false;
    // Emptied before anything can fail, so a failed build leaves no path of the wrong length
    // behind.
    spawnedPaths.clear();
    if (levels < 1) {
        LogError("Glimra Race cannot build a path for invalid TotalLevels={0}.", levels);
        return false;
    }
    // StandOn hangs the marker on a path point, so it is moved out first; otherwise it could be
    // destroyed along with a generated one.
    players->object->SetParent(botFallParent->Parent());
    // Destroyed at once, so that the children read next hold no leftovers that would upset the
    // count.
    for (Object* clone : std::exchange(spawnedPathClones, {})) clone->DestroyNow();

    std::vector<Object*> authored = pathParent->Children();
    std::erase(authored, startPathPoint.Get());
    // The hand-placed points serve only if their number is exact, such as 4 for 5 levels.
    // Otherwise they are all hidden and new ones generated; a single level needs none between
    // start and prize.
    const bool fits = int(authored.size()) == levels - 1;
    for (Object* point : authored) point->SetActive(fits);
    if (!fits && levels > 1 && !GeneratePoints(levels)) return false;
    spawnedPaths = {startPathPoint};
    // Siblings run from the far end to the near one, so they are reversed into travel order.
    // Generated points are already stored in that order.
    if (fits) spawnedPaths.insert(spawnedPaths.end(), authored.rbegin(), authored.rend());
    else spawnedPaths.insert(spawnedPaths.end(), spawnedPathClones.begin(), spawnedPathClones.end());
    spawnedPaths.push_back(prizePathPoint);
    return true;
}

// At equal distances along the route, as large as the route is there; the nearer ones lie in front.
bool Progress::GeneratePoints(int levels) {
    if (!pathPointPrefab || pathPoints.size() < 2) {
        LogError("Glimra Race dynamic path requires a path point prefab and at least two authored route points.");
        return false;
    }
    // reach[i] is the length of the route from its first point up to point i.
    std::vector<float> reach{0};
    for (size_t i = 1; i < pathPoints.size(); i++)
        reach.push_back(reach.back() + glm::distance(pathPoints[i - 1]->Position(), pathPoints[i]->Position()));
    if (reach.back() <= 0) {
        LogError("Glimra Race authored route points must span a non-zero distance.");
        return false;
    }
    // Kept across the loop: the distances only grow, so the search never has to go back.
    size_t end = 1;
    for (int i = 1; i < levels; i++) {
        // With route points at 0, 50 and 100 and 5 levels, the third point belongs at 60, which is
        // 0.2 of the way along the second stretch.
        const float distance = reach.back() / float(levels) * float(i);
        while (end + 1 < reach.size() && reach[end] < distance) end++;
        const float length = reach[end] - reach[end - 1];
        const float share = length > 0 ? std::clamp((distance - reach[end - 1]) / length, 0.0f, 1.0f) : 0;
        Object* point = Need(pathPointPrefab).Create(pathParent);
        point->SetPosition(glm::mix(pathPoints[end - 1]->Position(), pathPoints[end]->Position(), share));
        point->SetLocalScale(glm::mix(pathPoints[end - 1]->LocalScale(), pathPoints[end]->LocalScale(), share));
        // Each further point goes behind those before it, while spawnedPathClones keeps the order
        // of travel.
        point->SetAsFirstSibling();
        spawnedPathClones.push_back(point);
    }
    return true;
}

void Progress::ShowPointsFrom(int first) {
    for (int i = 0; i < int(spawnedPaths.size()); i++) {
        spawnedPaths[size_t(i)]->SetActive(i >= first);
        // Hidden points are reset too, so that one moved by an earlier animation starts from its
        // place when next shown.
        Need<GlimraRacePath>(spawnedPaths[size_t(i)]).ResetPos();
    }
}

void Progress::StandOn(int level) {
    Object* marker = players->object;
    // As a child of the point's moving part, the marker follows its motion and takes on its size,
    // hence the local scale of 1.
    marker->SetParent(Need<GlimraRacePath>(spawnedPaths[size_t(level)]).MoveT());
    marker->SetLocalPosition(Vector3(0));
    marker->SetLocalScale(1);
}

void Progress::PlayEntrance() {
    Sequence& entrance = Tweens::NewSequence();
    const auto comeFrom = [&](Object* thing, float above, float at, float seconds) {
        // The current position is taken as the goal before the thing is shifted away, so it must
        // be at rest when this runs.
        const Vector3 home = thing->LocalPosition();
        thing->SetLocalPosition(home + Vector3(0, above, 0));
        entrance.Insert(at, Tweens::LocalMoveY(thing, home.y, seconds));
    };
    comeFrom(headerT->object, headerT->Size().y + 100, 0, 0.5f);
    for (Object* cloud : cloudParent->Children()) comeFrom(cloud, -Canvas::Height, 0.05f, 0.3f);
    for (Object* point : spawnedPaths) Need<GlimraRacePath>(point).Rise(entrance);
    prizeText->object->SetLocalScale(0);  // until the chest has come
    entrance.Insert(0.3f, Tweens::Scale(prizeText->object, 1, 0.25f).SetEase(Ease::OutBack));
    entrance.InsertCallback(0.1f, [] { SoundManager::Play("Popup", 0.9f); });
    entrance.SetTarget(this).OnComplete([this] {
        // Starts at 1, so the first cloud stays still while the others drift up and down.
        for (int i = 1; i < cloudParent->ChildCount(); i++) {
            Object* cloud = cloudParent->Child(i);
            Tweens::LocalMoveY(cloud, cloud->LocalPosition().y + Random::Range(20.0f, 40.0f), 4)
                .SetEase(Ease::InOutSine)
                .SetLoops(-1, Loop::Yoyo);
        }
    });
}

// ---- a step further: the player hops on, the old lid sinks, rivals drop to both sides

void Progress::PlayAdvance(int level, bool isRunning) {
    Object *from = spawnedPaths[size_t(level - 1)], *to = spawnedPaths[size_t(level)], *marker = players->object;
    // The point being left stays visible, since it still has to sink.
    ShowPointsFrom(level - 1);
    // Taken off the old point before that falls, or the marker would go down with it.
    marker->SetParent(botFallParent->Parent());
    for (const Ref<Object>& thing : {Ref<Object>(marker), botFallParent}) {
        thing->SetPosition(from->Position());
        thing->SetLocalScale(from->LocalScale());
    }
    // Later siblings are drawn in front. The falling balls cover the field after a loss, but a
    // player still in the race hops in front of them.
    botFallParent->SetAsLastSibling();
    if (isRunning) marker->SetAsLastSibling();

    Sequence& show = Tweens::NewSequence();
    RunCounters(level, show);
    // The field is first restored to its size before this step; the ones Animate then returns are
    // those that leave, and each gets a falling ball with the same sprite.
    players->SetCount(Race().GetRemainingParticipants(level - 1));
    for (const Object* gone : players->Animate(lastParticipantRemains, 0, 0.7f))
        Need<Image>(Drop(botPrefab, show)).sprite = Need<Image>(gone).sprite;
    if (!isRunning) Drop(playerPrefab, show);
    Need<GlimraRacePath>(from).Fall(1);

    // The jump works in the marker's parent space, so this must follow the change of parent above.
    const Vector3 landing = marker->Parent()->PointToLocal(to->Position());
    // The arc grows with the climb: a rise of 200 gives a jump height of 240.
    const float height = 1.2f * std::abs(landing.y - marker->LocalPosition().y);
    show.Insert(0.8f, Tweens::Scale(marker, from->LocalScale() * Vector3(1.14f, 0.78f, 1), 0.2f));  // they crouch
    show.Insert(1, Tweens::LocalJump(marker, landing, height, 1, 0.5f));
    show.Insert(1, Tweens::Scale(marker, to->LocalScale(), 0.5f));
    show.InsertCallback(1, [] { SoundManager::Play("BucketMove"); });
    // The jump ends at 1.5, and only now is the marker hung on the new point. StandOn resets its
    // scale, so the squash has to come after it.
    show.InsertCallback(1.5f, [this, level] {
        StandOn(level);
        players->object->SetLocalScale({1.16f, 0.76f, 1});
        Tweens::Scale(players->object, 1, 0.35f).SetEase(Ease::OutBack).SetTarget(this);
        SoundManager::Play("BucketLand");
        tapToContinue->SetActive(true);
        tapToContinue->SetLocalScale(0);
    });
    // Starts just after the landing callback, which activates the prompt and sets its size to
    // zero.
    show.Insert(1.51f,
        Tweens::Value(0, 1, 0.5f, [this](float size) { tapToContinue->SetLocalScale(size); }).SetEase(Ease::OutBack));
    show.SetTarget(this);
}

void Progress::RunCounters(int level, Sequence& show) {
    const int levels = Race().TotalLevels(), field = Race().TotalParticipants();
    const float before = float(Race().GetRemainingParticipants(level - 1));
    const auto showLevels = [this, levels](float won) { ShowCount(levelsText, won, levels); };
    const auto showPlayers = [this, field](float left) { ShowCount(playersText, left, field); };
    // Open has already written the final numbers, so both labels are put back a step before they
    // run. Both counts then end at 1.5, together with the landing.
    showLevels(float(level - 1));
    showPlayers(before);
    show.Insert(1.2f, Tweens::Value(float(level - 1), float(level), 0.3f, showLevels));
    show.Insert(1, Tweens::Value(before, float(lastParticipantRemains), 0.5f, showPlayers));
    // The punches and particles belong to the step onto the prize point.
    if (level < levels) return;
    show.Insert(1.2f, Tweens::PunchScale(levelsText->object, Vector3(0.4f), 0.3f, 1, 0));
    show.Insert(1, Tweens::PunchScale(playersText->object, Vector3(0.4f), 0.5f, 1, 0));
    show.InsertCallback(1.5f, [this] {
        levelsParticle->Restart();
        playersParticle->Restart();
    });
}

// A ball that jumps off the lid as it gives way, and falls on through the clouds.
Object* Progress::Drop(const Template* form, Sequence& show) {
    Object* ball = Need(form).Create(botFallParent);
    const float side = Random::Range(0, 2) == 0 ? -1 : 1, x = side * Random::Range(75.0f, 150.0f);
    ball->SetLocalPosition(Vector3(0));
    // Stays without size until 0.9, shortly before the jump.
    ball->SetLocalScale(0);
    show.Insert(0.9f, Tweens::Scale(ball, 1, 0.15f));
    show.Insert(1, Tweens::LocalJump(ball, {x, -150, 0}, Random::Range(200.0f, 250.0f), 1, 0.5f).SetEase(Ease::Linear));
    show.Insert(
        1.5f, Tweens::LocalMove(ball, {x * 2.2f, -Random::Range(600.0f, 900.0f), 0}, 0.6f).SetEase(Ease::Linear));
    // The turn lasts 1.1 seconds, as long as the jump of 0.5 and the fall of 0.6 together.
    show.Insert(1, Tweens::LocalRotate(ball, {0, 0, -side * Random::Range(30.0f, 80.0f)}, 1.1f));
    show.Insert(1.8f, UiMoves::Fade(ball->Get<CanvasGroup>(), 0, 0.3f));
    // Tied to the ball rather than to this screen, so stopping the screen's own tweens doesn't
    // leave the ball behind.
    Tweens::DelayedCall(3, [ball] { ball->Destroy(); }).SetTarget(ball);
    return ball;
}

// ---- the prize

void Progress::ShowPrizePanel() {
    constexpr int mostOthers = 50, inRow = 6;
    // The player isn't counted among the others. At most 50 are drawn, but the text below gives
    // the full number.
    const int others = std::max(lastParticipantRemains - 1, 0), shown = std::min(others, mostOthers);
    prizePanel->SetActive(true);
    Need<CanvasGroup>(prizePanel).alpha = 1;
    shareLocalText->SetKey("GlimraRace", others == 0 ? "Prize_Share_0" : others == 1 ? "Prize_Share_1" : "Prize_Share");
    shareLocalText->UpdateInteger("amount", others);
    prize = Race().SharedRewardAmount();
    prizeRewardText->SetText(Coins(prize));

    // To the left and right of the player in turn, row behind row.
    const Object* field = players->botParent;
    while (botsParent->ChildCount() < shown) Need(LoadAsset<Template>("Race/Ball")).Create(botsParent);
    std::vector<Ref<Object>> things = prizeAnimateObjs;
    for (int i = 0; i < botsParent->ChildCount(); i++) {
        // Counts from the last sibling, so the balls nearest the player are drawn in front of the
        // rows behind.
        Object* ball = botsParent->Child(botsParent->ChildCount() - 1 - i);
        ball->SetActive(i < shown);
        // The first two flank the player, and after them come rows of six, three to a side. For i
        // = 5 that is row 1, seat 1, on the right: x = 46 + 58 + 8 = 112 and y is about 70.
        const int row = i < 2 ? 0 : (i - 2) / inRow + 1, seat = i < 2 ? 0 : (i - 2) % inRow / 2;
        // Odd rows are shifted by 8 so that they don't line up with even ones, and the square root
        // brings the rows closer together towards the back.
        const float x = row == 0 ? 132 : 46 + 58 * float(seat) + 8 * float(row % 2),
                    y = row == 0 ? 0 : 32 + 38 * std::sqrt(float(row) * 1.6f) - 10 * float(seat);
        ball->SetLocalPosition({i % 2 ? x : -x, y, 0});
        // The sprites repeat when the field has fewer balls than are shown here.
        Need<Image>(ball).sprite = Need<Image>(field->Child(i % field->ChildCount())).sprite;
        things.push_back(ball);
    }
    things.insert(things.end(), prizeAftBotsAnimateObjs.begin(), prizeAftBotsAnimateObjs.end());
    PopInTogether(things).SetTarget(this).OnComplete(
        [this] { Tweens::Scale(prizePlayerT, 1.2f, 0.5f).SetEase(Ease::InOutSine).SetLoops(-1, Loop::Yoyo); });
    SoundManager::Play("Success");
}

void Progress::Claim(Callback<void()> onComplete, int rewardOverride, bool rewardAlreadyGranted) {
    // A second call during a payout, or one after the prize was claimed, returns without calling
    // onComplete. The flag is cleared in finish.
    if (isClaimed || std::exchange(prizeGrantInProgress, true)) return;
    // A negative override keeps the sum from ShowPrizePanel; 0 is a valid sum.
    if (rewardOverride >= 0) prize = rewardOverride;
    // Runs later than this call when coins are animated, so it checks that the screen still
    // exists; if not, onComplete is dropped as well.
    const auto finish = [self = Ref<Progress>(this), onComplete, rewardAlreadyGranted] {
        if (!self) return;
        self->prizeGrantInProgress = false;
        self->prizePanel->SetActive(false);
        if (!rewardAlreadyGranted) Race().ReportPrize(self->prize);
        if (onComplete) onComplete();
    };
    const auto leave = [self = Ref<Progress>(this), finish] {  // the player sees the sum, and the menu comes out of it
        if (!self) return;
        Need<CanvasGroup>(self.Get()).alpha = 0;
        UiMoves::Fade(self->prizePanel->Get<CanvasGroup>(), 0, 0.25f).SetDelay(0.35f).SetUnscaled();
        // The wait of 0.6 covers the panel's delay of 0.35 and its fade of 0.25, so the panel is
        // switched off once it is invisible.
        Tweens::DelayedCall(0.6f, finish).SetUnscaled();
    };
    // The last argument tells the animation whether to grant the coins itself. A caller that has
    // already paid must say so, or the prize is granted twice.
    if (CoinAnimationUI* coins = CoinAnimationUI::Instance)
        return coins->PlayRewardAnimation(coinSpawnPoint, coinTargetPoint, prize, leave, !rewardAlreadyGranted);
    // Without the animation the coins are granted directly and the panel closes at once, with no
    // fade.
    if (!rewardAlreadyGranted) CoinAnimationUI::GrantCoins(prize, true);
    finish();
}

}
