/*
 * Gathers the signals about the app and its user, such as session times, games, purchases and
 * attribution. The constructor swaps the stored session start for the current one, the other
 * methods take in what happens during the session, and Signals joins it with what the provider
 * answers at that moment. WithoutNulls and ReadStored serve the ads collector as well.
 */
#include "sdk/ads/network/YeltSignalsCollectors.h"

#include "engine/base/Exceptions.h"
#include "engine/platform/Preferences.h"
#include "sdk/ads/network/YeltSdk.h"
#include "sdk/util/Extensions.h"
#include <algorithm>

namespace Mavrin::YELT::Internal {

static constexpr const char* attributionKey = "attribution_data_key";
static constexpr const char* sessionStartKey = "session_start_date_key";

// Works on its own copy and on the top level only; a nested map needs a call of its own.
JsonValue WithoutNulls(JsonValue map) {
    std::erase_if(map.ChangeMembers(), [](const JsonMember& member) { return member.value.IsNull(); });
    return map;
}

// Text that can't be parsed counts as nothing stored, so a damaged preference doesn't stop the
// start.
JsonValue ReadStored(const char* key) try {
    return Preferences::HasKey(key) ? JsonValue::Parse(Preferences::GetText(key)) : JsonValue();
} catch (const FormatException&) {
    return nullptr;
}

// The initialisers read the previous session's start before the body writes this one's under the
// same key.
YeltAppSignalsCollector::YeltAppSignalsCollector(std::shared_ptr<IYeltAppContextProvider> newProvider)
    : provider(std::move(newProvider)),
      previousSessionStartDate(Preferences::GetText(sessionStartKey)),
      attributionData(ReadStored(attributionKey)) {
    Preferences::SetText(sessionStartKey, DateTimeExtension::ToIsoFormat(startTime));
    RefreshPremiumAndPurchases();
}

void YeltAppSignalsCollector::CountGame(const YeltGameOutcome& outcome) {
    // A win adds 1 and a loss 0, while the play time below grows with either.
    gameWonCount += outcome.won;
    playTime += outcome.durationSeconds;
}

void YeltAppSignalsCollector::SetAttribution(const YeltAttributionData& attribution) {
    // These field names are the stored form. Signals reads the same names after a restart, so a
    // change here must be made there too.
    attributionData = JsonValue::Object({{"Network", OrNull(attribution.network)},
        {"Campaign", OrNull(attribution.campaign)}, {"CostType", OrNull(attribution.costType)},
        {"CostAmount", OrNull(attribution.costAmount)}, {"CostCurrency", OrNull(attribution.costCurrency)}});
    Preferences::SetText(attributionKey, attributionData.ToText());
}

// The provider is asked for these only here, so Signals keeps sending the old state until this is
// called again.
void YeltAppSignalsCollector::RefreshPremiumAndPurchases() {
    isPremiumUser = provider->IsPremiumUser();
    userPurchases = provider->GetUserPurchases();
    // This can only shorten the list: the first SESSION_CAPACITY purchases stay.
    userPurchases.resize(std::min(userPurchases.size(), SESSION_CAPACITY));
}

JsonValue YeltAppSignalsCollector::Signals() const {
    // The session's games are the count since install less the count at the start: 12 now and 10
    // then give 2. Without a start count neither field is sent.
    const JsonValue games = initialGameCount ? OrNull(provider->GetGameCount()) : JsonValue();
    JsonValue purchases = JsonValue::List();
    for (const YeltUserPurchase& purchase : userPurchases)
        purchases.Add(
            WithoutNulls(JsonValue::Object({{"id", OrNull(purchase.productId)}, {"type", OrNull(purchase.productType)},
                {"price", OrNull(purchase.price)}, {"currency", OrNull(purchase.currency)}})));
    // Turns the stored names into the sent ones. Values not known are null here and are dropped
    // below by a separate call, as the outer one doesn't reach into nested maps.
    const JsonValue attribution = JsonValue::Object({{"network", attributionData["Network"]},
        {"campaign", attributionData["Campaign"]}, {"cost_type", attributionData["CostType"]},
        {"cost_amount", attributionData["CostAmount"]}, {"cost_currency", attributionData["CostCurrency"]}});

    // total_time is kept from going below 0, since the device's clock can be set back during a
    // session. An unknown premium state is left out instead of being sent as 0.
    return WithoutNulls(JsonValue::Object({
        {"plugin_version", YeltSdk::PluginVersion()},
        {"engine_version", engineVersion},
        {"dravik_version", OrNull(hostVersion)},
        {"session_id", OrNull(provider->GetSessionId())},
        {"install_date", OrNull(firstAppLaunchDate ? DateTimeExtension::ToIsoFormat(*firstAppLaunchDate) : "")},
        {"session_start_date", DateTimeExtension::ToIsoFormat(startTime)},
        {"prev_session_start_date", OrNull(previousSessionStartDate)},
        {"app_open_count_since_install", OrNull(appOpenCountSinceInstall)},
        {"session_count_since_install", OrNull(provider->GetSessionCountSinceInstall())},
        {"kel_user_id", OrNull(userId)},
        {"mmp_id", OrNull(provider->GetAttributionUserId())},
        {"game_count_since_install", games},
        {"game_count", games.IsNull() ? JsonValue() : JsonValue(games.AsInt() - *initialGameCount)},
        {"perf_metrics", JsonValue::Object(
                             {{"bad_frames", perfMetrics.badFrames}, {"terrible_frames", perfMetrics.terribleFrames}})},
        {"game_count_success", gameWonCount},
        {"play_time", playTime},
        {"total_time", std::max(0, int((DateTime::UtcNow() - startTime).TotalSeconds()))},
        {"appstore_id", OrNull(appStoreId)},
        {"attribution", WithoutNulls(attribution)},
        {"purchase_since_install", purchases},
        {"is_premium", isPremiumUser ? JsonValue(int(*isPremiumUser)) : JsonValue()},
    }));
}
}
