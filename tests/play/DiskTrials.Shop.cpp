// What was paid for, with money or with coins.
#include "app/services/cloud_save/AccountBook.h"
#include "engine/base/DateTime.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Object.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "liveops/offers/endless/EndlessOfferPanel.h"
#include "liveops/offers/endless/EndlessOfferStateStore.h"
#include "liveops/offers/endless/EndlessOfferTileView.h"
#include "sdk/standin/StandInStore.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/BoardWords.h"
#include "tests/play/DiskTrial.h"
#include "tests/play/Ledger.h"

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
    VroskTemplate::NakamaIntegration::AccountBook::Close({});
}
DISK_TRIAL(update, .remote = "everything_on", .level = 16, .play = &BuyAtOnce, .prepare = &BeAnOldGame,
    .isOnline = true, .wasOnline = false);

static bool PressFirstTile(DiskPlayer& player) {
    return player.Press(FindFirst<EndlessOfferPanel>(true)->_tiles[0]->object->name + "/Take");
}

// Two free steps, a paid one, and a free one again.
static void TakeEndlessSteps(DiskPlayer& player, int steps) {
    const auto step = [] { return EndlessOfferStateStore::Peek() ? EndlessOfferStateStore::Peek()->nextStepIndex : 0; };
    player.Do("servertime");
    player.Press("EndlessOffer", 3);
    for (int tries = 0; step() < steps && tries < 2 * steps; tries++) {
        const int before = step();
        if (!PressFirstTile(player)) player.Press("EndlessOffer");
        player.RunUntil([&] { return step() > before; }, 5);
        player.Wait(2);
    }
}
static void TakeFourSteps(DiskPlayer& player) { TakeEndlessSteps(player, 4); }
static void HaveTheBonus(DiskPlayer& player) { player.Do("set DailyBonusLastPrizeDate \"2026-01-05\""); }
DISK_TRIAL(endless, .remote = "everything_on", .level = 26, .play = &TakeFourSteps, .prepare = &HaveTheBonus);

// Bought in the last seconds of the offer, and paid when it is over.
static void TakeFreeSteps(DiskPlayer& player) {
    player.Do("set DailyBonusLastPrizeDate \"2026-01-07\"");
    TakeEndlessSteps(player, 2);
}
static void BuyTheLastSecond(DiskPlayer& player) {
    StandIns::Store().answerSeconds = 10;
    player.Do("servertime");
    if (DateTime::UtcNow().Day() == 7 && player.Press("EndlessOffer", 3)) PressFirstTile(player);
    player.Wait(15);
    if (!player.HasPaid("endless_offer1_zubrik")) player.Buy("coin1_zubrik");  // too late: the shop has as many coins
    player.RunUntil("unconfirmed 0", 5);
}
DISK_TRIAL(endless_end, .remote = "everything_on", .level = 26, .play = &BuyTheLastSecond, .prepare = &TakeFreeSteps,
    .now = "2026-01-07T23:59:50Z", .preparedAt = "2026-01-07T08:00:00Z");

// Put off by the store, and paid for when the game may have been started anew.
static void PayLater(DiskPlayer& player) {
    player.Do("servertime");
    player.Do("payment defer");
    if (!player.HasPaid("endless_offer1_zubrik") && player.Press("EndlessOffer", 3)) PressFirstTile(player);
    player.Wait(2);
    StandIns::Store().PayDeferred();
    player.RunUntil("unconfirmed 0", 5);
}
DISK_TRIAL(put_off, .remote = "everything_on", .level = 26, .play = &PayLater, .prepare = &TakeFreeSteps,
    .now = "2026-01-07T09:00:00Z", .preparedAt = "2026-01-07T08:00:00Z");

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

// The player goes over to an account of another phone, and buys before the game knows what that one has.
static const char* const toAnn = "link ann@example.com secret ";
static void HaveAnotherPhone(DiskPlayer& player) {
    player.Do("device 1");
    player.Come();
    player.RunUntil("user user-2", 5);
    player.Do(toAnn);
    player.Buy("coin1_zubrik");
    player.Wait(3);
    player.Do("device 0");
    player.Come();
    player.RunUntil("user user-1", 5);
}
static void GoOverAndBuy(DiskPlayer& player) {
    Ledger::Close();  // the coins of user-1 go with the account
    player.Do("server hold SyncedStorage/SyncedStorageSynchronize");
    player.RunUntil("not user none", 5);
    if (player.Is("user user-1")) player.Do(std::string(toAnn) + "switch");
    if (player.RunUntil("user user-2", 5)) player.Buy("smallbundle_zubrik");
    player.Do("server heal");
    player.Wait(3);
    player.NewErrors(0, {"Storage was invalidated", "Auth token invalid"});
}
DISK_TRIAL(other_account, .remote = "everything_on", .level = 16, .play = &GoOverAndBuy, .prepare = &HaveAnotherPhone,
    .isOnline = true);
