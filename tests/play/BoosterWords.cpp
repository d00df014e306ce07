// Boosters and tutorials in plays.
#include "tests/play/BoosterWords.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/base/Random.h"
#include "engine/input/Input.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/UiTest.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/Ball.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/Conveyor.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/flow/BusSystem.h"
#include "game/flow/DataManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterButton.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "tests/play/BoardCheck.h"
#include "tests/play/Ledger.h"
#include <algorithm>

// Gives a play its boosters, uses them by finger or by chance, follows the tutorial's hand, and
// checks that units on the board neither vanish nor appear. Presses become pointer input at a
// place on the display, with a frame after each half. MaybeUseBooster draws a type, presses its
// button and leaves the target, where one is needed, to TapSomeTarget; LetBoostersFinish then
// closes what is still open and waits for the input. UnitWatch counts once when it is made,
// listens for full buckets as long as it lives, and compares on request.
static void Tap(TestGame& game, Vector2 position) {
    InputSource::PointerDown(0, position);
    game.Frame();
    InputSource::PointerUp(0, position);
    game.Frame();
}

// The button's place is worked out anew for each press, so it holds after the panel has moved.
// UIManager and its panel have to exist already.
void PressBooster(TestGame& game, BoosterTypes type) {
    Tap(game, RectTransform::Of(UIManager::instance->boosterPanel->GetButton(type)->object)->OnDisplay());
}

// The player reaches a level at which all boosters are unlocked, and has so many of each. Before the level starts.
PLAY_WORD(boosters, "COUNT # so many of each, and a level that has unlocked them all") {
    const int count = words.Count();
    // The inventory has to be ready before its counts are read and changed below.
    if (!game.RunUntil([] { return BoosterManager::instance && BoosterManager::instance->IsInventoryReady(); }, 30))
        throw PlayFailure("the game doesn't get as far as the menu");
    // The level is raised but not lowered: 3 becomes 15, and 20 stays 20. The same value is then
    // saved as progress.
    GameManager::instance->level = std::max(GameManager::instance->level, 15);
    DataManager::instance->SaveLevelProgression(GameManager::instance->level);
    BoosterManager& boosters = **BoosterManager::instance;
    // AddBooster takes a difference, so the present count is subtracted: 5 wanted with 2 owned
    // adds 3, and with 8 owned it passes -3.
    for (BoosterTypes type : BoosterManager::Catalogue().Boosters())
        boosters.AddBooster(type, count - boosters.GetBoosterCount(type));
    // This comes last, so the ledger starts after the gifts and the new level.
    Ledger::StartAnew();
}

// An unknown type is reported as wrong words, not as a failure of the game. Before there is a
// manager the answer is 0.
PLAY_CONDITION(booster, "TYPE # how many: ExtraSlot, MoveBlockedBucket, FillABucket, Shuffle, Stash or Mania") {
    BoosterTypes type;
    if (!ParseEnum(words.Text(), type, true)) throw WrongWords("there is no such booster");
    return BoosterManager::instance ? BoosterManager::instance->GetBoosterCount(type) : 0;
}
PLAY_CONDITION(slots, "# places at the belt") {
    return BucketAreas::instance ? int(BucketAreas::instance->waitingAreas.size()) : 0;
}
PLAY_CONDITION(input, "# whether taps count") { return Input::IsInterfaceEnabled(); }  // no booster's show keeps it off

// ---- tutorials

void FollowTutorial(TestGame& game) {
    // Ten taps are the limit, so a tutorial that doesn't react can't hold the play for ever. The
    // hand's place is asked for in each round, as it may move on after a tap.
    for (int taps = 0; taps < 10 && UIManager::IsTutorialShown(); taps++) {
        Tap(game, TutorialManager::OfLevel()->TapOnDisplay());
        game.Wait(0.6f);
    }
    FollowSpeedLesson(game);
}

static bool IsSpeedLessonShown() { return UIManager::Hud() && UIManager::Hud()->isConveyorSpeedUpTutorialOpen; }

// Gives up silently after two presses; a caller that needs the lesson closed has to look for
// itself, as the word below does.
void FollowSpeedLesson(TestGame& game) {
    for (int presses = 0; presses < 2 && IsSpeedLessonShown(); presses++) {
        game.Do("press Buttons/Toggle");
        game.Wait(0.3f);
    }
}

PLAY_WORD(follow, "# does what the tutorial's hand shows") {
    // The helper returns whether or not it got through, hence the second look at both lessons.
    FollowTutorial(game);
    if (UIManager::IsTutorialShown() || IsSpeedLessonShown()) throw PlayFailure("the tutorial doesn't end");
}
PLAY_CONDITION(tutorial, "# whether one is shown") { return UIManager::IsTutorialShown(); }

// ---- a player without a plan

