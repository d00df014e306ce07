/*
 * Turns what the game and the SDK report into signed events and passes them to the Tracker. From
 * Initialize on, Provider listens; what comes before the SDK has finished starting waits in a
 * list, which OnSdkStarted plays back once the Tracker is set up. After that OnEvent leads
 * straight to Track, which asks for consent, reads the player's and the device's values of that
 * moment and hands over a KelEvent. The settings, the config and the on/off flag that these steps
 * share are set in OnSdkStarted. Beside this, Provider counts slow frames and renews the session
 * after a long pause.
 */
#include "sdk/analytics/AnalyticsManager.h"

#include "engine/base/DateTime.h"
#include "engine/base/Format.h"
#include "engine/platform/Device.h"
#include "engine/platform/Display.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "sdk/AppServices.h"
#include "sdk/Blackboard.h"
#include "sdk/Dravik.h"
#include "sdk/DravikServices.h"
#include "sdk/PlatformUtils.h"
#include "sdk/SdkSession.h"
#include "sdk/analytics/AnalyticsConfig.h"
#include "sdk/analytics/AnalyticsEvents.h"
#include "sdk/analytics/AnalyticsLogger.h"
#include "sdk/analytics/KelEvent.h"
#include "sdk/analytics/SdkReports.h"
#include "sdk/analytics/Tracker.h"
#include "sdk/util/Extensions.h"
#include <algorithm>

RECORD_TABLE(AnalyticsSettings, FIELD(gatewayUrl), FIELD(proxyServer), FIELD(signingKey));

