/*
 * Checks the offer rules from three sides: the values a sparse config falls back to, the order in
 * which offers pop up over a run of levels, and how purchases are tied to a campaign. The popup
 * cases share OffersAfter, which plays levels through the policy and the record and returns one
 * digit per level, so a whole schedule can be compared as a string. State carries over between its
 * calls within a subcase.
 */
#include "engine/base/Json.h"
#include "engine/platform/Preferences.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "liveops/offers/OfferIapIds.h"
#include "liveops/offers/OfferPopupConfig.h"
#include "liveops/offers/OfferPopupStateStore.h"
#include "liveops/offers/OfferPopupTriggerState.h"
#include "tests/play/TestGame.h"
#include <climits>
#include <doctest/doctest.h>

TEST_CASE("offers: rules that say little fall back to the common ones") {
    TestGame game({.scene = ""});
    // Code 2 has two rules and the first one counts, so it stays enabled. Its id is trimmed to
    // "mine", while the blank id of code 3 gives way to "po_silver". The list with the single 99
    // shows up in none of the windows expected below.
    const OfferPopupConfig config = *FromJson<OfferPopupConfig>(R"({"offerRules": [
        {"offerCode": 2, "offerId": " mine ", "unlockLevel": 1, "skipFrequency": 0, "dailyImpressionLimit": 0, "priority": 77, "triggerOnLose": false},
        {"offerCode": 2, "enabled": false}, {"offerCode": 3, "offerId": " "}], "poHighStartDurationHoursMondayToSunday": [99]})");
    const struct {
        int code;
        const char* id;
        int unlock, skip, limit, priority, longestWindow;
        bool afterLoss;
    } cases[] = {{1, "buy_all", 20, 5, 3, 40, 48, true}, {2, "mine", 1, 0, 0, 77, 72, false},
        {3, "po_silver", 20, 5, 3, 10, 48, true}, {4, "po_gold", 20, 5, 3, 30, 48, true},
        {5, "endless", INT_MAX, 0, 0, 0, 96, false}, {9, "unknown", 20, 5, 3, 10, 24, true}};
    for (const auto& offer : cases) {
        CAPTURE(offer.code);
        CHECK(config.GetOfferId(offer.code) == offer.id);
        CHECK(config.GetUnlockLevel(offer.code) == offer.unlock);
        CHECK(config.GetSkipFrequency(offer.code) == offer.skip);
        CHECK(config.GetDailyImpressionLimit(offer.code) == offer.limit);
        CHECK(config.GetPriority(offer.code) == offer.priority);
        CHECK(config.GetMaxWindowHoursForOfferCode(offer.code) == offer.longestWindow);
        CHECK(config.AcceptsLevelResult(offer.code, false) == offer.afterLoss);
        CHECK(config.IsOfferEnabled(offer.code) == (offer.code != 5));
    }
    const DateTime monday(2026, 1, 5);
    CHECK(config.GetOfferCodeForDate(monday) == 3);
    CHECK(config.GetOfferCodeForDate(monday.AddDays(6)) == 4);
    CHECK(config.GetStartDurationHoursForOfferCodeAndDate(1, monday.AddDays(5)) == 48);
    // Code 4 doesn't start on a Monday, so it has no duration there.
    CHECK(config.GetStartDurationHoursForOfferCodeAndDate(4, monday) == 0);
    CHECK_FALSE(config.HasExplicitWeeklyScheduleForOfferCode(4));
}

// Plays levels and gives the code of the offer that pops up after each, 0 for none.
static std::string OffersAfter(int levels, OfferPopupTriggerState& state, const OfferPopupConfig& config,
    int activeMask, const char* day = "20260105") {
    std::string shown;
    for (int i = 0; i < levels; i++) {
        // Whatever the JSON doesn't carry is lost here, before each level, and would change the
        // resulting string.
        state = *FromJson<OfferPopupTriggerState>(ToJson(state));  // as after a restart
        state.RecordResult(true);
        const int ready = OfferPopupTriggerPolicy::GetReadyMask(state, config, 50, activeMask, day);
        const int code = OfferPopupTriggerPolicy::SelectOfferCode(state, config, ready);
        // For code 0 this does nothing and the trigger stays pending, but the next RecordResult
        // replaces it.
        state.RecordImpression(code, config, day, true, ready);
        shown += std::to_string(code);
    }
    return shown;
}

