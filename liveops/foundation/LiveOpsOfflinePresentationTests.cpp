// What is remembered of an event for the time without a server.
#include "engine/base/JsonValue.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Time.h"
#include "liveops/foundation/LiveOpsLevelReceiptStore.h"
#include "liveops/foundation/LiveOpsOfflinePresentation.h"
#include "liveops/foundation/OfferPopupTime.h"
#include "tests/backend/SessionTest.h"
#include <doctest/doctest.h>

namespace {

using Previews = VroskTemplate::LiveOpsOfflinePresentation;
constexpr auto Weekly = VroskTemplate::LiveOpsPreviewFeature::Weekly;

// Recorded levels are raised to at least 0, so -1 can stand for "no preview".
int PreviewLevel() {
    int level = 0;
    return Previews::TryGetPreview(Weekly, level) ? level : -1;
}

}

TEST_CASE("a confirmed event is previewed within its time, on this device, and for no other account") {
    Nakama::SessionTest test;
    // Cut to whole seconds, because the server time below is handed over in seconds and the limits
    // are tested to the minute.
    const DateTime now = DateTime::FromUnixSeconds(DateTime::UtcNow().UnixSeconds());
    const auto record = [&](int minutesLater) {
        // RecordVerified does nothing without trusted time, so each call sets it first.
        OfferPopupTime::ApplyAuthoritativeServerUnixSeconds(now.AddMinutes(minutesLater).UnixSeconds(), "test");
        Previews::RecordVerified(Weekly, "weekly", "week-1", now.AddDays(-1), now.AddDays(1), 30);
    };
    record(0);
    CHECK(PreviewLevel() == -1);                // nobody is signed in
    test.SignIn();
    record(0);
    CHECK(VroskTemplate::LiveOpsReceipts::LiveOpsLevelReceiptStore::GetCurrentDeviceFingerprint().size() == 16);
    // Six minutes back exceeds the tolerance of five, four don't. A day later is exactly the end,
    // which no longer belongs to the event. The last pair puts the clock back to now for the steps
    // below.
    for (const auto& [minutes, level] : {std::pair(-6, -1), {24 * 60, -1}, {-4, 30}, {0, 30}}) {
        Time::SetDeviceUtc(now.AddMinutes(minutes));
        CHECK(PreviewLevel() == level);
    }

    const std::string key =
                          Previews::KeyFor(Weekly, std::string(EnumName(Nakama::NakamaSettings::Load()->environment))),
                      stored = Preferences::GetText(key);
    // After 29 minutes the same event isn't rewritten; at 30 it is, with a new verification time.
    record(29);
    CHECK(Preferences::GetText(key) == stored);
    record(30);
    CHECK(Preferences::GetText(key) != stored);
    Previews::InvalidateOtherAccounts();
    CHECK(Preferences::HasKey(key));
    Previews::ClearVerified(Weekly);
    CHECK(!Preferences::HasKey(key));

    // The account hash has to come last: each round starts from the stored text, and the last one
    // leaves the foreign account that InvalidateOtherAccounts must delete below.
    for (const char* field : {"deviceFingerprint", "accountHash"}) {
        JsonValue foreign = JsonValue::Parse(stored);
        foreign.Set(field, "another");
        Preferences::SetText(key, foreign.ToText());
        CHECK(PreviewLevel() == -1);
    }
    Previews::InvalidateOtherAccounts();
    CHECK(!Preferences::HasKey(key));
}
