#pragma once
#include "engine/async/Routine.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/conveyor/boosters/BoosterTypes.h"
#include "game/fwd.h"

enum class ItemIAP : int32_t;
enum class Placement : int32_t;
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
    static bool HasSaveSchema();                // else the save knows four boosters, the last one by another key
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
    bool UseBooster(BoosterTypes type);         // true: it took effect, or waits for its target
    static bool IsLevelClosed();                // to boosters
    void CheckTutorialStageCompletion();

    // No level is lost while a booster waits for its target or plays its show; the board asks again afterwards.
    static bool IsAtWork();
    static void CheckFailSoon();                // at the end of the frame
    static void DropPendingFail();              // and asks again then

    // ---- another slot
    bool ApplyExtraSlotEffect(bool isTemp);     // spends nothing; false when no slot came
    void ResetExtraSlotUsageForNewLevel();
    bool isExtraSlotAnimating = false;
    bool isExtraSlotUsedThisLevel = false;
    int extraSlotsAddedThisLevel = 0;
    int extraSlotsAddedVia3DButtonThisLevel = 0;
    int extraSlotsBoughtVia3DButtonThisLevel = 0;

    // ---- filling a bucket
    void FillABucket(Bucket* bucketToFill, bool consumeInventory);
    void FillBucketByRocket(Bucket* bucket);    // a blocked one, which the rocket has marked as isOnArea
    void DecreaseFillABucketCount();
    void OnFillABucketButtonClicked();

    // ---- moving a blocked bucket; see BoosterManager.Move.cpp
    void MoveBlockedBucketToWaitingArea(Bucket* bucket);                // it jumps
    void MoveBlockedBucketToWaitingAreaAnimation(Bucket* bucket);       // a claw carries it
    void ActivateClickableBoosterParticles();
    void DeactivateClickableBoosterParticles();
    static bool IsMoveCandidate(const Bucket* bucket);
    static Object* FindBucketArea(const Bucket* bucket);        // its other half's slot, else the first free one
    static void CallBucketMoveEvents(Bucket* bucket);
    static void CheckAllBuckets();
    static void RevealHiddenBucketsAround(const Bucket* center);
    static void RefreshAllBoosterBlocks();
    static void CheckForTunnelDispense(const std::string& vacatedName, Grid* cell);
    static void DispenseTunnelBucket(Tunnel* tunnel, const std::string& vacatedName, Grid* cell);

    // ---- shuffling
    bool ApplyShuffleBuckets();
    // Up to four, repeats allowed. Units by colour; buckets: the colours of all in the level.
    static std::vector<BallTypes> WantedColours(std::vector<int> units, const std::vector<BallTypes>& buckets);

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

    bool ApplyBoosterEffect(BoosterTypes type); // of those that need no target
    void ApplyMoveBlockedBucketEffect();
    void ApplyFillABucketEffect();
    bool ApplyStashBooster();
    bool ApplyManiaBooster();
    void KeepTargetsMarked(GamePanel* hud);
    void Spend(BoosterTypes type, bool countsForAttempt = true);
    void SpendMove(ItemIAP item, Placement placement);
    bool AddSlotOfBooster();
    Routine FinishExtraSlot();
    void OnBucketChangedOnExtraArea(Area* area);
    void FillABucketRocket(Bucket* bucket);
    void OfferFill();

    Routine extraSlotArrival, marking;
    int boosterCounts[BoosterTypesCount] = {};  // by save key
    bool isInventoryReady = false;
};
