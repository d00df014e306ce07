/*
 * Plays the game up to its menu, calls the analytics and compares the events that come out with
 * the expected keys, values and order. Most cases share a fixture that listens to the SDK's events
 * and keeps them in a list, where the last one is usually the one under test. Kill and Reopen
 * stand between a change and its check where a value has to outlive the running game. The cases on
 * live events that end use a fixture of their own, because they need joined events, a moving clock
 * and a disk without room.
 */
#include "app/services/analytics/LevelDesignAnalyticsContext.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"
#include "game/flow/GameManager.h"
#include "game/level/LevelData.h"
#include "liveops/collection_bar/CollectionBarManager.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"
#include "liveops/race_journey/race/GlimraRaceManager.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "sdk/Dravik.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "tests/play/EventTest.h"
#include "tests/play/FullDisk.h"

namespace {
// A game in its menu, and what it reports from then on.
struct Reporting : TestGame {
    Reporting() {
        // Listening starts only in the menu, so the list holds nothing that was reported on the
        // way there, and a test can count from zero.
        RunUntil("scene MainMenu", 5);
        Dravik::AnalyticsEvents().Add(this, &Reporting::Hear);
        analytics = PuzzleAnalytics::Instance;
    }
    ~Reporting() { End(); }
    void Hear(const AnalyticsEvent& event) { events.push_back(event); }
    // Needs at least one event, since back() of an empty vector is undefined.
    std::string Context() const { return events.back().context.ToText(); }

    PuzzleAnalytics* analytics;
    std::vector<AnalyticsEvent> events;
};
}

TEST_CASE("analytics: a level is won when no move is left, and the best streak outlives a restart") {
    Reporting game;
    game.analytics->SetBooster2(2);
    game.analytics->SetBooster3(3);
    // Two wins and a loss: the streak goes 1, 2, 0, while the best one stays at 2.
    for (int movesLeft : {0, 0, 3}) {
        game.analytics->SetMoves(5, movesLeft);
        game.analytics->OnGameFinish();
        CHECK(game.events.back().data["status"].AsBool() == (movesLeft == 0));
    }
    const JsonValue context = game.events.back().context;
    CHECK(context["current_win_streak"] == 0);
    CHECK(context["booster_2"] == 2);
    CHECK(context["booster_3"] == 3);
    CHECK(context["life_balance"] == 5);
    CHECK(context["level_funnel"] == "20260105 - v1.4.0 - Mavrin Formula");
    // The key has to be there with null as its value; a missing key would fail as well.
    CHECK((context.Find("stage_number") && context["stage_number"].IsNull()));
    // The instance is fetched anew below, as the fixture's pointer belongs to the game that was
    // killed.
    game.Kill();
    CHECK(PuzzleAnalytics::Instance->max_win_streak() == 2);
}

TEST_CASE("analytics: transactions tell units, unit cost and balance by the kind of item") {
    Reporting game;
    GameManager::instance->money = 850;
    // Sums up the last report in one line. A unit cost that was not set shows as -1, which tells
    // it from a cost of 0.
    const auto report = [&](ItemIAP item, int amount, int cost) {
        game.analytics->OnItemTransaction(item, amount, cost, Placement::weekly_missions, ItemIAP::Coins, 7);
        const AnalyticsEvent& event = game.events.back();
        CHECK(event.data["placement"] == "weekly_missions");
        return Format("{0} {1} {2} {3} at {4} = {5}", event.data["item_name"].AsText(),
            event.data["item_type"].AsText(), event.data["transaction_type"].AsText(), event.data["nb_units"].AsInt(),
            event.data["unit_cost"].AsInt(-1), event.context["total_price"].AsInt());
    };
    CHECK(report(ItemIAP::Coins, -150, 1) == "coins soft_currency out 150 at 1 = 150");
    CHECK(game.events.back().data["balance"].AsInt() == 850);
    // 100 / 3 is 33.33 a piece, read here as 33, yet the total is worked out from the unrounded
    // cost and comes to 100 again.
    CHECK(report(ItemIAP::booster_2, 3, 100) == "booster_2 consumable in 3 at 33 = 100");
    CHECK(report(ItemIAP::booster_1, -1, 0) == "booster_1 consumable out 1 at 0 = 0");
    // A persistent item gets neither unit cost nor balance, so its total is 0 although 300 was
    // paid.
    CHECK(report(ItemIAP::booster_4, 3, 300) == "booster_4 persistent in 3 at -1 = 0");
}

