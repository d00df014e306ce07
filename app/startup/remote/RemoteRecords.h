// The records of the remote configuration. A record's class and field names are the keys of the
// service; what is written here holds where it sends nothing. InitializeManager keeps the ones in use.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

// Switches of rewarded videos; both must be on.
struct GrivletConfig {
    bool ads_enabled = true;
    bool Boolean = true;
};

// The coin economy.
struct BaseEconomy218 {
    int defaultCoin = 500;                      // of a new player
    int defaultBooster = 2;                     // of each booster, once
    int levelWinCoin = 25;                      // for a difficulty without a reward of its own
    int levelLoseCoin = 0;
    int x2Coin = 50;                            // not read
    int playOn = 900;                           // least price of going on after a loss
    bool enableMultiplierplayOn = false;        // each time doubles it
    int refillLife = 900;
    int increasesPlayOn = 1000;
    bool enableBoosterAddInGame = true;
    int addExtraSlotInGame = 3;
    int addExtraSlotPriceInGame = 2600;
    int addMoveBlockedInGame = 3;
    int addMoveBlockedPriceInGame = 1800;
    int addFillABackInGame = 3;
    int addFillABackPriceInGame = 1800;

    bool CanBuyAnything(int money) const;       // more than the cheapest price
};

// Coins for a won level, by its difficulty.
struct RemoteLevelRewards218 {
    int rewardEasy = 25, rewardMedium = 25, rewardHard = 25, rewardVeryHard = 25;

    // How many medium levels a hard or very hard one is worth, as Play and the level's tag announce it.
    int MultiplierOf(int difficulty) const {
        if (difficulty < 2) return 1;
        const int reward = difficulty == 3 ? rewardVeryHard : rewardHard;
        return rewardMedium > 0 ? reward / rewardMedium : 0;
    }
};

// Pace of ads, and where rewarded videos are offered. A cap of 0 is none.
struct RemoteValues {
    int MaxLevelToStartInter = 15;              // no interstitial below
    int MaxSecondsToStartInter = 86400;         // nor so soon after the installation
    int InterstitialIntervalSeconds = 60;
    bool rewardByAds = false;                   // not read
    bool winFS = true, loseFS = true, exitFS = true;            // interstitials after a win, a loss, on the way out
    std::vector<int> showLoseFSAtLose;          // without loseFS: the counts of losses that still show one
    int boosterRVStartLevel = 15;
    bool boosterRV = false;
    int boosterRVCap = 0;                       // a day
    int extraLifeRVStartLevel = 0;
    bool extraLifeRV = true;
    int extraLifeRVCap = 0;
    int doubleRewardRVStartLevel = 11;
    bool doubleRewardRV = true;
    int doubleRewardRVCap = 0;
    int extraLifeRVinGameStartLevel = 0;
    bool extraLifeRVinGame = true;
    int extraLifeRVinGameCap = 0;
    int failBoosterRVStartLevel = 19;
    bool failBoosterRV = true;
    int failBoosterRVCap = 0;
    int totalRVCap = 0;
};

struct RemoteInGameSetting {
    float conveyorSpeed = 4.0125f;              // of the belt's pattern
    float followerSpeed = 1.074485f;            // of the balls on it
};

struct RemoteConveyorOffer;

struct RemoteConveyor {
    bool changeConveyorSpeedOnTap = false;      // the belts speed up while the player holds the screen
    float conveyorSpeedOnTap = 2.2f;            // of pattern and balls while a boost is on
    float followerSpeedOnTap = 1.074485f;       // not read
    bool changeSpeedOnBucket = false;           // the belts speed up while a bucket can take what is on them
    int useLevel = 130;                         // the speed offer opens there

    float UiBoostSplineFollowSpeed() const { return conveyorSpeedOnTap; }
    bool IsConveyorSpeedOfferFeatureUnlocked(const RemoteConveyorOffer* offer, int playerLevel) const;
};

struct RemoteConveyorOffer {
    bool isMechanicActive = true;               // a button changes the speed, instead of holding the screen
    bool isOfferActive = false;

    bool IsTapSpeedMechanicEnabled(const RemoteConveyor* conveyor) const;
    bool IsBucketSpeedMechanicEnabled(const RemoteConveyor* conveyor) const;
    bool IsConveyorOfferEnabled() const { return isOfferActive; }
};

struct RemoteInGameHighlight {
    float highlightDuration = -1;               // seconds; 0 or less: none
};

struct RemoteRemoveBlocker {
    bool canRemoveSwitchBox = false;            // the continue that removes blockers takes toggles too
};

struct BoosterValues {
    bool oneTimeAddSpace = false;               // an added slot serves one bucket
};

struct RemoteGameArt {
    bool useNewArt = true;
};

struct RemotePolishUI {
    bool isGroupB = false;                      // the second variant of the interface
};

struct RemoteNewAddSlot {
    bool isGroupB = false;                      // a button on the board adds slots
};
struct RemoteNewAddSlotConfig {
    int firstPrice = 900;
    int secPrice = 1900;                        // from the second one in a level
};

struct NewEGPFlow228 {
    bool groupB = true;                         // popups after a loss instead of the old screen
};

struct RemoteInterstitialLose {
    bool enableInterOnLose = false;             // not read
};

struct RemoteShop {
    bool enableNewShop = true;
    std::string jsonShop;
};
struct RemoteOfferIapRewards {
    std::string jsonOfferRewards;
};
struct RemoteOfferPopupConfig {
    std::string jsonOfferPopupConfig;
};

struct RemoteMavrinServerTime {
    int64_t serverTimeUnix = 0;                 // seconds
};

// The season pass; its settings beside its prizes.
struct RemotePassv225 {
    bool groupB = true;
    int unlockLevel = 60;
    int firstDuration = 14, duration = 14;      // days, of the first and of later seasons
    int firstRunStartTimestamp = 0;             // Unix seconds; 0: no fixed start
    std::string passDataJson;
    int tokenEasy = 3, tokenMedium = 3, tokenHard = 6, tokenVeryHard = 9;       // for a won level
    std::string tier1PremiumRewardJson;
};

// Earlier versions, which the service may still send to older games.
struct BaseEconomy {
    int defaultCoin = 400;
    int defaultBooster = 2;
    int levelWinCoin = 40;
    int levelLoseCoin = 0;
    int x2Coin = 80;
    int playOn = 900;
    bool enableMultiplierplayOn = false;
    int refillLife = 900;
    int increasesPlayOn = 1000;
    bool enableBoosterAddInGame = true;
    int addExtraSlotInGame = 3;
    int addExtraSlotPriceInGame = 1200;
    int addMoveBlockedInGame = 3;
    int addMoveBlockedPriceInGame = 1200;
    int addFillABackInGame = 3;
    int addFillABackPriceInGame = 900;
};
struct RemoteLevelRewards {
    int rewardEasy = 40, rewardMedium = 40, rewardHard = 40, rewardVeryHard = 40;
};
