/*
 * Passes won levels and purchases on to attribution, but only those whose event name has a token
 * in the settings asset. The list in the asset thus decides which levels are milestones; the code
 * tries each one it is given.
 */
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "sdk/Dravik.h"
#include "sdk/SettingsAsset.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include <algorithm>

namespace {
// The attribution service knows each event by a token of the game's account there.
struct AttributionToken {
    std::string event, token;
};
struct AttributionSettings : SettingsAsset<AttributionSettings> {
    std::vector<AttributionToken> tokens;
};
}
RECORD_TABLE(AttributionToken, FIELD(event), FIELD(token));
RECORD_TABLE(AttributionSettings, FIELD(tokens));

// What has no token is no milestone.
static void Attribute(const std::string& event) {
    const auto settings = AttributionSettings::Load();
    // Without the asset nothing is sent, which is no error.
    if (!settings) return;
    const auto found = std::ranges::find(settings->tokens, event, &AttributionToken::event);
    if (found == settings->tokens.end()) return;
    Dravik::TrackCustomEventWithContext(
        found->token, nullptr, event, {AnalyticsProvider::MavrinAnalytics, AnalyticsProvider::Attribution});
}

void PuzzleAnalytics::LevelEndEvent(int wonLevel) { Attribute(Format("level_{0}_completed", wonLevel)); }

void PuzzleAnalytics::IAPPurchaseEvent(bool isConsumable) {
    static constexpr const char* firstOnes[] = {"First_purchase_consumable", "Second_purchase_consumable",
        "Third_purchase_consumable", "Fourth_purchase_consumable", "Fifth_purchase_consumable"};
    // Counts first, because the number of this purchase picks its name below.
    CountPurchase();
    Attribute(isConsumable ? "purchase_consumable" : "purchase_nonconsumable");
    // The 1st purchase takes entry 0 and the 6th finds none. A count of 0 would wrap to a huge
    // index and be turned away too.
    if (size_t(total_iap_purchase - 1) < std::size(firstOnes)) Attribute(firstOnes[total_iap_purchase - 1]);
}
