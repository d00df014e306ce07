// Using a booster in a level: what refuses it, what it does, and when it is spent.
#include "game/conveyor/boosters/BoosterManager.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "app/startup/InitializeManager.h"
#include "engine/base/Log.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "game/board/buckets/Area.h"
#include "game/board/buckets/Bucket.h"
#include "game/conveyor/BucketAreas.h"
#include "game/conveyor/boosters/BoosterHelpers.h"
#include "game/conveyor/boosters/FillABucketManager.h"
#include "game/conveyor/boosters/InputHold.h"
#include "game/conveyor/boosters/ManiaBooster.h"
#include "game/conveyor/boosters/StashBooster.h"
#include "game/end_of_level/EGPController.h"
#include "game/end_of_level/EndPanel.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/UIManager.h"
#include "game/flow/hud/BoosterPanel.h"
#include "game/flow/hud/GamePanel.h"
#include "game/flow/hud/TosoPanel.h"
#include "game/flow/tutorial/TutorialManager.h"
#include "game/level/LevelBase.h"
#include "game/level/LevelManager.h"
#include "game/level/ResourcePaths.h"
#include <algorithm>

// With this setting an added slot is taken away again once its bucket has left. Without a hub it
// reads as off, and the slot stays.
static bool IsSlotForOneBucket() {
    return InitializeManager::instance && InitializeManager::instance->boosterValues.oneTimeAddSpace;
}
static bool IsTargetWanted() {
    const GamePanel* hud = UIManager::Hud();
    return hud && (hud->isMoveBlockedBucketPanelOpen || hud->isFillABucketPanelOpen);
}

// ---- boosters and the loss of a level

bool BoosterManager::IsAtWork() { return InputHold::IsHeld() || IsTargetWanted() || StashBooster::IsGathering(); }

// Waits for the end of the frame, so the check sees the board after the booster and everything
// else in this frame have changed it.
static Routine CheckFailAtEndOfFrame(LevelBase* level) {
    co_await EndOfFrame();
    level->CheckFail();
}

void BoosterManager::CheckFailSoon() {
    if (LevelBase* level = LevelBase::InPlay()) CheckFailAtEndOfFrame(level);
}

// Takes back a loss that isn't confirmed yet and queues a new check, so a board that is still
// stuck can be found lost again. A confirmed loss stays.
void BoosterManager::DropPendingFail() {
    if (LevelManager::instance && LevelManager::instance->IsFailPending()) LevelManager::instance->isFailed = false;
    CheckFailSoon();
}

// It is over, a bomb is going off, or another booster's show is running.
bool BoosterManager::IsLevelClosed() {
    const LevelManager* manager = LevelManager::instance;
    if (!manager || !LevelBase::instance || IsQaReplayOver() || EGPController::IsAnyPopupOpen()) return true;
    // A loss that is only pending leaves the level open: the booster may still save it, and
    // DropPendingFail clears the flag before the booster acts.
    return manager->isSuccess || (manager->isFailed && !manager->IsFailPending()) ||
           LevelBase::instance->isExplosionActive || InputHold::IsHeld();
}

// ---- using one

bool BoosterManager::UseBooster(BoosterTypes type) {
    if (IsLevelClosed() || !IsBoosterUnlocked(type)) return false;
    DropPendingFail();
    // A replay needs no stock. A use refused here has already withdrawn a pending loss, which the
    // queued check then decides anew.
    if (!GameManager::IsQaReplay() && GetBoosterCount(type) < 1) return false;
    const SavesTogether saves;                  // what is used and its report
    // They only open their panel here. The count drops in SpendMove or DecreaseFillABucketCount,
    // so closing the panel without a choice costs nothing, and true from this method means
    // accepted rather than spent.
    if (type == BoosterTypes::MoveBlockedBucket) ApplyMoveBlockedBucketEffect();  // these two are spent on their target
    else if (type == BoosterTypes::FillABucket) ApplyFillABucketEffect();
    else {
        // The effect comes before the spending, so a refused one costs nothing and also skips the
        // event and the tutorial step.
        if (!ApplyBoosterEffect(type)) {
            SoundManager::Play("FullArea");
            return false;
        }
        // A replay leaves the stock and the reports alone, but listeners still hear of the use
        // below.
        if (!GameManager::IsQaReplay()) {
            Spend(type);
            ReportItem(Catalogue().GetBoosterIAP(type), -1, 0, Catalogue().GetBoosterUsedPlacement(type));
        }
        OnBoosterUsing.Raise(type);
    }
    CheckTutorialStageCompletion();
    if (type != BoosterTypes::Shuffle) SoundManager::Play("Booster Use");
    return true;
}

