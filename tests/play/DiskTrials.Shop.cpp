// What was paid for, with money or with coins.
#include "engine/platform/Preferences.h"
#include "engine/scene/Object.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "liveops/offers/endless/EndlessOfferPanel.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "liveops/offers/endless/EndlessOfferTileView.h"
#include "tests/play/BoardWords.h"
#include "tests/play/DiskTrial.h"

static void GoShopping(DiskPlayer& player) {
    for (const char* product : {"coin1_zubrik", "smallbundle_zubrik", "noads_zubrik"}) player.Buy(product);
}
DISK_TRIAL(shop, .remote = "everything_on", .level = 12, .play = &GoShopping, .subjects = "pref NoAdsPurchased",
    .isInSample = true);

// The first start ever, with its gifts and its sign-in.
static void BuyAtOnce(DiskPlayer& player) {
    player.Buy("coin1_zubrik");
    player.RunUntil("user user-1", 5);
    player.Wait(3);
}
DISK_TRIAL(first_start, .remote = "everything_on", .play = &BuyAtOnce, .isOnline = true);

// A game from before the cloud save comes to its first account.
static void BeAnOldGame(DiskPlayer&) {
    GameManager::instance->AddMoney(900, false);
    BoosterManager::instance->AddBooster(BoosterTypes::ExtraSlot, 5);
    Preferences::DeleteKey("ZubrikEconomy.FreshInstall.v1");
}
DISK_TRIAL(update, .remote = "everything_on", .level = 16, .play = &BuyAtOnce, .prepare = &BeAnOldGame,
    .isOnline = true, .wasOnline = false);

// Two free steps, a paid one, and a free one again.
static void TakeEndlessSteps(DiskPlayer& player) {
    const auto step = [] { return EndlessOfferStateStore::Peek() ? EndlessOfferStateStore::Peek()->nextStepIndex : 0; };
    player.Do("servertime");
    player.Press("EndlessOffer", 3);
    for (int tries = 0; step() < 4 && tries < 8; tries++) {
        const int before = step();
        const std::string first = FindFirst<EndlessOfferPanel>(true)->_tiles[0]->object->name;
        if (!player.Press(first + "/Take")) player.Press("EndlessOffer");
        player.RunUntil([&] { return step() > before; }, 5);
        player.Wait(2);
    }
}
static void HaveTheBonus(DiskPlayer& player) { player.Do("set DailyBonusLastPrizeDate \"2026-01-05\""); }
DISK_TRIAL(endless, .remote = "everything_on", .level = 26, .play = &TakeEndlessSteps, .prepare = &HaveTheBonus);

// An offer that waits for its claim, and a bundle that is more than its coins.
static void BuyAndClaim(DiskPlayer& player) {
    player.Do("servertime");
    player.RunUntil("unconfirmed 0", 5);
    if (player.Press("BronzeOffer", 3)) player.Press("BronzeKit/Card/Buy");
    player.Press("Bought/Card/Continue", 5);
    player.RunUntil("not purchasing", 5);
    player.Buy("noadspopup_zubrik");
}
DISK_TRIAL(offers, .remote = "everything_on", .level = 26, .play = &BuyAndClaim, .prepare = &HaveTheBonus,
    .subjects = "pref NoAdsPurchased; pref Noads_Retro_Fixed");

// Boosters and lives that have run out.
static void RunOut(DiskPlayer& player) {
    HaveTheBonus(player);
    GameManager::instance->AddMoney(5000, false);
    BoosterManager::instance->AddBooster(BoosterTypes::MoveBlockedBucket, -100);
    player.Do("set lives 2");
}
static void SpendCoins(DiskPlayer& player) {
    const bool isShort = player.Ask("lives") < 3;  // who left a level has lost one of the new ones
    if (isShort && player.Press("TopBar/Lives")) player.Press("Refill/Buy");
    player.Wait(3);
    if (player.Ask("booster MoveBlockedBucket") > 0) return;
    StartLevel(player, "R G B Y O\nbelt Oval O40");
    player.Wait(1);
    player.Press("Boosters/Move");
    player.Press("Pack/Buy", 2);
}
DISK_TRIAL(coins, .remote = "built_in", .level = 26, .play = &SpendCoins, .prepare = &RunOut);

// A level is won, and one that can't be won goes on for coins, once.
static void EarnCoins(DiskPlayer&) { GameManager::instance->AddMoney(900, false); }
static void WinAndGoOn(DiskPlayer& player) {
    player.WinLevel(16);
    if (player.Ask("coins") < 1000) return;
    StartLevel(player, "R G B Y O\nbelt Oval O40");  // the belt has nothing for what fills the slots
    for (const char* bucket : {"0 0", "0 1", "0 2", "0 3"}) player.Do(std::string("tap ") + bucket);
    player.Press("OutOfSpace/Card/Close", 10);
    player.Press("Pay", 3);
    player.Wait(1.5f);
}
DISK_TRIAL(levels, .remote = "built_in", .level = 16, .play = &WinAndGoOn, .prepare = &EarnCoins);

static void SaveToTheCloud(DiskPlayer& player) {
    player.RunUntil("user user-1", 5);
    player.Buy("coin1_zubrik");
    player.WinLevel(16);
    player.Buy("smallbundle_zubrik");
    player.Wait(3);
}
DISK_TRIAL(
    cloud, .remote = "everything_on", .level = 16, .play = &SaveToTheCloud, .isOnline = true, .isInSample = true);
