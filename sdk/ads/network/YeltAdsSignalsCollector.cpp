/*
 * Keeps the ad part of the signals: a record of each recent ad, and revenue, clicks and loads by
 * format. Events update the state of their format; a load and a close also hand a record to
 * Remember, which merges it by id into this session's list and the list of first ads, and stores
 * them. Signals turns the state into one map. An ad's show has to be reported before its click and
 * close, because OnShown clears the click flag that OnClosed writes into the record.
 */
#include "sdk/ads/network/YeltSignalsCollectors.h"

#include "engine/platform/Preferences.h"
#include "sdk/util/Extensions.h"
#include <algorithm>

namespace Mavrin::YELT::Internal {
namespace {
constexpr const char* firstAdsKey = "first_ad_sessions_key";
constexpr const char* previousAdsKey = "prev_ad_session_key";
constexpr const char* revenueKey = "total_ads_revenue_key";

using Ads = std::vector<JsonValue>;

// One ad as it is stored, with all its fields.
JsonValue YeltAdData(const YeltLoadedAdData& ad, const char* placement) {
    // What a load can't know yet is null, not absent, so that Merge finds the gap and fills it at
    // the close.
    return JsonValue::Object({{"Id", OrNull(ad.id)}, {"Placement", placement}, {"AdNetwork", OrNull(ad.adNetwork)},
        {"Cpm", OrNull(ad.revenue)}, {"CreativeId", OrNull(ad.creativeId)}, {"ReviewCreativeId", nullptr},
        {"IsShown", false}, {"IsClicked", nullptr}, {"Duration", nullptr}, {"IsSkipped", nullptr},
        {"Date", DateTimeExtension::ToIsoFormat(DateTime::UtcNow())}, {"PromotedAppId", nullptr}});
}

// Into the record of the same id, which keeps what it knows; false when there is none.
bool Merge(Ads& ads, const JsonValue& newer) {
    const auto known = std::ranges::find_if(ads, [&](const JsonValue& ad) { return ad["Id"] == newer["Id"]; });
    if (known == ads.end()) return false;
    // An ad loaded at 0.25 and closed at 0.5 keeps Cpm 0.25, while its null Duration takes the
    // value from the close. Date and IsShown are replaced each time, so Date ends as the time of
    // the close.
    for (const auto& [field, value] : newer.Members())
        if (field == "Date" || field == "IsShown" || (*known)[field].IsNull()) known->Set(field, value);
    return true;
}

Ads StoredAds(const char* key) {
    const JsonValue stored = ReadStored(key);
    Ads ads = stored.Items();
    // Stored text may hold anything; entries that aren't objects are dropped, since the code after
    // this reads fields by name.
    std::erase_if(ads, [](const JsonValue& ad) { return !ad.IsObject(); });
    return ads;
}

JsonValue AdMaps(const Ads& ads) {
    // Null stays null and is then dropped: an ad not yet closed has no is_clicked, while one
    // closed without a click has 0.
    const auto digit = [](const JsonValue& flag) {
        return flag.IsNull() ? JsonValue() : JsonValue(int(flag.AsBool()));
    };
    JsonValue maps = JsonValue::List();
    for (const JsonValue& ad : ads) {
        // The empty placement is a placeholder that gets past WithoutNulls and holds the first
        // position for the value set below.
        JsonValue& map = maps.Add(WithoutNulls(JsonValue::Object(
            {{"placement", ""}, {"crea_id", ad["CreativeId"]}, {"review_crea_id", ad["ReviewCreativeId"]},
                {"ad_network", ad["AdNetwork"]}, {"cpm", ad["Cpm"]}, {"date", ad["Date"]}, {"duration", ad["Duration"]},
                {"is_shown", int(ad["IsShown"].AsBool())}, {"is_clicked", digit(ad["IsClicked"])},
                {"is_skipped", digit(ad["IsSkipped"])}, {"promoted_app_id", ad["PromotedAppId"]}})));
        map.Set("placement", ad["Placement"]);  // stays when it is null
    }
    return maps;
}

JsonValue ByFormat(JsonValue fs, JsonValue rv) { return JsonValue::Object({{"fs", fs}, {"rv", rv}}); }
}

// The last run's ads are read here, because this run's first Remember writes over their key. They
// are turned into maps at once, as they no longer change; the first ads stay in stored form, as
// they are still merged into.
YeltAdsSignalsCollector::YeltAdsSignalsCollector(std::shared_ptr<IYeltAppContextProvider> newProvider)
    : provider(std::move(newProvider)),
      firstSessionAdsList(StoredAds(firstAdsKey)),
      prevSessionAdsList(AdMaps(StoredAds(previousAdsKey))) {
    const JsonValue revenue = ReadStored(revenueKey);
    fs.totalRevenue = revenue["FsAmount"].AsDouble();
    rv.totalRevenue = revenue["RvAmount"].AsDouble();
    for (FormatState* format : {&fs, &rv}) format->clickCount = Preferences::GetInt(format->clickCountKey);
}

void YeltAdsSignalsCollector::OnLoadRequest(YeltAdFormat format, const std::string& adId) {
    loadRequestCount++;
    // Kept twice: as the latest request of either format, and as the latest of its own.
    currentAdId = Of(format).impressionId = adId;
}

void YeltAdsSignalsCollector::OnLoaded(YeltAdFormat format, const YeltLoadedAdData& ad) {
    Of(format).loadedIndex++;
    Remember(YeltAdData(ad, Of(format).placement));
}

void YeltAdsSignalsCollector::OnShown(YeltAdFormat format) {
    // Otherwise a click or review id left from the format's last ad would end up in the record of
    // this one.
    Of(format).isClicked = false;
    Of(format).reviewCreativeId.clear();
    if (format == YeltAdFormat::RewardedVideo) isRvSkipped = false;
}

void YeltAdsSignalsCollector::OnClicked(YeltAdFormat format) {
    Of(format).isClicked = true;
    Of(format).clickCount++;
}

void YeltAdsSignalsCollector::OnClosed(YeltAdFormat format, const YeltClosedAdData& ad) {
    FormatState& latest = Of(format);
    isRvSkipped = !ad.wasRewarded.value_or(false);
    JsonValue record = YeltAdData(ad, latest.placement);
    // The price now known for the format replaces that of the closed ad's data, but Merge uses it
    // only if the load brought none.
    record.Set("Cpm", latest.cpm);
    record.Set("ReviewCreativeId", OrNull(latest.reviewCreativeId));
    record.Set("IsShown", true);
    record.Set("IsClicked", latest.isClicked);
    record.Set("Duration", ad.durationSeconds);
    record.Set("IsSkipped", format == YeltAdFormat::RewardedVideo && isRvSkipped);
    // Taken and cleared in one step, so that the format's next ad can't inherit it.
    record.Set("PromotedAppId", OrNull(std::exchange(latest.promotedAppId, "")));
    Remember(record);

    latest.sessionRevenue += latest.cpm;
    latest.totalRevenue += latest.cpm;
    // Both totals share one key, so both are written although only one has changed. The click
    // count is stored here too, not at the click.
    Preferences::SetText(
        revenueKey, JsonValue::Object({{"FsAmount", fs.totalRevenue}, {"RvAmount", rv.totalRevenue}}).ToText());
    Preferences::SetInt(latest.clickCountKey, latest.clickCount);
}

void YeltAdsSignalsCollector::Remember(const JsonValue& ad) {
    // A known ad is updated in place and takes no new slot; a new one goes to the end and, beyond
    // the capacity, pushes out the oldest.
    if (!Merge(activeSessionAdsQueue, ad)) activeSessionAdsQueue.push_back(ad);
    if (activeSessionAdsQueue.size() > SESSION_CAPACITY) activeSessionAdsQueue.erase(activeSessionAdsQueue.begin());
    Preferences::SetText(previousAdsKey, JsonValue::List(activeSessionAdsQueue).ToText());

    if (!Merge(firstSessionAdsList, ad)) {
        // A full list takes no newcomers, so there is nothing to store; ads it already holds are
        // still updated and saved.
        if (firstSessionAdsList.size() >= SESSION_CAPACITY) return;
        firstSessionAdsList.push_back(ad);
    }
    Preferences::SetText(firstAdsKey, JsonValue::List(firstSessionAdsList).ToText());
}

// Built anew at each call, except for the previous session's ads, which were fixed in the
// constructor. Flags go out as 0 or 1.
JsonValue YeltAdsSignalsCollector::Signals() const {
    return WithoutNulls(JsonValue::Object({
        {"fs_load_index", fs.loadedIndex},
        {"rv_load_index", rv.loadedIndex},
        {"fs_count_since_install", OrNull(provider->GetInterstitialAdCountSinceInstall())},
        {"rv_count_since_install", OrNull(provider->GetRewardedVideoAdCountSinceInstall())},
        {"fs_click_count_since_install", fs.clickCount},
        {"rv_click_count_since_install", rv.clickCount},
        {"rev_gen", ByFormat(fs.sessionRevenue, rv.sessionRevenue)},
        {"rev_gen_since_install", ByFormat(fs.totalRevenue, rv.totalRevenue)},
        {"kel_impression_id", OrNull(currentAdId)},
        {"kel_fs_impression_id", OrNull(fs.impressionId)},
        {"kel_rv_impression_id", OrNull(rv.impressionId)},
        {"count_req", loadRequestCount},
        {"has_last_click", ByFormat(int(fs.isClicked), int(rv.isClicked))},
        {"last_x_session_desc", AdMaps(activeSessionAdsQueue)},
        {"prev_x_session_desc", prevSessionAdsList},
        {"first_x_session_desc", AdMaps(firstSessionAdsList)},
        {"has_skip_prior_rv", int(isRvSkipped)},
    }));
}
}