TEST_CASE("analytics: running dry, shop, offers and videos are reported with their keys") {
    Reporting game;
    GameManager::instance->money = 40;
    // 49 hours are two full days and one hour, hence the 2 in days_since_install.
    Time::SetDeviceUtc(DateTime::UtcNow().AddHours(49));
    game.analytics->OOLCCustomEvent(OOLCTypes::Other);
    // Only the two kinds for lives and coins are reported; any other is dropped without an event.
    CHECK(game.events.empty());
    game.analytics->OOLCCustomEvent(OOLCTypes::OOL);
    CHECK(game.Context() == R"({"game_level":1,"days_since_install":2,"game_life_balance":5,"game_coin_balance":40})");
    // An install time that is no number counts as 0 days and must not stop the report.
    Preferences::SetText("install_unix_ts", "soon");
    game.analytics->ShopCustomEvent();
    CHECK(game.Context() ==
          R"({"source":"OpenShopButton","scene":"menu","game_level":1,"days_since_install":0,"game_coin_balance":40})");
    game.analytics->TrackOfferShown("gold", "c7", "auto");
    // This event sends its numbers as text, unlike the two before it.
    CHECK(game.events.back().context["game_coin_balance"] == "40");
    game.analytics->RV_Click(PuzzleAnalytics::RVType::DoubleReward);
    CHECK(game.Is("reported rv_click rv_type double_reward"));
    game.analytics->RV_Shown("");
    CHECK(game.Is("reported rv_shown rv_type other"));
}

TEST_CASE("analytics: live events keep the order of their keys, and the keys without a value") {
    Reporting game;
    game.analytics->LiveOps_MilestoneCompleted(
        "collection_bar", {12, 2, DateTime(2025, 3, 7)}, {3, 4, "Progression", "Free"}, {1, 5}, {90});
    CHECK(
        game.Context() ==
        R"({"name":"collection_bar","game_level":12,"participation_count":2,"run_id":"Run-20250307",)"
        R"("current_win_streak":3,"milestone_level":4,"milestone_type":"Progression","reward_track_type":"Free",)"
        R"("stage_number":null,"current_multiplier":1,"max_multiplier":5,"game_coin_balance":90,)"
        R"("liveops_currency_balance":null,"liveops_currency_collected":null,"liveops_currency_used":null,"pass_status":"Free"})");
    game.analytics->LiveOps_Impressions("race", {}, {}, {}, {}, PuzzleAnalytics::ImpressionTrigger::Manual);
    CHECK(game.events.back().context["impression_trigger"] == "Manual");
    game.analytics->LiveOps_EventCompleted("glimra_journey", {}, {}, {}, {}, 3, 9, {}, 2, {}, "finished");
    // The end of an event is heard only after a successful save, which the test with the full disk
    // below relies on too.
    Preferences::Save();
    CHECK(game.Context().starts_with(
        R"({"name":"glimra_journey","max_milestone_level":3,"max_win_streak":9,"final_track_status":"null",)"));
    CHECK(game.Context().ends_with(R"("event_step":"finished"})"));

    using enum DictionaryExtensions::DuplicateRule;
    // Skip keeps a at 1 and adds b as 2, then Replace turns b into 3. With Throw, the second a is
    // an error.
    JsonValue map = JsonValue::Object({{"a", 1}});
    DictionaryExtensions::AddRange(map, JsonValue::Object({{"a", 2}, {"b", 2}}), Skip);
    DictionaryExtensions::AddRange(map, JsonValue::Object({{"b", 3}}), Replace);
    CHECK(map.ToText() == R"({"a":1,"b":3})");
    CHECK_THROWS_AS(DictionaryExtensions::AddRange(map, JsonValue::Object({{"a", 4}}), Throw), ArgumentException);
}

