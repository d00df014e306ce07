/*
 * Passes moments in an ad's life to a platform object and keeps its last answer and the last
 * placement in state that belongs to the run. Current() picks the settings; Initialize checks them
 * and opens the gate, and until then RefreshSignal does nothing. A refresh notes the placement,
 * then hands over a callback that stores the signals under the same lock. The collector turns ad
 * events into such refreshes; the last part gives string maps typed JSON values.
 */
#include "sdk/ads/network/YeltContextSDK.h"

#include "engine/base/Format.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "sdk/Dravik.h"
#include "sdk/ads/network/YeltLogger.h"
#include "sdk/ads/network/YeltPublisherSignals.h"
#include <cmath>
#include <mutex>

namespace Mavrin::YELT::ContextSDK {
namespace {
// The remote record, and its older name.
struct YeltContextSDKConfiguration {
    bool enabled = true;
    std::string credential;
    // A record built without a delay has 0 here, not DefaultDelay's 150, and Current() takes it
    // over as it is.
    int delay = 0;
};
struct ContextSDKConfiguration : YeltContextSDKConfiguration {};

// Keeps platformSdk from being null. It drops the callback uncalled, so the stored signals stay an
// empty object while the placement is still noted.
class YeltContextSDKUnsupportedPlatform final : public IYeltContextSDK {
public:
    void Initialize(const std::string&, int) override {}
    void GetSignals(const std::string&, const std::string&, const std::string&, Callback<void(JsonValue)>) override {}
    JsonValue GetLatestSignals() override { return JsonValue::Object(); }
};

// Shared with the platform's callbacks.
struct Latest {
    std::mutex writeLock;
    JsonValue signals = JsonValue::Object();
    std::string placement;
};
struct ContextState {
    YeltContextSDKConfig loadedConfig;
    // The platform's callback holds this pointer too, so an answer that comes after the run's
    // state is gone still has a live object to write to.
    const std::shared_ptr<Latest> latest = std::make_shared<Latest>();
};
PerRun<ContextState> state;
}

YeltContextSDKConfig YeltContextSDKConfig::Current() {
    std::optional<YeltContextSDKConfiguration> remote = Dravik::GetItem<YeltContextSDKConfiguration>();
    if (!remote) remote = Dravik::GetItem<ContextSDKConfiguration>();
    // Sources aren't mixed: a remote record with an empty credential isn't filled up from the
    // settings file, and Initialize then refuses it.
    if (remote) return {{}, remote->enabled, remote->credential, remote->delay};
    return Load() ? *Load() : YeltContextSDKConfig();
}

YeltContextSDK::YeltContextSDK() : platformSdk(std::make_unique<YeltContextSDKUnsupportedPlatform>()) {}

void YeltContextSDK::Initialize(const YeltContextSDKConfig& config) {
    if (isInitialized) return;
    // Stored ahead of the checks, so LoadedContextSDKConfig() shows a refused config as well. A
    // refusal leaves isInitialized false, and a later call can still succeed.
    state->loadedConfig = config;
    if (!config.enabled)
        return YeltLogger::LogWarning("ContextSDK could not be initialized because the configuration is disabled.");
    if (config.credential.empty())
        return YeltLogger::LogWarning("ContextSDK could not be initialized because its credential is empty.");
    // Has to be set before RefreshBeforeBid(), as RefreshSignal returns at once without it.
    isInitialized = true;
    platformSdk->Initialize(config.credential, config.delay);
    YeltLogger::LogDebug(Format("ContextSDK is set up with a delay of {0} ms.", config.delay));
    RefreshBeforeBid();
}

void YeltContextSDK::RefreshBeforeBid() {
    RefreshSignal(YeltContextSDKTriggerNames::BeforeBidRequest, YeltContextSDKTriggerNames::Unknown, "");
}

void YeltContextSDK::RefreshSignal(const std::string& trigger, const std::string& adId, const std::string& placement) {
    if (!isInitialized) return;
    const std::shared_ptr<Latest> latest = state->latest;
    {
        // This block ends before GetSignals is called: a platform that answers at once on this
        // thread would otherwise lock writeLock twice, and std::mutex isn't recursive.
        const std::lock_guard lock(latest->writeLock);
        latest->placement = placement;
    }
    platformSdk->GetSignals(trigger, adId, placement, [latest](JsonValue signals) {
        const std::lock_guard lock(latest->writeLock);
        latest->signals = std::move(signals);
    });
}

JsonValue YeltContextSDK::GetLatestSignals() const {
    return isInitialized ? platformSdk->GetLatestSignals() : JsonValue::Object();
}

const YeltContextSDKConfig& YeltContextSDK::LoadedContextSDKConfig() { return state->loadedConfig; }

JsonValue YeltContextSDK::LatestSignals() {
    const std::lock_guard lock(state->latest->writeLock);
    return state->latest->signals;
}

std::string YeltContextSDK::LatestPlacement() {
    const std::lock_guard lock(state->latest->writeLock);
    return state->latest->placement;
}

// ---- the moments

static const char* PlacementOf(YeltAdFormat format) {
    return format == YeltAdFormat::Interstitial ? "interstitial" : "rv";
}

using Collector = YeltContextSDKSignalsCollector;
namespace Trigger = YeltContextSDKTriggerNames;

void Collector::CollectAdLoadRequestSignals(YeltAdFormat format, const std::string& adId) {
    contextSdk.RefreshSignal(Trigger::AdLoadRequest, adId, PlacementOf(format));
}
void Collector::CollectAdLoadedSignals(YeltAdFormat format, const std::string& adId) {
    contextSdk.RefreshSignal(Trigger::AdLoaded, adId, PlacementOf(format));
}
void Collector::CollectAdShownSignals(YeltAdFormat format, const std::string& adId) {
    contextSdk.RefreshSignal(Trigger::AdShown, adId, PlacementOf(format));
}
void Collector::CollectAdShowFailedSignals(YeltAdFormat format, const std::string& adId) {
    contextSdk.RefreshSignal(Trigger::AdShowFailed, adId, PlacementOf(format));
}
void Collector::CollectAdClickedSignals(YeltAdFormat format, const std::string& adId) {
    contextSdk.RefreshSignal(Trigger::AdClicked, adId, PlacementOf(format));
}
void Collector::CollectAdClosedSignals(YeltAdFormat format, const std::string& adId) {
    contextSdk.RefreshSignal(Trigger::AdClosed, adId, PlacementOf(format));
    // Comes second, so LatestPlacement() ends up empty: the closed ad's "interstitial" or "rv" is
    // overwritten by the "" of the bid refresh.
    contextSdk.RefreshBeforeBid();
}

// ---- texts of a native side

static JsonValue TypedValue(const std::string& text) {
    // The tests look at the trimmed text, but what is neither truth value nor number returns
    // untrimmed: " yes " keeps its blanks.
    const std::string_view bare = Trim(text);
    if (EqualsIgnoringCase(bare, "true") || EqualsIgnoringCase(bare, "false")) return EqualsIgnoringCase(bare, "true");
    if (int whole = 0; TryParseInt(bare, whole)) return whole;
    // JSON has no infinity or NaN, so these stay text. The value is parsed from the number's text,
    // as widening the float to double would turn 0.1 into 0.10000000149011612.
    if (float number = 0; TryParseNumber(bare, number) && std::isfinite(number))
        return JsonValue::Parse(NumberText(number));
    return text;
}

JsonValue YeltContextSdkUtils::ConvertToTypedValues(const std::map<std::string, std::string>& texts) {
    JsonValue values = JsonValue::Object();
    for (const auto& [key, text] : texts) values.Set(key, TypedValue(text));
    return values;
}
}

using namespace Mavrin::YELT::ContextSDK;
RECORD_TABLE(YeltContextSDKConfig, FIELD(enabled), FIELD(credential), FIELD(delay));
RECORD_TABLE(YeltContextSDKConfiguration, FIELD(enabled), FIELD(credential), FIELD(delay));
RECORD_TABLE(ContextSDKConfiguration, FIELD(enabled), FIELD(credential), FIELD(delay));