// Returns false so that it can close an || chain: the message shows just when the effect before it
// has failed.
static bool RefuseFor(const char* reason) {
    TosoPanel::Tell(reason);
    return false;
}

bool BoosterManager::ApplyBoosterEffect(BoosterTypes type) {
    switch (type) {
        case BoosterTypes::ExtraSlot: return AddSlotOfBooster();
        case BoosterTypes::Shuffle: return ApplyShuffleBuckets();
        case BoosterTypes::Mania: return ApplyManiaBooster() || RefuseFor("No matching balls!");
        case BoosterTypes::Stash:
            // A second stash while one is active is refused without a message; only a failed start
            // gets one.
            return !StashBooster::IsActive() && (ApplyStashBooster() || RefuseFor("There aren't glimra to stash"));
        default: return false;
    }
}

// The caller must have made sure that at least one is left, and it raises OnBoosterUsing and
// reports the item itself. countsForAttempt only decides whether the analytics add the booster to
// the attempt.
void BoosterManager::Spend(BoosterTypes type, bool countsForAttempt) {
    ChangeCount(type, -1);
    OnBoosterUsedOnly.Raise(type);
    if (countsForAttempt && PuzzleAnalytics::Instance) PuzzleAnalytics::Instance->AddBooster(type);
}

void BoosterManager::CheckTutorialStageCompletion() {
    if (TutorialManager* tutorial = TutorialManager::OfLevel(); tutorial && !GameManager::IsQaReplay())
        tutorial->CompleteStageOnBoosterUse();
}

// ---- another slot

bool BoosterManager::AddSlotOfBooster() {
    if (!ApplyExtraSlotEffect(IsSlotForOneBucket())) return false;
    // The new slot is taken to be the last in the row, so this has to follow the adding directly.
    if (IsSlotForOneBucket())
        Need<Area>(BucketAreas::instance->waitingAreas.back())
            .onBucketChanged.Add(this, &BoosterManager::OnBucketChangedOnExtraArea);
    return true;
}

bool BoosterManager::ApplyExtraSlotEffect(bool isTemp) {
    // One slot at a time: until FinishExtraSlot clears the flag, a second later, another call is
    // refused.
    if (isExtraSlotAnimating) return false;
    isExtraSlotAnimating = true;  // the row asks while it makes room
    if (!BucketAreas::instance || !BucketAreas::instance->AddNewArea(isTemp)) {
        // No FinishExtraSlot will follow a failure, so the flag must be cleared here, or further
        // slots would be refused until the reset for a new level.
        isExtraSlotAnimating = false;
        LogError("[BoosterManager] Extra slot failed to spawn. Aborting animation finish.");
        return false;
    }
    isExtraSlotUsedThisLevel = true;
    extraSlotsAddedThisLevel++;
    if (UIManager::BoosterBar()) UIManager::BoosterBar()->SetExtraSlotActiveness(false);
    if (LevelManager::instance) LevelManager::instance->isFailed = false;  // as a continue, also a confirmed loss
    // Kept in a member so that ResetExtraSlotUsageForNewLevel can stop it.
    extraSlotArrival = FinishExtraSlot();
    return true;
}

Routine BoosterManager::FinishExtraSlot() {
    // Unscaled, so the slot also arrives while the game's time is slowed or stopped.
    co_await UnscaledSeconds(1);
    isExtraSlotAnimating = false;
    if (BucketAreas::instance) BucketAreas::instance->UpdateWaitingAreaPositions();
    CheckFailSoon();  // a slot doesn't help where nothing can be tapped
}

