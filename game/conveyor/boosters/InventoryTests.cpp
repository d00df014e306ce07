/*
 * Checks how booster counts are given, stored, carried over and bought, by running the game up to
 * the main menu. Boot starts a run and returns its manager; tests of what lasts kill the game and
 * boot it again, so the second run has to read the counts from the save.
 */
#include "engine/platform/Preferences.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "game/flow/GameManager.h"
#include "game/flow/PlayerChanges.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

using enum BoosterTypes;

namespace {
// The reference belongs to the current run; after Kill, call Boot again for a new one.
BoosterManager& Boot(TestGame& game) {
    game.Start();
    REQUIRE(game.RunUntil("scene MainMenu", 10));
    REQUIRE(BoosterManager::instance->IsInventoryReady());
    return *BoosterManager::instance.Get();
}
}

TEST_CASE("a new player gets two of each booster in the bar, once") {
    TestGame game;
    game.Do("remote new_boosters");
    // The second start must still show 2 and not 4, which proves that the gift isn't repeated.
    for (int start = 0; start < 2; start++) {
        const BoosterManager& boosters = Boot(game);
        for (BoosterTypes type : {ExtraSlot, MoveBlockedBucket, FillABucket, Shuffle})
            CHECK(boosters.GetBoosterCount(type) == 2);
        CHECK(boosters.GetBoosterCount(Mania) == 0);
        game.Kill();
    }
}

TEST_CASE("booster counts, prices and unlock levels belong to places in the bar") {
    TestGame game;
    game.Do("remote other_boosters");
    BoosterManager& boosters = Boot(game);
    // Mania has the third place in this bar: the 2 given at the start plus 3 make 5, stored under
    // that place's old key and not under Mania's own.
    boosters.AddBooster(Mania, 3);
    CHECK(Preferences::GetInt("FillABucketCount") == 5);
    CHECK(Preferences::GetInt("ManiaBoosterCount") == 0);
    CHECK(boosters.GetBoosterCount(FillABucket) == 5);
    CHECK(boosters.GetBoosterCost(Shuffle) == 100);
    CHECK(boosters.GetBoosterCost(Stash) == 150);
    CHECK(boosters.GetBoosterUnlockLevel(Mania) == 11);
    // Taking 10 from 5 stops at 0.
    boosters.AddBooster(Mania, -10);
    CHECK(boosters.GetBoosterCount(Mania) == 0);
}

TEST_CASE("the fourth booster count of an old save is kept") {
    // The old values are written before the first start, so the game meets them as an existing
    // save. Places count from 0, so 3 is the fourth.
    TestGame game({.prepare = [] {
        Preferences::SetInt("BoosterCount4", 5);
        Preferences::SetInt("StashBoosterCount", 9);
    }});
    const BoosterManager& boosters = Boot(game);
    CHECK(boosters.GetStoredBoosterCount(3) == 5);
    CHECK(boosters.GetStoredBoosterCount(4) == 0);
    CHECK(Preferences::GetInt("ShuffleBoosterCount") == 5);
    CHECK(Preferences::GetInt("BoosterSaveSchemaVersion") == 1);
}

TEST_CASE("a damaged version of the save costs no booster") {
    TestGame game;
    Boot(game).AddBooster(Shuffle, 4);
    // Puts text where a number belongs, and saves it before the kill so that the next start reads
    // it.
    Preferences::SetText("BoosterSaveSchemaVersion", "#");
    Preferences::Save();
    game.Kill();
    CHECK(Boot(game).GetBoosterCount(Shuffle) == 4);
}

TEST_CASE("a booster is bought only when it is unlocked and paid in full, and outlives a kill") {
    struct Copy {
        int boosterChanges = 0;
        // Adds 1 for a booster change and 0 for other values, so the coin changes in this test
        // don't count.
        void OnChanged(PlayerValue value, int, int) { boosterChanges += value == PlayerValue::Boosters; }
    } copy;
    TestGame game;
    BoosterManager& boosters = Boot(game);
    PlayerChanges::onChanged->Add(&copy, &Copy::OnChanged);
    GameManager& player = *GameManager::instance.Get();
    CHECK_FALSE(boosters.BuyBooster(MoveBlockedBucket));
    // High enough to unlock the booster, so the next refusal can come from the money alone.
    player.level = 8;
    // Brings the player to exactly 149 whatever he had, one short of the price; one coin more
    // makes 150, and the purchase leaves 0.
    player.AddMoney(149 - player.money, false);
    CHECK_FALSE(boosters.BuyBooster(MoveBlockedBucket));
    player.AddMoney(1, false);
    CHECK(boosters.BuyBooster(MoveBlockedBucket));
    CHECK(copy.boosterChanges == 1);
    game.Kill();
    // The 2 given at the start and the 1 bought.
    CHECK(Boot(game).GetBoosterCount(MoveBlockedBucket) == 3);
    CHECK(game.Is("coins 0"));
}
