/*
 * Checks the weekly rules on small hand-made values, with no scene loaded: the parsing of a table,
 * the merging of two copies of a week, the import of a device's own week, and the journals of
 * rewards and purchases. A one-day table with short targets, a fixed Monday and a few builders are
 * shared by the tests. Where levels and purchases are applied, the expected counts can be worked
 * out by hand from the events listed in the test.
 */
#include "engine/base/Json.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Run.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanConfig.h"
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanState.h"
#include "liveops/weekly_objectives/server/WeeklyPurchaseIntentStore.h"
#include "liveops/weekly_objectives/server/WeeklyStorage.h"
#include <doctest/doctest.h>

using namespace WeeklyObjectives;
using namespace WeeklyObjectivesSorvanState;
using Delivery = WeeklyRewardDeliveryState;

namespace {

const DateTime Monday(2026, 1, 5, 0, 0, 0, DateKind::Utc);
// Starts at 1, since these are the mission numbers within day 1 of the small table.
enum { Plays = 1, Row, Hard, Purchases, Coins };

Table SmallTable() {
    Table table;
    table.days = {{1, {{Plays, "PLAY_LEVELS", 9, 10}, {Row, "WIN_ROW", 4, 20}, {Hard, "WIN X HARD LEVELS", 2, 30},
                          {Purchases, "MAKE_PURCHASE", 5}, {Coins, "EARN_COINS", 100, 0, "Coins", 50}}}};
    table.milestones = {{1, 30, 100, 30}, {2, 500, 7}};
    return table;
}

// An empty instance id makes a week that began on the device alone, which the import test relies
// on.
Week WeekOf(const char* instanceId) {
    Week week{.cycleStartDateStr = Monday.ToText(), .sorvanInstanceId = instanceId};
    week.ResetProgress();
    return week;
}

MissionProgressData& At(Week& week, int mission) { return GetOrCreateProgress(week, 1, mission); }

WeeklyPendingReward Reward(const char* id, int coins, Delivery state = Delivery::Pending, const char* token = "") {
    WeeklyPendingReward reward;
    reward.id = id;
    reward.coins = coins;
    reward.delivery = state;
    reward.deliveryToken = token;
    return reward;
}

}

TEST_CASE("a server's weekly table is refused with the reason") {
    const Run run({.firstScene = "", .isHeadless = true});
    Table table{.isActive = false};
    table.PopulateDefaults();
    // The opening brace of the table's own JSON is cut off, so that the schema version, without
    // which the parser refuses the text, can be put in front of its fields.
    const std::string good = "{\"schemaVersion\":1," + ToJson(table).substr(1);
    std::string error;
    REQUIRE(WeeklyObjectivesSorvanConfig::TryParse(good, table, error));
    // The table went in as inactive, so it is the successful parse that switches it on.
    CHECK(table.isActive);
    // A row replaces a piece of the good text, or the whole of it in the first two, and gives the
    // beginning of the expected error. The target 4294967297 is 2^32 + 1, which would pass as 1 if
    // it were cut to 32 bits.
    const std::string cases[][3] = {
        {good, " ", "Config JSON is empty."},
        {good, "[]", "Invalid config JSON: "},
        {"Version\":1", "Version\":1.0", "Unsupported or missing schemaVersion."},
        {"Level\":30", "Level\":\"30\"", "unlockLevel must be positive."},
        {"milestones", "chests", "Expected exactly seven days and four milestones."},
        {"dayIndex\":2", "dayIndex\":3", "Days must be ordered 1–7 with five missions each."},
        {"WIN_LEVELS", "win_levels", "Invalid mission at day 1, slot 3."},
        {"target\":900", "target\":4294967297", "Invalid mission at day 3, slot 5."},
        {"Required\":500", "Required\":150", "Invalid milestone at slot 2."},
    };
    for (const auto& [old, changed, expected] : cases) {
        CHECK_FALSE(WeeklyObjectivesSorvanConfig::TryParse(Replace(good, old, changed), table, error));
        CHECK(error.substr(0, expected.size()) == expected);
    }
}

TEST_CASE("two copies of a week merge so that each level and purchase counts once, in its order") {
    const Table table = SmallTable();
    Week one = WeekOf("a");
    At(one, Plays).currentProgress = 2;
    CHECK(ApplyLevelOutcome(one, table, true, "Hard", "both", 10));
    CHECK_FALSE(ApplyLevelOutcome(one, table, true, "Hard", "both", 10));
    CHECK(ApplyPurchaseTransaction(one, table, "both"));
    CHECK_FALSE(ApplyPurchaseTransaction(one, table, "both"));
    Week other = one;
    ApplyLevelOutcome(one, table, true, "VeryHard", "late", 30);
    ApplyLevelOutcome(other, table, false, "Easy", "between", 20);
    ApplyPurchaseTransaction(other, table, "own");
    At(one, Coins).currentProgress = 40;
    At(other, Coins).currentProgress = 70;
    At(other, Hard).isClaimed = true;

    // Both orders must agree. Plays is the earlier 2 plus the levels "both", "between" and "late",
    // so 5. The loss at 20 lies between the wins at 10 and 30, so the row is 1. Hard and VeryHard
    // both count as hard, which gives 2, and coins take the larger of 40 and 70.
    for (const auto& [cloud, local] : {std::pair(&one, &other), {&other, &one}}) {
        Week merged = Merge(cloud, local, "a", Monday.AddSeconds(9), &table);
        // Merging the local copy in a second time must add nothing, although its levels and
        // purchases are in the result already.
        merged = Merge(&merged, local, "a", Monday.AddSeconds(9), &table);
        // Neither copy holds tokens, but one has claimed the Hard mission, which pays 30, so the
        // total is raised to 30.
        ReconcileTokens(merged, table);
        CHECK(At(merged, Plays).currentProgress == 5);
        CHECK(At(merged, Row).currentProgress == 1);
        CHECK(At(merged, Hard).currentProgress == 2);
        CHECK(At(merged, Purchases).currentProgress == 2);
        CHECK(At(merged, Coins).currentProgress == 70);
        CHECK(merged.totalTokens == 30);
        CHECK(merged.cycleStartDateStr == Monday.ToText());
    }
    // A copy that belongs to another instance is left out, and the result is the cloud's week
    // unchanged.
    other.sorvanInstanceId = "earlier";
    CHECK(ToJson(Merge(&one, &other, "a", Monday, &table)) == ToJson(one));
    // A start 9 seconds away left the week's own date in place above; at 10 seconds the date is no
    // longer kept.
    CHECK(Merge(&one, nullptr, "a", Monday.AddSeconds(10), &table).cycleStartDateStr != Monday.ToText());
}