void BoosterManager::OnBucketChangedOnExtraArea(Area* area) {
    // The event comes for an arriving bucket too; only an emptied slot is taken away.
    if (area->currentBucket) return;
    isExtraSlotUsedThisLevel = false;
    // ApplyExtraSlotEffect raises only the first of these, so the others may stand at 0 already:
    // 1, 0, 0 becomes 0, 0, 0 and not 0, -1, -1.
    for (int* count :
        {&extraSlotsAddedThisLevel, &extraSlotsAddedVia3DButtonThisLevel, &extraSlotsBoughtVia3DButtonThisLevel})
        *count = std::max(*count - 1, 0);
    if (UIManager::BoosterBar()) UIManager::BoosterBar()->SetExtraSlotActiveness(true);

    const Ref<Object> slot = area->object;
    // A tween still running on the slot would fight the slide below.
    Tweens::Kill(slot);
    slot->SetParent(nullptr);  // the row closes without it
    BucketAreas::instance->RemoveArea(area);
    Tweens::MoveX(slot, 6, 0.5f).SetEase(Ease::OutQuint);
    // Waits 1 second, so the slide of 0.5 seconds has ended before the slot goes.
    area->CallLater(1, [slot] { slot->Destroy(); });
}

void BoosterManager::ResetExtraSlotUsageForNewLevel() {
    // Stopped first, or a finish still waiting from the last level would move the slots and check
    // for a loss in the new one.
    extraSlotArrival.Stop();
    isExtraSlotAnimating = isExtraSlotUsedThisLevel = false;
    extraSlotsAddedThisLevel = extraSlotsAddedVia3DButtonThisLevel = extraSlotsBoughtVia3DButtonThisLevel = 0;
}

// ---- the two that wait for a target

// The board goes on while the player chooses: ice melts, buckets land and leave.
static Routine MarkTargets(GamePanel* hud) {
    // Looks at the board anew each frame and ends by itself once both panels are closed or the
    // manager is gone.
    while (BoosterManager::instance && IsTargetWanted()) {
        if (hud->isMoveBlockedBucketPanelOpen) BoosterManager::instance->ActivateClickableBoosterParticles();
        else if (FillABucketManager::instance) FillABucketManager::instance->ActivateFillBoosterParticles();
        co_await NextFrame();
    }
}

void BoosterManager::KeepTargetsMarked(GamePanel* hud) {
    // Only one marking routine may run, also when the player switches straight from one panel to
    // the other.
    marking.Stop();
    marking = MarkTargets(hud);
}

void BoosterManager::ApplyMoveBlockedBucketEffect() {
    GamePanel* hud = UIManager::Hud();
    if (!hud) return;
    // The two panels exclude each other; with both open, MarkTargets would mark only the targets
    // of the move.
    hud->CloseFillABucketPanel();
    hud->OpenMoveBlockedBucketPanel();
    KeepTargetsMarked(hud);
}

void BoosterManager::ApplyFillABucketEffect() {
    LogInfo("ApplyFillABucketEffect çağrıldı");
    GamePanel* hud = UIManager::Hud();
    if (!hud) return;
    hud->CloseMoveBlockedBucketPanel();
    LogInfo("Panel açılmadan önce isFillABucketPanelOpen: {0}", hud->isFillABucketPanelOpen);
    hud->OpenFillABucketPanel();
    LogInfo("Panel açıldıktan sonra isFillABucketPanelOpen: {0}", hud->isFillABucketPanelOpen);
    KeepTargetsMarked(hud);
}

void BoosterManager::FillABucket(Bucket* bucketToFill, bool consumeInventory) {
    FillABucketManager* filler = FillABucketManager::instance;
    if (IsQaReplayOver() || !filler) return;
    // The catalogue chooses between the two ways of filling; consumeInventory is just passed on.
    if (Catalogue().useNewFill) filler->FillABucketAnimation(bucketToFill, consumeInventory);
    else filler->FillABucket(bucketToFill, consumeInventory);
}

