/*
 * Types minutes into the same input on seven pages and checks by how much the shared clock moves.
 */
#include "app/startup/InitializeManager.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "sdk/debugger/Debugger.h"
#include "tests/play/EventTest.h"

TEST_CASE("testers' pages take typed minutes only with the switch on, and only within bounds") {
    EventTest game("everything_on", 5);
    for (const std::string page : {"Glimra Pass", "Glimra Race", "Offer Popups", "Weekly Objectives", "Glimra Rush",
             "Collection Bar", "Glimra Journey"}) {
        INFO(page);
        // Measures the difference, because the offset is shared and grows from page to page.
        const auto secondsSkippedBy = [&](const char* typed) {
            const int64_t before = OfferPopupTime::DebugOffsetSecondsTotal();
            REQUIRE(Debugger::Type(page + "/Advance minutes (1-43200)", typed));
            return OfferPopupTime::DebugOffsetSecondsTotal() - before;
        };
        InitializeManager::instance->isDebuggerActive = false;
        CHECK(secondsSkippedBy("60") == 0);
        InitializeManager::instance->isDebuggerActive = true;
        // The first two lie just outside the bounds, and the third is no number.
        for (const char* nonsense : {"0", "43201", "soon"}) CHECK(secondsSkippedBy(nonsense) == 0);
        // The upper bound itself is accepted, spaces around it included, and moves the clock by
        // 2592000 seconds.
        CHECK(secondsSkippedBy(" 43200 ") == 43200 * 60);
    }
    CHECK(game.Errors() == "");
}