TEST_CASE("a local week's progress survives its import and the replay after it") {
    const Table table = SmallTable();
    Week legacy = WeekOf("");
    CHECK(IsSameLegacyWeek(legacy, Monday.AddDays(2)));
    CHECK_FALSE(IsSameLegacyWeek(legacy, Monday.AddDays(7)));
    CHECK_FALSE(IsSameLegacyWeek(WeekOf("a"), Monday));
    for (int mission : {Plays, Row, Purchases}) At(legacy, mission).currentProgress = 3;

    Week fresh = WeekOf("a"), existing = fresh;
    // With false the local row of 3 is taken over; with true, further down, the row of 1 that the
    // server week's own level made stays.
    MergeLegacyProgress(fresh, legacy, table, false);
    CHECK(At(fresh, Row).currentProgress == 3);

    ApplyLevelOutcome(existing, table, true, "Easy", "level", 1);
    ApplyPurchaseTransaction(existing, table, "purchase");
    MergeLegacyProgress(existing, legacy, table, true);
    // This merge has no second copy and counts the logs again. Plays must stay at 3, the larger of
    // 1 and 3, and not become the sum of 4.
    existing = Merge(&existing, nullptr, "a", Monday, &table);
    CHECK(At(existing, Plays).currentProgress == 3);
    CHECK(At(existing, Purchases).currentProgress == 3);
    CHECK(At(existing, Row).currentProgress == 1);
}

TEST_CASE("a weekly reward that two journals know is never pending again once either has touched it") {
    using enum Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;
    const struct {
        Delivery known, incoming;
        int coins;
        Delivery expected;
    } cases[] = {{Pending, Pending, 5, Pending}, {Pending, Delivering, 5, NeedsReview},
        {Delivering, Delivered, 5, Delivered}, {Delivered, Delivering, 5, Delivered},
        {Delivered, Pending, 5, Delivered}, {Pending, Pending, 6, NeedsReview}};
    // The known entry goes in first. Pending that meets Delivering may have been paid elsewhere,
    // so it needs review, while Delivered wins from either side. Amounts of 5 and 6 under one id
    // need review too, and the known 5 is kept.
    for (const auto& one : cases) {
        WeeklyJournal journal;
        AddPendingReward(journal, Reward("a", 5, one.known));
        AddPendingReward(journal, Reward("a", one.coins, one.incoming));
        journal = ReadJournal(JournalText(journal));
        REQUIRE(journal.rewards.size() == 1);
        CHECK(journal.rewards[0].delivery == one.expected);
        CHECK(journal.rewards[0].coins == 5);
    }
    CHECK(RewardsEquivalent({Reward("a", 1), Reward("b", 2)}, {Reward("b", 2), Reward("a", 1)}));
    // Both lists have two entries, and each entry of the first has an equal in the second's "a";
    // an entry that is matched once must not serve again.
    CHECK_FALSE(RewardsEquivalent({Reward("a", 1), Reward("a", 1)}, {Reward("a", 1), Reward("b", 2)}));
    CHECK_FALSE(RewardsEquivalent({Reward("a", 1, Delivering, "x")}, {Reward("a", 1, Delivering, "y")}));
}

TEST_CASE("a weekly purchase is journalled once, and a journal that can't be read is left alone") {
    using Store = WeeklyPurchaseIntentStore;
    const Run run({.firstScene = "", .isHeadless = true});
    const WeeklyPurchaseIntent intent{"key", "coins", "Production", "ada", "week-1"};
    CHECK_FALSE(Store::TrySave({"key", "coins", "Production", "ada", ""}));
    CHECK(Store::TrySave(intent));
    // A repeated save answers true because the purchase is there already; the list read below
    // still holds it once.
    CHECK(Store::TrySave(intent));
    CHECK_FALSE(Store::TrySave({"key", "lives", "Production", "ada", "week-1"}));
    CHECK(Store::LoadAll() == std::vector{intent});
    CHECK(Store::Remove("key"));
    CHECK_FALSE(Store::Remove("key"));
    // In turn an empty text, broken JSON, an object without the list, and an entry that lacks
    // fields. Neither adding nor removing may change the text.
    for (const char* damaged : {"", "{", "{}", R"({"intents":[{"transactionKey":"key"}]})"}) {
        Preferences::SetText(Store::StorageKey, damaged);
        CHECK_FALSE(Store::TrySave(intent));
        CHECK_FALSE(Store::Remove("key"));
        CHECK(Preferences::GetText(Store::StorageKey) == damaged);
    }
}