namespace {
constexpr const char* tag = "Analytics";
constexpr const char* installToldKey = "Dravik.InstallTold";
// Seconds that one frame took: longer than at 30 frames a second is bad, longer than at 10 is
// terrible.
constexpr float badFrameSeconds = 1 / 30.0f, terribleFrameSeconds = 0.1f;

std::string BoardText(const char* key) { return Blackboard::Get<std::string>(key, ""); }

bool IsValidKey(std::string_view key) {
    // The empty check comes before key[0] is read. "level_2" and "_x" pass; "2nd" fails for its
    // leading digit and "Level" for its capital.
    const auto isAllowed = [](char c) { return c == '_' || (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'); };
    return !key.empty() && (key[0] < '0' || key[0] > '9') && std::ranges::all_of(key, isAllowed);
}

class Provider {
public:
    void Listen() {
        Dravik::AnalyticsEvents().Add(this, &Provider::OnEvent);
        Dravik::SubscribeOnInitFinishedEvent(this, &Provider::OnSdkStarted);
        const auto app = DravikServices::Get<IAppLifecycleService>();
        app->pauseChanged.Add(this, &Provider::OnPause);
        app->quitting.Add(&Tracker::FlushPendingEvents);
        app->updated.Add(this, &Provider::CountFrame);
    }

private:
    void OnSdkStarted(const DravikInitCallbackResult& result) {
        // Taken out of the member before the return below, so if the provider stays off the early
        // events are dropped rather than held for the whole run.
        const std::vector<AnalyticsEvent> early = std::move(waiting);
        if (const auto loaded = AnalyticsSettings::Load()) settings = *loaded;
        config = Dravik::GetItemOrDefault<AnalyticsConfig>();
        // The Tracker keeps events in files on their way out, so without a save folder the
        // provider stays off.
        isOn = result.analyticsProvidersInitializedSuccessfully && !Files::SaveFolder().empty();
        if (!isOn) return;
        // Has to come before the first Track: until it is initialised, the Tracker logs an error
        // for an event and drops it.
        Tracker::Initialise(config, settings.proxyServer, settings.gatewayUrl);
        // The first start may have ended before it came this far, and who refuses statistics may agree later.
        if (Preferences::GetInt(installToldKey) == 0 && HasConsent()) {
            Track({.name = "app_install"});
            Tracker::FlushPendingEvents();      // or the mark could outlive a crash, and the event not
            Preferences::SetInt(installToldKey, 1);
        }
        // Goes in front of the early events, although they were raised before it. They follow in
        // the order in which they came.
        Track({.name = "app_open"});
        for (const AnalyticsEvent& event : early) Track(event);
    }

    void OnEvent(const AnalyticsEvent& event) {
        // Both frame steps stand before the provider filter, so a level is measured even if its
        // events are meant for other providers. Frames counted between two levels are wiped by the
        // next game_start.
        if (event.name == "game_start") frames = {};
        if (event.name == "game_finish") SdkReports::Instance().onPerformanceMetrics(frames);
        // An event that names no providers is for all of them.
        if (!event.providers.empty() && !std::ranges::count(event.providers, AnalyticsProvider::MavrinAnalytics))
            return;
        if (Dravik::InitResult()) Track(event);
        else waiting.push_back(event);
    }

    void OnPause(bool isPaused) {
        if (isPaused) {
            SdkSession::Pause();
            // The system may kill an app in the background without a further call, so what is
            // still in memory is written now.
            Tracker::FlushPendingEvents();
        } else if (SdkSession::Resume() >= config.sessionIdRenewalIntervalInSeconds) SdkSession::Renew();
    }

    void CountFrame(float seconds) {
        // A frame counts once, in the worse class: 0.15 s is terrible only, 0.05 s is bad, 0.02 s
        // is neither.
        if (seconds > terribleFrameSeconds) frames.terribleFrames++;
        else if (seconds > badFrameSeconds) frames.badFrames++;
    }

    // No answer yet counts as a refusal.
    static bool HasConsent() { return Blackboard::Get("analyticsConsentGiven", false); }

    void Track(const AnalyticsEvent& event) const {
        // Consent is asked for each event at this point, so a change of mind works from the next
        // event on, and early events are judged by the answer that holds when they are played
        // back.
        if (!isOn || !HasConsent()) return;
        const KelSessionInfo session{
            BoardText("sessionId"), Blackboard::Get("sessionLength", 0), Blackboard::Get("sessionCount", 0)};
        Tracker::TrackEvent(KelEvent::Create(event.name, BasicParameters(), session, event.data,
            AnalyticsManager::ContextVariables(event.context), event.type));
    }

    // Built anew for each event, because the Blackboard's values can change during a run. The
    // initialisers must keep the order of the fields in KelEventBasicParameters, or this does not
    // compile; fields not named here stay empty.
    KelEventBasicParameters BasicParameters() const {
        return {
            .dvkVersion = BoardText("dvkVersion"),
            .userId = BoardText("userId"),
            .bundleId = PlatformUtils::BundleId(),
            .appVersion = PlatformUtils::Version(),
            .locale = BoardText("deviceLocale"),
            .connectivity = BoardText("deviceConnectivity"),
            .appOpenCount = SdkSession::AppOpenCount(),
            .userGameCount = SdkSession::GamesStarted(),
            .screenResolution = Format("{0}x{1}", int(Display::Size().x), int(Display::Size().y)),
            .osVersion = osVersion,
            .manufacturer = manufacturer,
            .model = model,
            .developerDeviceId = BoardText("idfv"),
            .androidScope = 1,                  // the id is this app's alone
            .adsConsentGiven = Blackboard::Get("adsConsentGiven", false),
            .analyticsConsentGiven = true,
            .platform = PlatformUtils::PlatformString(),
            .advertisingId = BoardText("idfa"),
            .limitAdTracking = Blackboard::Get("hasLimitedAdTracking", false),
            .currentLevel = SdkSession::Level(),
            .segmentUuid = BoardText("segmentIds"),
            .abTestUuid = BoardText("abTestIds"),
            .cohortUuid = BoardText("cohortIds"),
            .firstAppLaunchDate = DateTimeExtension::ToIsoFormat(SdkSession::InstalledAt()),
            .versionUuid = BoardText("versionId"),
            .attributionUserId = BoardText("adid"),
            .signingKey = settings.signingKey,
        };
    }

    AnalyticsSettings settings;
    AnalyticsConfig config;
    // Read once, when the Provider is made, and reused for each event.
    const std::string osVersion = Device::System(), manufacturer = Device::Manufacturer(), model = Device::Model();
    bool isOn = false;
    std::vector<AnalyticsEvent> waiting;        // for the SDK's start
    PerformanceMetrics frames;                  // of the level that is being played
};
}

SdkReports& SdkReports::Instance() {
    static PerRun<SdkReports> reports;
    return reports;
}

void AnalyticsManager::Initialize() {
    static PerRun<Provider> provider;
    provider->Listen();
}

JsonValue AnalyticsManager::ContextVariables(const JsonValue& properties) {
    JsonValue variables;
    // A bad property costs only itself, and the event still goes out. From level_2 = 5, Level = 1,
    // items = [1] and note = null only level_2 remains: Level and items are each logged as an
    // error, the null is skipped silently. If nothing passes, the result stays null.
    for (const auto& [key, value] : properties.Members()) {
        if (!IsValidKey(key))
            AnalyticsLogger::WrappedLogError(tag,
                "Context Property name '" + key +
                    "' on MavrinAnalytics event is invalid. Property name must match pattern \"^[a-z_][a-z_0-9]*$\"");
        else if (value.IsList() || value.IsObject())
            AnalyticsLogger::WrappedLogError(
                tag, "Context Property value on MavrinAnalytics event must not be an object of type " +
                         EnumName(value.GetKind()));
        else if (!value.IsNull()) variables.Set(key, value);
    }
    return variables;
}
