/*
 * Tests the receipts in three ways: the normal path with its refusals, a grant or a write that
 * throws, and a real process killed at varying moments. Coins in the preferences serve as the
 * reward, so the sum shows how often a grant took effect. The last test forks a child that grants
 * without end, kills it, and then opens the same save folder to compare the coins with the
 * receipts.
 */
#include "engine/base/Exceptions.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"
#include "liveops/foundation/LiveOpsRewards.h"
#include <csignal>
#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace Zubrik::LiveOpsRewards;
using Store = LiveOpsRewardReceiptStore;

static void AddCoins(int amount) {              // as the game does: both files, each saved
    const int coins = Preferences::GetInt("money") + amount;
    Preferences::SetInt("money", coins);
    Preferences::Save();
    Preferences::Backup().SetInt("money", coins);
    Preferences::Backup().Save();
}

TEST_CASE("a reward is granted once, and only when it is owed") {
    Run run({.firstScene = "", .isHeadless = true});
    LiveOpsRewardReceipt receipt = Store::Prepare("race.7", "100");
    const auto grant = [] { AddCoins(100); };
    // Prepared but not confirmed: the grant isn't called.
    CHECK_FALSE(Store::TryGrant(receipt, grant));
    Store::Confirm(receipt);
    CHECK(Store::TryGrant(receipt, grant));
    CHECK_FALSE(Store::TryGrant(receipt, grant));
    // Read back from the preferences, so the refusal below rests on what was stored and not on the
    // object in memory.
    receipt = Store::Prepare("race.7", "100");
    CHECK(receipt.delivery == LiveOpsRewardDeliveryState::Delivered);
    CHECK_FALSE(Store::TryGrant(receipt, grant));
    // Four attempts, of which one paid.
    CHECK(Preferences::GetInt("money") == 100);

    CHECK_THROWS_AS(Store::Prepare("race.7", "200"), InvalidOperationException);
    CHECK(Store::Load("race.7")->reward == "100");
    CHECK_THROWS_AS(Store::Prepare("race.8", ""), ArgumentException);
    CHECK_THROWS_AS(Store::Load("with blank"), ArgumentException);
    CHECK_THROWS_AS(Store::Load(std::string(321, 'x')), ArgumentException);
    // 320 characters are still allowed: this is no error, just a scope without a receipt.
    CHECK_FALSE(Store::Load(std::string(320, 'x')));
    // The copied text still names race.7 inside, which doesn't match the key it now lies under.
    Preferences::SetText("LiveOpsRewardReceipt.v1.other", Preferences::GetText("LiveOpsRewardReceipt.v1.race.7"));
    CHECK_THROWS_AS(Store::Load("other"), InvalidOperationException);
}

TEST_CASE("a delivery that broke off is never begun again") {
    Run run({.firstScene = "", .isHeadless = true});
    LiveOpsRewardReceipt receipt = Store::Prepare("race.7", "100");
    Store::Confirm(receipt);
    CHECK_THROWS_AS(Store::TryGrant(receipt, [] { throw IOException("half-way"); }), IOException);
    // The grant threw, yet the stored receipt says Delivering and keeps its token. That is what
    // blocks the next attempt, also after a restart.
    LiveOpsRewardReceipt stored = *Store::Load("race.7");
    CHECK(stored.delivery == LiveOpsRewardDeliveryState::Delivering);
    CHECK(stored.deliveryToken.size() == 32);
    CHECK_FALSE(Store::TryGrant(stored, [] { AddCoins(100); }));
    CHECK_THROWS_AS(LiveOpsRewardDelivery::Complete(&stored, "another"), InvalidOperationException);

    LiveOpsRewardReceipt other;                 // what can't be written down isn't granted
    CHECK_THROWS_AS(LiveOpsRewardDelivery::TryGrant(
                        &other, true, [] { throw IOException("disk full"); }, [] { AddCoins(100); }),
        IOException);
    // The failed write put the record back to Pending with an empty token.
    CHECK(LiveOpsRewardDelivery::CanBegin(&other));
    CHECK(Preferences::GetInt("money") == 0);
}

// Grants one reward after the other, each worth 10 coins, taking up what an earlier start left open.
static void GrantForEver(const std::string& folder) {
    Run run({.firstScene = "", .saveFolder = folder, .isHeadless = true});
    for (int number = 0;; number++) {
        LiveOpsRewardReceipt receipt = Store::Prepare("reward." + std::to_string(number), "10");
        // A receipt that an earlier start confirmed but didn't deliver skips this and goes
        // straight to the grant. Delivered ones pass through and are refused by TryGrant.
        if (!receipt.entitlementConfirmed) Store::Confirm(receipt);
        Store::TryGrant(receipt, [] { AddCoins(10); });
    }
}

TEST_CASE("the game killed at any moment neither loses a reward nor pays it twice") {
    const TestFolder folder;
    int delivered = 0;
    // At least 25 rounds, and up to 300 as long as nothing was delivered. The folder is shared by
    // all rounds, so receipts and coins add up.
    for (int round = 0; round < 25 || (!delivered && round < 300); round++) {
        const pid_t child = fork();
        // The child never returns from here, so it can't run on into the checks of the parent.
        if (child == 0) GrantForEver(folder.path);
        REQUIRE(child > 0);                     // -1 would kill every process of the user
        // From 4 ms in round 0 to 25.6 ms in round 24, so that the kill hits different steps.
        // Round 25 waits 229 ms.
        usleep(useconds_t(4000 + round * (round < 25 ? 900 : 9000)));       // longer where a start takes longer
        kill(child, SIGKILL);
        // The child must be gone before the parent opens the same folder.
        waitpid(child, nullptr, 0);

        Run run({.firstScene = "", .saveFolder = folder.path, .isHeadless = true});
        delivered = 0;
        int stuck = 0;
        // Receipts are created in rising order without gaps, so the first missing number ends the
        // count.
        for (int number = 0;; number++) {
            const auto receipt = Store::Load("reward." + std::to_string(number));
            if (!receipt) break;
            delivered += receipt->delivery == LiveOpsRewardDeliveryState::Delivered;
            stuck += receipt->delivery == LiveOpsRewardDeliveryState::Delivering;
        }
        // Delivering, the coins and Delivered become durable together, so a kill must not leave
        // the middle state behind.
        CHECK(stuck == 0);
        CHECK(Preferences::GetInt("money") == delivered * 10);
        // The backup may lag behind the main file but must not run ahead of it.
        CHECK(Preferences::Backup().GetInt("money") <= Preferences::GetInt("money"));
    }
    // Without a single delivery the checks above would have compared zero with zero.
    CHECK(delivered > 0);
}
