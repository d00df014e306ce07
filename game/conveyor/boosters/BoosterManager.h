#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/fwd.h"

struct RemoteBoosterConfig;

// The player's boosters, and what they do in a level. One for the run; every grant comes through AddBooster.
// Counts belong to places in the booster bar, not to types: see RemoteBoosterConfig::ToSaveBoosterType.
class BoosterManager : public Component {
public:
    static PerRun<Ref<BoosterManager>> instance;

    Event<BoosterTypes> OnBoosterUsing;         // a count changed, or a booster was used
    Event<BoosterTypes> OnBoosterUsedOnly;      // one was spent
    Event<> OnCheckBucketArea;                  // what stands in the slots has changed

    // ---- inventory
    static RemoteBoosterConfig& Catalogue();    // the hub's; until that has one, the classic three
    int GetBoosterCount(BoosterTypes type) const;
    int GetStoredBoosterCount(int saveKey) const;
    void AddBooster(BoosterTypes type, int amount);             // may be negative; never below 0
    bool BuyBooster(BoosterTypes type);
    int GetBoosterCost(BoosterTypes type) const;
    bool IsBoosterUnlocked(BoosterTypes type) const;
    int GetBoosterUnlockLevel(BoosterTypes type) const;
    void GetFeatureValuesFromInitializer();
    void LoadBoosterData();
    void SaveBoosterData();
    void ResetStartingBoosters();
    void GiveStartingBoosters();
    bool IsBoosterTutorial() const;
    bool IsBoosterExtraSlotTutorial() const;
    bool IsBoosterMoveBlockedBucketTutorial() const;
    bool IsBoosterFillABucketTutorial() const;
    bool IsInventoryReady() const { return isInventoryReady; }  // loaded, and the starting gift is given
    void UpdateIAPPrice();

    // ---- in a level
    bool UseBooster(BoosterTypes type);
    bool ApplyExtraSlotEffect(bool isTemp);
    void ResetExtraSlotUsageForNewLevel();
    void FillABucket(Bucket* bucketToFill, bool consumeInventory);
    void FillBucketByRocket(Bucket* bucket);
    void DecreaseFillABucketCount();
    void MoveBlockedBucketToWaitingArea(Bucket* bucket);
    void MoveBlockedBucketToWaitingAreaAnimation(Bucket* bucket);
    void CallBucketMoveEvents(Bucket* bucket);
    void ActivateClickableBoosterParticles();
    void DeactivateClickableBoosterParticles();
    void RefreshAllBoosterBlocks();
    bool ApplyShuffleBuckets();
    bool isExtraSlotAnimating = false;
    bool isExtraSlotUsedThisLevel = false;
    int extraSlotsAddedThisLevel = 0;
    int extraSlotsAddedVia3DButtonThisLevel = 0;
    int extraSlotsBoughtVia3DButtonThisLevel = 0;

    // Coins; set in the scene file.
    int extraSlotCost = 100, moveBlockedBucketCost = 150, fillABucketCost = 200;
    // Levels; the remote settings replace them.
    int extraSlotUnlockLevel = 20, moveBlockedBucketUnlockLevel = 15, fillABucketUnlockLevel = 10;
    int shuffleUnlockLevel = 8, stashUnlockLevel = 11, maniaUnlockLevel = 14;

protected:
    friend struct TypeTableOf<BoosterManager>;
    void OnWake() override;
    void OnStart() override;

private:
    Routine PrepareInventory();
    void CheckAndGiveStartingBoosters();
    void ChangeCount(BoosterTypes type, int amount);            // and saves; raises no event of this class
    bool IsTutorialOf(BoosterTypes type) const;

    int boosterCounts[BoosterTypesCount] = {};  // by save key
    bool isInventoryReady = false;
};
