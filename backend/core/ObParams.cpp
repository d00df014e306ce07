/*
 * Gathers the facts about player, device and sessions and copies them into the wire message.
 * GetDVKParamsAsync waits for a map of texts, from the SDK's bridge or from the source set in its
 * place, and Build turns that map into typed fields. Entries that no field takes are kept as
 * custom parameters instead of being dropped. MapObParams is a separate step that works on the
 * finished record.
 */
#include "backend/core/ObParams.h"

#include "engine/async/Task.h"
#include "engine/base/PerRun.h"
#include "engine/base/Text.h"
#include "feature_instance.pb.h"
#include "sdk/DravikLog.h"
#include "sdk/PlatformUtils.h"

namespace Nakama {

static LogCategory& Log() { return PackageLog("ObParamsFactory", "ObParamsFactory"); }

namespace {
// Moves values out of the map into fields.
struct Taker {
    // Required only adds an error to the log; a missing value never stops Build.
    enum Need { Optional, Required };
    // A reference, so that each erase shortens the map in Build and what remains there is what no
    // field took.
    std::map<std::string, std::string>& params;

    void Take(const char* key, std::string& field, Need need = Optional) {
        const auto found = params.find(key);
        if (found != params.end()) {
            field = std::move(found->second);
            params.erase(found);
        } else if (need == Required) Log().Error(std::string("[ObParamsFactory] Missing value for key ") + key);
    }
    // An entry leaves the map only once it has been parsed. With best_score "abc" it stays and
    // ends among the custom parameters, and nothing is logged because that field is optional.
    void Take(const char* key, int& field, Need need = Optional) {
        const auto found = params.find(key);
        if (found != params.end() && TryParseInt(found->second, field)) params.erase(found);
        else if (need == Required)
            Log().Error(std::string("[ObParamsFactory] Missing value for key ") + key + " or not an int");
    }
};
}

// Takes the map by value because Taker empties it; the source's own map stays whole.
static ObParams Build(const std::string& userId, ObParamsFactory::Params params) {
    ObParams made;
    made.userId = userId;
    made.platform = PlatformUtils::PlatformString();
    made.appVersion = PlatformUtils::Version();
    made.bundleId = PlatformUtils::BundleId();

    Taker taker{params};
    taker.Take("app_open_count", made.appOpenCount, Taker::Required);
    taker.Take("dvk_version", made.dvkVersion, Taker::Required);
    taker.Take("sessions_count", made.sessionCount, Taker::Required);
    taker.Take("games_count", made.gamesCount, Taker::Required);
    // An entry in the map wins over the argument set above. Without one the argument stays, and
    // the gap is still logged.
    taker.Take("user_id", made.userId, Taker::Required);
    taker.Take("device_model", made.deviceModel, Taker::Required);
    taker.Take("device_manufacturer", made.deviceManufacturer, Taker::Required);
    taker.Take("days_since_install", made.daysSinceInstall, Taker::Required);
    taker.Take("last_active_since", made.lastActiveSince, Taker::Required);
    taker.Take("activity_days", made.activityDaysCount, Taker::Required);
    taker.Take("advertising_id", made.advertisingId);
    taker.Take("developer_device_id", made.developerDeviceId);
    taker.Take("best_score", made.bestScore);
    taker.Take("win_rate", made.winRate);
    taker.Take("level", made.level);
    taker.Take("adjust_ad_Id", made.adjustAdId);            // the capital letter is the provider's
    taker.Take("locale", made.locale);
    taker.Take("session_id", made.sessionId);
    // Has to follow the last Take, or values with a field of their own would be sent a second time
    // as custom ones.
    made.customParams = std::move(params);
    return made;
}

static constinit PerRun<Callback<Task<ObParamsFactory::Params>()>> replacement;
void ObParamsFactory::SetSource(Callback<Task<Params>()> source) { replacement = std::move(source); }

// The id comes by value because the coroutine still needs it after waiting, when the caller's
// string may be gone.
Task<ObParams> ObParamsFactory::GetDVKParamsAsync(std::string userId) {
    auto params = *replacement ? (*replacement)() : DvkParamsBridge::GetDvkParamsAsync();
    const Params& known = co_await params;
    co_return Build(userId, known);
}

void NakamaProtoMapper::MapObParams(const ObParams& params, nakama::api::OBParams& wire) {
    wire.set_app_open_count(params.appOpenCount);
    wire.set_app_version(params.appVersion);
    wire.set_bundle_id(params.bundleId);
    wire.set_device_manufacturer(params.deviceManufacturer);
    wire.set_device_model(params.deviceModel);
    wire.set_games_count(params.gamesCount);
    wire.set_platform(params.platform);
    wire.set_sessions_count(params.sessionCount);
    wire.set_user_id(params.userId);
    wire.set_dvk_version(params.dvkVersion);
    wire.set_advertising_id(params.advertisingId);
    wire.set_best_score(params.bestScore);
    wire.set_developer_device_id(params.developerDeviceId);
    wire.set_level(params.level);
    wire.set_win_rate(params.winRate);
    wire.set_adjust_ad_id(params.adjustAdId);
    wire.set_locale(params.locale);
    wire.set_session_id(params.sessionId);
    wire.set_activity_days_count(params.activityDaysCount);
    wire.set_days_since_install(params.daysSinceInstall);
    wire.set_last_active_since(params.lastActiveSince);
    // Unlike the setters above, insert leaves a key that the message already holds at its old
    // value, so only a fresh message ends up with exactly these parameters.
    wire.mutable_custom_params()->insert(params.customParams.begin(), params.customParams.end());
}

}
