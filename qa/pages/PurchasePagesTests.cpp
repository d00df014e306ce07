/*
 * Checks the purchase verdicts at two depths. The first test fills in the facts by hand and
 * compares the opening words of both assessments. The others play a game, buy or press through the
 * debugger's pages, and look at the clipboard, the game's state and its errors.
 */
#include "engine/base/Text.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "qa/pages/PurchaseVerdicts.h"
#include "sdk/debugger/Debugger.h"
#include "tests/play/OfferTest.h"

TEST_CASE("testers are told that a purchase of the pass is right only when the answer and the pass agree") {
    const char *pass = ProductCatalogue::SeasonPass, *cancelled = "Failure callback - UserCancelled",
               *paid = "Complete callback - reward accepted";
    // Facts go by position: requested product, callback product, result, correlation, pass manager
    // present, loaded season, premium. A premium left out is false. Season 0 counts as loaded;
    // nullopt is the one that means not loaded, and it blocks the success verdict even after a
    // paid callback.
    const struct {
        PurchaseVerdicts facts;
        const char *onCancel, *onSuccess;
    } cases[] = {
        {{"coin1_zubrik", pass, cancelled, "", true, 0}, "NOT VERIFIED - first observe", "NOT VERIFIED - successful"},
        {{pass, "coin1_zubrik", paid, "", true, 0}, "NOT VERIFIED - first observe", "NOT VERIFIED - successful"},
        {{pass, pass, cancelled, "", true, 0, false}, "Observed UserCancelled", "NOT VERIFIED - successful"},
        {{pass, pass, cancelled, "", true, 0, true}, "CHECK REQUIRED", "NOT VERIFIED - successful"},
        {{pass, pass, paid, "", true, 0, true}, "NOT VERIFIED - first observe", "Accepted callback"},
        {{pass, pass, paid, "", true, 0, false}, "NOT VERIFIED - first observe", "MISMATCH OBSERVED"},
        {{pass, pass, paid, "", true, std::nullopt}, "NOT VERIFIED - first observe",
            "NOT VERIFIED - local purchase state"},
    };
    for (const auto& each : cases) {
        CHECK(each.facts.CancelAssessment().starts_with(each.onCancel));
        CHECK(each.facts.SuccessAssessment().starts_with(each.onSuccess));
    }
}

TEST_CASE("testers' report of a purchase tells what the store answered, and no transaction's key") {
    PurchaseTest game;
    // Puts one key in the ledger, so that the report has something to count and a real key to
    // leave out.
    REQUIRE(game.Buy("coin1_zubrik"));
    game.Do("payment cancel");
    game.Buy(ProductCatalogue::SeasonPass);
    Debugger::Show("IAP QA (P05 / X04 / G03)");
    REQUIRE(Debugger::Press("Copy P05 cancellation report"));
    CHECK(Contains(Device::Clipboard(), "Cancel callback: Observed UserCancelled"));
    // The cancelled pass purchase adds no key, so the count stays at the one coin purchase.
    CHECK(Contains(Device::Clipboard(), "ledger: 1 locally fulfilled"));
    CHECK(!Contains(Device::Clipboard(), Preferences::GetText(IAPManager::RewardedTransactionIdsKey)));
}

TEST_CASE("testers can press everything on the pages of purchases, offers and old bugs") {
    OfferTest game;
    for (const std::string page : {"IAP QA (P05 / X04 / G03)", "Offer Popups", "QA Bug Tests"})
        game.Do("debug all \"" + page + "\" 3");
    // Gives the five-frame stress run time to end before the errors are read.
    game.Wait(0.5f);
    CHECK(game.Is("level 3271"));
    // The two-lives button comes after the one-life button on its page, so its value is the one
    // that stays.
    CHECK(game.Is("lives 2"));
    CHECK(game.Panels().IsAnyPanelOpen());
    CHECK(game.Errors() == "");
}