void BoosterManager::DecreaseFillABucketCount() {
    // Without stock this does nothing, so the count can't fall below zero from here.
    if (GameManager::IsQaReplay() || GetBoosterCount(BoosterTypes::FillABucket) < 1) return;
    const EndPanel* end = UIManager::instance ? UIManager::instance->endPanel.Get() : nullptr;
    SavesTogether saves;  // what is used and its report
    // A fill while the end panel is showing isn't counted for the attempt, nor is one when no end
    // panel is found.
    Spend(BoosterTypes::FillABucket, end && !end->object->IsActive());
    OnBoosterUsing.Raise(BoosterTypes::FillABucket);
    ReportItem(ItemIAP::booster_3, -1, 0, Placement::used_booster_3);
}

void BoosterManager::OnFillABucketButtonClicked() {
    GamePanel* hud = UIManager::Hud();
    if (IsLevelClosed() || !hud) return;
    DropPendingFail();
    LogInfo("FillABucket Button Clicked - isFillABucketPanelOpen: {0}", hud->isFillABucketPanelOpen);
    CheckTutorialStageCompletion();
    if (!IsBoosterUnlocked(BoosterTypes::FillABucket)) return;
    // An empty stock leads to the offer even while the panel is open, since this comes before the
    // toggle below.
    if (!GameManager::IsQaReplay() && GetBoosterCount(BoosterTypes::FillABucket) < 1) return OfferFill();
    // The button is a toggle: a tap while the panel is open closes it and spends nothing.
    if (hud->isFillABucketPanelOpen) {
        LogInfo("FillABucket panel zaten açık, kapatılıyor...");
        return hud->CloseFillABucketPanel();
    }
    LogInfo("FillABucket panel açılıyor...");
    ApplyFillABucketEffect();
}

void BoosterManager::OfferFill() {
    // Needs the hub to exist. Without the popup the purchase is tried at once, and this method
    // doesn't open the panel after it; that takes another tap.
    if (InitializeManager::instance->baseEconomy.enableBoosterAddInGame && UIManager::BoosterBar())
        return UIManager::BoosterBar()->OpenAddBoosterPopup(BoosterTypes::FillABucket);
    LogInfo("FillABucket booster yok, satın alma deneniyor...");
    if (BuyBooster(BoosterTypes::FillABucket)) LogInfo("FillABucket booster satın alındı!");
    else LogInfo("FillABucket booster satın alınamadı (yetersiz para veya kilitli)");
}

// ---- the two that bring a machine

template <class Machine> static bool Bring(const char* path) {
    // A prefab that can't be loaded gives false, so UseBooster doesn't spend the booster.
    const Template* prefab = LoadAsset<Template>(path);
    if (prefab) Need<Machine>(prefab->Create()).Initialize();
    return prefab;
}

bool BoosterManager::ApplyStashBooster() {
    // Relies on UseBooster having found a level through IsLevelClosed. At least one bucket must
    // still be outside the slots; an empty list, or one of nulls only, refuses the booster.
    const auto& buckets = LevelBase::instance->buckets;
    if (std::all_of(buckets.begin(), buckets.end(), [](const Bucket* bucket) { return !bucket || bucket->area; }))
        return false;
    const std::vector<int> surplus = StashBooster::Surplus();
    // Surplus has to give at least one entry, as the maximum of an empty list can't be read. One
    // entry of 1 or more is enough: 0, 2, 0 brings the machine, 0, 0, 0 doesn't.
    return *std::max_element(surplus.begin(), surplus.end()) >= 1 && Bring<StashBooster>(ResourcePaths::STASH_BOOSTER);
}

bool BoosterManager::ApplyManiaBooster() {
    // The question comes first, so no machine is created when there is nothing for it to do.
    return ManiaBooster::HasWork() && Bring<ManiaBooster>(ResourcePaths::MANIA_BOOSTER);
}