// The pass and four events that were joined.
static void TestEndsOnFullDisk(bool isRaceDay, bool isKilled) {
    CAPTURE(isRaceDay);
    CAPTURE(isKilled);
    // Skip counts in minutes, so a day is 1440.
    constexpr int day = 24 * 60;
    EventTest game("everything_on", 130);
    // The race is joined on the first day and the journey three days later; each run has one of
    // the two, beside the rush, the bar and the pass.
    if (!isRaceDay) game.Skip(3 * day);
    game.Do("servertime");
    if (isRaceDay) GlimraRace::GlimraRaceManager::instance->StartRace();
    else GlimraJourney::Journey().OptIn();
    GlimraRush::GlimraRushManager::instance->JoinEvent();
    CollectionBar::CollectionBarManager::instance->JoinEvent();
    {
        // The disk is full only inside this block, so the saves after it can succeed.
        const FullDisk disk;
        game.Skip(15 * day, false);
        game.Do("servertime");
        game.Wait(3);
        // An end that couldn't be saved must not be reported yet, or it would be reported again
        // after a restart.
        CHECK(game.Sent("live_ops_eventcompleted") == 0);
        // Either the game dies with its unsaved ends or it plays on. The level moves to 131 in the
        // second case, so that a report built too late would show the wrong level.
        if (isKilled) game.End(true);
        else GameManager::instance->level = 131;
    }
    if (isKilled) {
        game.Reopen();
        game.Do("servertime");
        game.Wait(3);
    } else {
        game.Do("pause");                       // which saves
    }
    // One for each joined event and one for the pass.
    CHECK(game.Sent("live_ops_eventcompleted") == 4);
    // The level is that of the moment the events ended, not the one reached since.
    CHECK(game.Is("reported live_ops_eventcompleted game_level 130"));
    // Another start must find the ends marked as reported.
    game.Reopen();
    game.Wait(3);
    CHECK(game.Sent("live_ops_eventcompleted") == 0);
}
TEST_CASE("analytics: ends of events that a full disk couldn't save are reported once, as they were") {
    for (bool isRaceDay : {true, false})
        for (bool isKilled : {true, false}) TestEndsOnFullDisk(isRaceDay, isKilled);
}

TEST_CASE("analytics: attribution hears of milestone levels and of each purchase, the first five by name") {
    Reporting game;
    for (int level : {24, 25, 3000, 3001}) game.analytics->LevelEndEvent(level);
    for (int i = 0; i < 6; i++) game.analytics->IAPPurchaseEvent(i > 0);
    // Two of the four levels have a token. Six purchases give one event each, and the first five a
    // second one by their number: 2 + 6 + 5 = 13.
    REQUIRE(game.events.size() == 2 + 6 + 5);
    CHECK(game.events[0].type == "level_25_completed");
    // The event's name is the token and its type the readable name.
    CHECK(game.events[0].name.size() == 6);
    CHECK(game.events[0].providers.back() == AnalyticsProvider::Attribution);
    // The plain event comes before the numbered one. The first purchase, with i = 0, is the one
    // that isn't consumable, yet it takes the name First_purchase_consumable, as the count ignores
    // the kind.
    CHECK(game.events[2].type == "purchase_nonconsumable");
    CHECK(game.events[3].type == "First_purchase_consumable");
    CHECK(game.events.back().type == "purchase_consumable");
    // The count of purchases has to survive the end of the game, or the first five would be told
    // again.
    game.Kill();
    CHECK(PuzzleAnalytics::Instance->total_iap_purchase == 6);
}

TEST_CASE("analytics: a level's design is told as its colours and its mechanics") {
    LevelData level;
    // Three pins and two icy buckets make five mechanics under two names. Red and Blue are the
    // colours: Green belongs to no key, Hidden is no colour, and the Yellow run has no balls, so
    // its hidden flag doesn't count either.
    level.pins.resize(3);
    level.buckets.resize(2);
    for (BucketData& bucket : level.buckets) {
        bucket.color = BallTypes::Red;
        bucket.isIce = true;
        bucket.keyColor = BallTypes::Green;     // of no key
    }
    level.buckets[0].nestedBallTypes = {BallTypes::Blue, BallTypes::Hidden};
    level.typeCreators = {{BallTypes::Yellow, 0, true}};
    CHECK(LevelDesignAnalyticsContext::Build(&level) ==
          JsonValue::Object(
              {{"number_of_colors", "2"}, {"number_of_mechanics", "5"}, {"mechanics", R"(["ice","pin"])"}}));
    // Without a level the keys stay, with an empty list as text.
    CHECK(LevelDesignAnalyticsContext::Build(nullptr)["mechanics"] == "[]");
}
