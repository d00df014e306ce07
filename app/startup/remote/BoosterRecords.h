#pragma once
#include "game/conveyor/boosters/BoosterTypes.h"
#include <string>
#include <vector>

class Sprite;
enum class ItemIAP : int32_t;
enum class Placement : int32_t;

// Which boosters the game has, in the order of the booster bar, and the level that introduces each.
// What is stored and paid belongs to a place in that order, not to a type.
struct RemoteBoosterConfig {
    static constexpr const char* EXTRA_SLOT = "addslot";
    static constexpr const char* MOVE_BLOCK = "moveblock";
    static constexpr const char* PICKER = "picker";
    static constexpr const char* FILL = "fillabox";
    static constexpr const char* VACUUM = "vacuumbox";
    static constexpr const char* SHUFFLE = "shuffle";
    static constexpr const char* STASH = "stash";
    static constexpr const char* MANIA = "mania";

    std::vector<std::string> activeBoosters;    // by these names; none: the classic three
    std::vector<int> unlockLevels;              // by place; may be shorter than the list
    std::vector<BoosterTypes> boosters{
        BoosterTypes::ExtraSlot, BoosterTypes::MoveBlockedBucket, BoosterTypes::FillABucket};
    bool useNewFill = false, useNewMove = false;                // "vacuumbox" or "picker" is in the list

    const std::vector<BoosterTypes>& Boosters();
    void InitBoosters();
    static bool TryParseBooster(const std::string& name, BoosterTypes& type);
    bool TryGetBoosterAt(int slot, BoosterTypes& type) const;
    bool IsConfigB() const;                     // not the classic three
    bool IsTutorialLevel(int level, int& boosterIndex) const;
    int GetUnlockLevel(BoosterTypes type, int defValue) const;
    int GetBoosterIndex(BoosterTypes type) const;               // −1: not in use
    std::string GetEventBoosters();
    std::string GetBoosterEventName(BoosterTypes type) const;
    const Sprite* GetBoosteerIcon(BoosterTypes type) const;
    const Sprite* GetPassComboBigIcon() const;
    ItemIAP GetBoosterIAP(BoosterTypes type) const;
    Placement GetBoosterUsedPlacement(BoosterTypes type) const;
    Placement GetBoosterBuyPlacement(BoosterTypes type) const;
    Placement GetBoosterAddPopupPlacement(BoosterTypes type) const;
    Placement GetBoosterRVPopupPlacement(BoosterTypes type) const;
    BoosterTypes ToSaveBoosterType(BoosterTypes type) const;
};

// Levels that introduce boosters and announce something new.
struct RemoteFeatureBooster220 {
    int extraSlotUnlockLevel = 6;
    int moveBlockedBucketUnlockLevel = 8;
    int fillABucketUnlockLevel = 11;
    std::vector<int> featureLevels{
        5, 15, 35, 45, 55, 75, 105, 135, 150, 175, 200, 225, 250, 300, 350, 400, 450, 500, 550, 600, 650, 700};
};

// The same as older versions were sent it.
struct RemoteFeatureBooster {
    int extraSlotUnlockLevel = 12, moveBlockedBucketUnlockLevel = 22, fillABucketUnlockLevel = 32;
    std::vector<int> featureLevels{15, 25, 35, 45, 55, 75, 105, 135, 150, 175, 200, 225, 250, 300, 350};
};
struct RemoteFeatureBooster218 : RemoteFeatureBooster {};
struct RemoteFeatureBooster219 : RemoteFeatureBooster220 {
    RemoteFeatureBooster219() { featureLevels.resize(18); }     // up to 500
};
