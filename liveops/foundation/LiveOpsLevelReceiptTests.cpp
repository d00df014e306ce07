// Which levels count for an event that a server runs.
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "liveops/foundation/LiveOpsLevelReceiptStore.h"
#include "tests/play/TestGame.h"
#include <doctest/doctest.h>

namespace {

using namespace VroskTemplate::LiveOpsReceipts;
using Store = LiveOpsLevelReceiptStore;
using enum LiveOpsReceiptConsumer;

// A device without a fingerprint gets a made-up one of 16 characters, so the identity never
// carries an empty one.
LiveOpsReceiptIdentity Player(const char* account) {
    const std::string device = Store::GetCurrentDeviceFingerprint();
    return {account, "Production", device.empty() ? "0123456789abcdef" : device};
}

// The server says that an event began so many seconds ago and has an hour to go.
bool Verify(LiveOpsReceiptConsumer consumer, int secondsAgo, const char* account = "ada") {
    return Store::SetVerifiedInstanceFromServerRelativeTiming(consumer, Player(account), "week-1", true, secondsAgo,
        -3600, Store::GetCurrentSessionMonotonicMilliseconds(), 1800000000);
}

// Joins the attempt ids in the order in which the store returns them, so "bc" checks both the
// selection and the order. An empty text means that nothing is pending.
std::string Pending(LiveOpsReceiptConsumer consumer, const char* account = "ada") {
    std::string attempts;
    for (const LiveOpsLevelReceipt& receipt :
        Store::GetPending(consumer, account, "Production", Player(account).deviceFingerprint, "week-1"))
        attempts += receipt.attemptId;
    return attempts;
}

}

TEST_CASE("a level counts once for each event into which it provably fell") {
    TestGame game({.scene = ""});
    game.Frame();
    // The session clock stands near 0 here. The check at 10 s says that the event began 15 s ago,
    // thus at about -5, and this level came 5 s after that.
    Store::RecordLevelOutcome("a", true, 7, "Easy");        // 5 s after the event's start: too close to tell
    game.Wait(6);
    // Recorded at about 6 s, which is 11 s after the start at -5, far enough to count.
    Store::RecordLevelOutcome("b", true, 8, "Easy");
    game.Wait(4);
    CHECK(Store::HasUnboundCurrentSessionReceipts(Weekly));
    // 5184001 s is 60 days and one second; a start that long ago is refused, and so is one that
    // lies 5 s in the future.
    CHECK(!Verify(Weekly, 5184001));
    CHECK(!Verify(Weekly, -5));
    REQUIRE(Verify(Weekly, 15));
    Store::RecordLevelOutcome("c", false, 9, "Hard");
    // The second outcome for the same attempt gives back the first one: level 9 stays, not 10. A
    // lost level is pending too, as the next check shows.
    CHECK(Store::RecordLevelOutcome("c", true, 10, "")->completedLevel == 9);
    CHECK(Pending(Weekly) == "bc");
    CHECK(Pending(Weekly, "bob") == "");

    game.Wait(1);
    // With a start 600 s ago the early level is no longer near the edge. It wasn't tied to ada, so
    // bob can have it.
    REQUIRE(Verify(Pass, 600, "bob"));
    CHECK(Pending(Pass, "bob") == "a");                     // the others are another player's
    CHECK(Store::Acknowledge("b", Weekly));
    // An acknowledgement succeeds once for an attempt and consumer; the repeat reports false.
    CHECK(!Store::Acknowledge("b", Weekly));

    game.Kill();
    game.Frame();
    Store::RecordLevelOutcome("d", true, 10, "Easy");       // of another run, whose clock proves nothing
    // Of the four levels one is left: "a" was too close to the start, "b" is acknowledged, and "d"
    // belongs to the new run, in which no event was verified.
    CHECK(Pending(Weekly) == "c");
    CHECK(Contains(Preferences::GetText(Store::StorageKey), R"("weeklyAccountId":"ada")"));
}

TEST_CASE("the journal of levels keeps only what an event may still count") {
    TestGame game({.scene = ""});
    game.Frame();
    Store::RecordLevelOutcome("unproven", true, 7, "Easy");
    REQUIRE(Verify(Pass, 600));
    for (const char* attempt : {"counted", "open"}) Store::RecordLevelOutcome(attempt, true, 8, "Easy");
    CHECK(Store::Acknowledge("counted", Pass));
    const auto isKept = [](const char* attempt) {
        return Contains(Preferences::GetText(Store::StorageKey), Format(R"("attemptId":"{0}")", attempt));
    };
    // Within the run that recorded them, both stay in the journal, even the one that is already
    // acknowledged.
    CHECK(isKept("unproven"));
    CHECK(isKept("counted"));
    game.Kill();
    game.Frame();
    // The checks below look at the journal after this write in the new run. An open receipt
    // outlives the restart, while an acknowledged or unproven one doesn't.
    Store::RecordLevelOutcome("next", true, 9, "Easy");
    CHECK(isKept("open"));
    CHECK(isKept("next"));
    CHECK_FALSE(isKept("unproven"));
    CHECK_FALSE(isKept("counted"));
    // "next" is stored but not pending, since this run has verified no event yet.
    CHECK(Pending(Pass) == "open");
}

TEST_CASE("a journal of levels that can't be read is kept as it is, and reported once") {
    for (const char* stored : {R"({"schemaVersion":2})", "{ broken"}) {
        TestGame game({.scene = ""});
        game.Frame();
        // One text is valid JSON with another schema version, the other isn't JSON at all. Both
        // must survive unchanged.
        Preferences::SetText(Store::StorageKey, stored);
        CHECK(!Store::RecordLevelOutcome("a", true, 7, "Easy"));
        CHECK(!Verify(Weekly, 15));
        CHECK(!Store::Acknowledge("a", Pass));
        CHECK(Preferences::GetText(Store::StorageKey) == stored);
        // Splitting at a phrase that occurs once gives two pieces, so three refused calls have led
        // to one report.
        CHECK(Split(game.Errors(), "was preserved").size() == 2);
    }
}