// Mostly one that is marked.
static void TapSomeTarget(TestGame& game, BoosterTypes type) {
    // A copy, because erase_if below would otherwise remove buckets from the board's own list.
    std::vector<Ref<Bucket>> buckets = LevelBase::instance->buckets;
    // Four times in five only the raised buckets stay. Otherwise the whole list does, so
    // unsuitable targets are tapped now and then too. Either way the result may be empty, and then
    // no bucket is tapped.
    if (Random::Value() < 0.8f)
        std::erase_if(buckets, [](const Bucket* each) { return !each || !each->isAnimationUp; });
    const Bucket* bucket = buckets.empty() ? nullptr : buckets[size_t(Random::Range(0, int(buckets.size())))].Get();
    // This booster aims at a slot, so the bucket drawn above is ignored. For the others the bucket
    // must still have a cell and not stand in a slot, or its row and column would point at the
    // wrong place.
    if (type == BoosterTypes::FillABucket)
        game.Do(Format("tap slot {0}", Random::Range(0, int(BucketAreas::instance->waitingAreas.size()))));
    else if (bucket && bucket->grid && !bucket->area) game.Do(Format("tap {0} {1}", bucket->row, bucket->column));
}

bool MaybeUseBooster(TestGame& game) {
    std::vector<BoosterTypes> owned;
    const BoosterManager& boosters = **BoosterManager::instance;
    // A type needs at least two in stock: with 2 left it can be drawn, with 1 it can't.
    for (BoosterTypes type : BoosterManager::Catalogue().Boosters())
        if (boosters.IsBoosterUnlocked(type) && boosters.GetBoosterCount(type) > 1) owned.push_back(type);
    const LevelManager& manager = **LevelManager::instance;
    // Chance is asked last, so no random number is used up when there is nothing to do. About 35
    // of 100 calls get past this line. A failed level still counts as open while its failure is
    // pending.
    if (owned.empty() || (manager.isFailed && !manager.IsFailPending()) || Random::Value() > 0.35f) return false;
    const BoosterTypes type = owned[size_t(Random::Range(0, int(owned.size())))];
    // Here the button's work is done by an object on the board. The call counts as used even if
    // that object isn't there.
    if (UIManager::instance->boosterPanel->GetButton(type)->IsOnBoardInstead()) {
        if (FindObject("WaitArea_Add(Clone)")) game.Do("press \"WaitArea_Add(Clone)\"");
        return true;
    }
    PressBooster(game, type);
    // One time in five the same button is pressed again at once, before a target could be chosen.
    if (Random::Value() < 0.2f) PressBooster(game, type);
    if (type != BoosterTypes::MoveBlockedBucket && type != BoosterTypes::FillABucket) return true;
    // The pause varies, so the tap may fall into any stage of the booster's opening.
    game.Wait(Random::Range(0.0f, 0.6f));
    TapSomeTarget(game, type);
    return true;
}

void LetBoostersFinish(TestGame& game) {
    // Open choices are closed before the wait, since nobody is going to tap a target for them any
    // more.
    if (GamePanel* hud = UIManager::Hud()) hud->CloseTargetPanels();
    if (!game.RunUntil([] { return !BoosterManager::IsAtWork() && Input::IsInterfaceEnabled(); }, 10))
        throw BoardBreach("a booster doesn't give the input back");
}

// ---- no unit is lost or made

UnitWatch::UnitWatch() : atFirst(Count()) { BusSystem::OnBucketDestroyStarted->Add(this, &UnitWatch::OnFull); }
// The handler was added with this object's address, so it has to go before the object does.
UnitWatch::~UnitWatch() { BusSystem::OnBucketDestroyStarted->Remove(this, &UnitWatch::OnFull); }

int UnitWatch::Count() const {
    // The constructor calls this while it sets atFirst; inFullBuckets is declared earlier and so
    // is already 0 by then. Without a level, only these two sums are left.
    int units = inFullBuckets + StashBooster::UnitsHeld();
    if (!LevelBase::instance) return units;
    // A single ball is one unit and any other is five: 3 single ones and 2 others make 13. Balls
    // on their way out are skipped.
    for (const Conveyor* belt : Conveyor::OfLevel())
        for (const Ball* ball : belt->conveyorPointsParent->GetAllInChildren<Ball>())
            if (!ball->object->IsBeingDestroyed()) units += ball->IsSingle ? 1 : 5;
    // A bucket adds its promised filling, rounded, until its destruction starts. From then on it
    // is skipped here and OnFull has added 100 for it, so it isn't counted twice.
    for (const Bucket* bucket : FindAll<Bucket>())
        if (!bucket->isInDestruction()) units += RoundToInt(bucket->fakePercent);
    return units;
}

void UnitWatch::ExpectNoneLost() const {
    const auto& runs = LevelManager::instance->selectedLevel->typeCreators;
    if (std::any_of(runs.begin(), runs.end(), [](const TypeCreator& run) { return run.isHidden; }))
        return;  // a mark on the main belt becomes a unit too
    // Any difference counts, more as well as fewer: 300 at first and 299 now is a breach.
    if (const int now = Count(); now != atFirst)
        throw BoardBreach(Format("{0} units have become {1}:", atFirst, now) + DescribeLeft());
}
