#include "app/startup/remote/RemoteRecords.h"
#include "engine/base/TypeTable.h"
#include <algorithm>

RECORD_TABLE(GrivletConfig, FIELD(ads_enabled), FIELD(Boolean));
RECORD_TABLE(BaseEconomy218, FIELD(defaultCoin), FIELD(defaultBooster), FIELD(levelWinCoin), FIELD(levelLoseCoin),
    FIELD(x2Coin), FIELD(playOn), FIELD(enableMultiplierplayOn), FIELD(refillLife), FIELD(increasesPlayOn),
    FIELD(enableBoosterAddInGame), FIELD(addExtraSlotInGame), FIELD(addExtraSlotPriceInGame),
    FIELD(addMoveBlockedInGame), FIELD(addMoveBlockedPriceInGame), FIELD(addFillABackInGame),
    FIELD(addFillABackPriceInGame));
RECORD_TABLE(BaseEconomy, FIELD(defaultCoin), FIELD(defaultBooster), FIELD(levelWinCoin), FIELD(levelLoseCoin),
    FIELD(x2Coin), FIELD(playOn), FIELD(enableMultiplierplayOn), FIELD(refillLife), FIELD(increasesPlayOn),
    FIELD(enableBoosterAddInGame), FIELD(addExtraSlotInGame), FIELD(addExtraSlotPriceInGame),
    FIELD(addMoveBlockedInGame), FIELD(addMoveBlockedPriceInGame), FIELD(addFillABackInGame),
    FIELD(addFillABackPriceInGame));
RECORD_TABLE(RemoteLevelRewards218, FIELD(rewardEasy), FIELD(rewardMedium), FIELD(rewardHard), FIELD(rewardVeryHard));
RECORD_TABLE(RemoteLevelRewards, FIELD(rewardEasy), FIELD(rewardMedium), FIELD(rewardHard), FIELD(rewardVeryHard));
RECORD_TABLE(RemoteValues, FIELD(MaxLevelToStartInter), FIELD(MaxSecondsToStartInter),
    FIELD(InterstitialIntervalSeconds), FIELD(rewardByAds), FIELD(winFS), FIELD(loseFS), FIELD(exitFS),
    FIELD(showLoseFSAtLose), FIELD(boosterRVStartLevel), FIELD(boosterRV), FIELD(boosterRVCap),
    FIELD(extraLifeRVStartLevel), FIELD(extraLifeRV), FIELD(extraLifeRVCap), FIELD(doubleRewardRVStartLevel),
    FIELD(doubleRewardRV), FIELD(doubleRewardRVCap), FIELD(extraLifeRVinGameStartLevel), FIELD(extraLifeRVinGame),
    FIELD(extraLifeRVinGameCap), FIELD(failBoosterRVStartLevel), FIELD(failBoosterRV), FIELD(failBoosterRVCap),
    FIELD(totalRVCap));
RECORD_TABLE(RemoteInGameSetting, FIELD(conveyorSpeed), FIELD(followerSpeed));
RECORD_TABLE(RemoteConveyor, FIELD(changeConveyorSpeedOnTap), FIELD(conveyorSpeedOnTap), FIELD(followerSpeedOnTap),
    FIELD(changeSpeedOnBucket), FIELD(useLevel));
RECORD_TABLE(RemoteConveyorOffer, FIELD(isMechanicActive), FIELD(isOfferActive));
RECORD_TABLE(RemoteInGameHighlight, FIELD(highlightDuration));
RECORD_TABLE(RemoteRemoveBlocker, FIELD(canRemoveSwitchBox));
RECORD_TABLE(BoosterValues, FIELD(oneTimeAddSpace));
RECORD_TABLE(RemoteGameArt, FIELD(useNewArt));
RECORD_TABLE(RemotePolishUI, FIELD(isGroupB));
RECORD_TABLE(RemoteNewAddSlot, FIELD(isGroupB));
RECORD_TABLE(RemoteNewAddSlotConfig, FIELD(firstPrice), FIELD(secPrice));
RECORD_TABLE(NewEGPFlow228, FIELD(groupB));
RECORD_TABLE(RemoteInterstitialLose, FIELD(enableInterOnLose));
RECORD_TABLE(RemoteShop, FIELD(enableNewShop), FIELD(jsonShop));
RECORD_TABLE(RemoteOfferIapRewards, FIELD(jsonOfferRewards));
RECORD_TABLE(RemoteOfferPopupConfig, FIELD(jsonOfferPopupConfig));
RECORD_TABLE(RemoteMavrinServerTime, FIELD(serverTimeUnix));
RECORD_TABLE(RemotePassv225, FIELD(groupB), FIELD(unlockLevel), FIELD(firstDuration), FIELD(duration),
    FIELD(firstRunStartTimestamp), FIELD(passDataJson), FIELD(tokenEasy), FIELD(tokenMedium), FIELD(tokenHard),
    FIELD(tokenVeryHard), FIELD(tier1PremiumRewardJson));

bool BaseEconomy218::CanBuyAnything(int money) const {
    return money > std::min({refillLife, addExtraSlotPriceInGame, addMoveBlockedPriceInGame, addFillABackPriceInGame});
}

bool RemoteConveyor::IsConveyorSpeedOfferFeatureUnlocked(const RemoteConveyorOffer* offer, int playerLevel) const {
    return offer && playerLevel >= useLevel && (offer->isMechanicActive || offer->isOfferActive);
}

bool RemoteConveyorOffer::IsTapSpeedMechanicEnabled(const RemoteConveyor* conveyor) const {
    return conveyor && isMechanicActive && conveyor->changeConveyorSpeedOnTap;
}
bool RemoteConveyorOffer::IsBucketSpeedMechanicEnabled(const RemoteConveyor* conveyor) const {
    return conveyor && isMechanicActive && conveyor->changeSpeedOnBucket;
}