TEST_CASE("offers: take turns, keep their distance and stop at their limits") {
    TestGame game({.scene = ""});
    OfferPopupConfig config{.offersEnabled = true};
    OfferPopupTriggerState state;
    const int bronze = OfferBit(2), silver = OfferBit(3), gold = OfferBit(4);
    SUBCASE("every fifth level, three times a day") {
        // Shown after levels 1, 6 and 11. Level 16 is far enough from 11, but the day's limit of 3
        // is used up.
        CHECK(OffersAfter(17, state, config, gold) == "40000400004000000");
        // Level 18 is 7 levels after the last showing and the new day starts from 0, so gold comes
        // at once, then again after level 23.
        CHECK(OffersAfter(7, state, config, gold, "20260106") == "4000040");
    }
    SUBCASE("who had to wait comes before the higher priority") {
        config.levelsBetweenPopups = 0;
        // Gold wins the first level and bronze is deferred. Bronze then goes first although gold
        // is ready too, which defers gold for the third level.
        CHECK(OffersAfter(3, state, config, bronze | gold) == "424");
    }
    SUBCASE("of equals the lower code; a cap over all") {
        config.offerRules = {{.offerCode = 3}};
        config.totalDailyAutomaticDisplayCap = 2;
        // Silver follows while bronze keeps its distance. Bronze would be due again after level 6
        // and silver after level 7, but the cap of 2 holds both.
        CHECK(OffersAfter(7, state, config, bronze | silver) == "2300000");
    }
    SUBCASE("one that the player opens keeps the distance but isn't counted") {
        state.RecordResult(true);
        state.RecordImpression(4, config, "20260105", false, 0);
        CHECK_FALSE(state.HasPendingTrigger());
        CHECK(state.GetTotalDailyAutomaticCount("20260105") == 0);
        // Opened after level 1, so levels 2 to 5 are too close and level 6 is the first that fits.
        CHECK(OffersAfter(6, state, config, gold) == "000040");
        config.offerRules = {{.offerCode = 4, .offerId = "another"}};
        // Level 8 is only 2 after the last showing, but the new id has an entry of its own that
        // was never shown.
        CHECK(OffersAfter(1, state, config, gold) == "4");
    }
}

TEST_CASE("offers: a campaign remembers its purchases, and a new one forgets them") {
    using Store = OfferPopupStateStore;
    const OfferCampaignTrack track = OfferCampaignTrack::BuyAll;
    TestGame game({.scene = ""});
    // Bought before campaign A is set, so it must not count as a purchase in it.
    Store::MarkPurchased(OfferIapIds::BuyAll1);
    Store::SetCampaign(track, "A", Store::UnixNow() + 100);
    CHECK_FALSE(Store::HasAnyPurchaseInTrack(track));
    for (const char* tier : {OfferIapIds::BuyAll1, OfferIapIds::BuyAll2, OfferIapIds::BuyAll3})
        Store::MarkPurchased(tier);
    game.Kill();
    // The same id with a later end is still the same campaign, so its purchases survive both this
    // and the restart.
    Store::SetCampaign(track, "A", Store::UnixNow() + 200);
    // The stored value is the campaign's id, not a plain flag, which ties the purchase to that
    // campaign.
    CHECK(Preferences::GetText("OfferPopup_Bought_BuyAll_offer_buyall_1_zubrik") == "A");
    // All three tiers are bought, but the track isn't full until the master is marked complete as
    // well.
    CHECK_FALSE(Store::IsTrackFullyPurchased(track));
    Store::MarkBuyAllMasterComplete();
    CHECK(Store::IsTrackFullyPurchased(track));

    // Moves the clock to the end set above, so campaign A is over and its purchases no longer
    // count.
    OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(Store::UnixNow() + 200, "test");
    CHECK_FALSE(Store::IsPurchasedThisCampaign(OfferIapIds::BuyAll1));
    Store::StartCampaignIfNeeded(track, 0);
    CHECK(Store::GetCampaignId(track).starts_with("BuyAll_g1_"));
    CHECK(Store::GetRemainingSeconds(track) == 24 * 3600);
    CHECK_FALSE(Store::HasAnyPurchaseInTrack(track));
    // An end time that isn't a number must read as no active campaign.
    Preferences::SetText(Store::CampaignEndKey(track), "abc");
    CHECK_FALSE(Store::IsCampaignActive(track));
}
