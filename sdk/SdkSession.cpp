/*
 * Counts sessions, games, ads and playing time across restarts, and offers the figures on the
 * blackboard and as text parameters. One record holds what lasts and is written to the preferences
 * as JSON; the rest of the session state belongs to the current run. Begin has to come first,
 * since it loads the record that the other methods change and store again. Pause and Resume work
 * as a pair that keeps time in the background out of the playing time.
 */
#include "sdk/SdkSession.h"

#include "engine/async/DelayClock.h"
#include "engine/async/Task.h"
#include "engine/base/DateTime.h"
#include "engine/base/EnumName.h"
#include "engine/base/Format.h"
#include "engine/base/Json.h"
#include "engine/base/PerRun.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "sdk/AppServices.h"
#include "sdk/Blackboard.h"
#include "sdk/DravikServices.h"
#include "sdk/PhoneServices.h"
#include "sdk/PlatformUtils.h"
#include "sdk/SettingsAsset.h"
#include <algorithm>

namespace {
constexpr const char* key = "Dravik.Session";
constexpr const char* sdkVersion = "7.4.0";

struct SessionRecord {
    int sessionsCount = 0;                      // those that began with a start of the app
    int activityDays = 0;
    int renewals = 0;                           // sessions that began without a start of the app
    int interstitialsShown = 0, videosShown = 0;
    int gamesStarted = 0, gamesFinished = 0, gamesWon = 0;
    double bestScore = 0, secondsPlayed = 0;
    std::string level;
    int64_t installedAt = 0, lastActiveAt = 0;  // Unix seconds
    std::string advertisingId, developerDeviceId;           // random, made at the first start
};

struct Session {
    SessionRecord record;
    std::string id = Crypto::NewGuid();
    int64_t awaySeconds = 0;                    // between the last session and this one
    double start = DelayClock::Now();
    // Playing time up to this moment is already in secondsPlayed; CountTime moves the mark on.
    double countedUntil = start;
    // gameStart is empty until a game starts in this run, and pausedAt is set only between Pause
    // and Resume.
    std::optional<double> gameStart, pausedAt;
};
PerRun<Session> session;
}
RECORD_TABLE(SessionRecord, FIELD(sessionsCount), FIELD(activityDays), FIELD(renewals), FIELD(interstitialsShown),
    FIELD(videosShown), FIELD(gamesStarted), FIELD(gamesFinished), FIELD(gamesWon), FIELD(bestScore),
    FIELD(secondsPlayed), FIELD(level), FIELD(installedAt), FIELD(lastActiveAt), FIELD(advertisingId),
    FIELD(developerDeviceId));

// Puts the record into the preferences after marking the player as active now. Days are compared
// by their UTC date, and before lastActiveAt is overwritten. At a first start lastActiveAt is 0, a
// day in 1970, so that start counts as the first active day.
static void Store() {
    SessionRecord& record = session->record;
    const DateTime now = DateTime::UtcNow();
    if (now.Date() != DateTime::FromUnixSeconds(record.lastActiveAt).Date()) record.activityDays++;
    record.lastActiveAt = now.UnixSeconds();
    Preferences::SetText(key, ToJson(record));
}

// Has to run before Store, which replaces lastActiveAt with the present time. Without an earlier
// activity the value stays as it is, and a clock that was set back gives 0 instead of a negative
// time.
static void CountAway() {
    if (const int64_t lastActiveAt = session->record.lastActiveAt; lastActiveAt > 0)
        session->awaySeconds = std::max<int64_t>(0, DateTime::UtcNow().UnixSeconds() - lastActiveAt);
}

static void CountTime() {
    const double now = DelayClock::Now();
    // Adds the time since the mark and moves the mark to now, so no stretch is counted twice.
    session->record.secondsPlayed += now - std::exchange(session->countedUntil, now);
}

static int SessionCount() { return session->record.sessionsCount + session->record.renewals; }

static void PublishSession() {
    Blackboard::Set("sessionId", session->id);
    Blackboard::Set("sessionCount", SessionCount());
}

void SdkSession::Begin() {
    SessionRecord& record = session->record;
    try {
        FromJsonOverwrite(Preferences::GetText(key), record);
    } catch (const FormatException&) {  // counted anew
    }
    // A zero here means there is no usable earlier record. The two ids are made in this branch
    // alone, so they stay the same over later starts.
    if (record.installedAt == 0) {
        record.installedAt = DateTime::UtcNow().UnixSeconds();
        for (std::string* id : {&record.advertisingId, &record.developerDeviceId}) *id = Crypto::NewGuid();
    }
    CountAway();
    record.sessionsCount++;
    Store();

    PublishSession();
    // The consent is looked up whenever the value is asked for, so a later change takes effect
    // without publishing again. SessionParams reads the id through this entry too and so follows
    // the same rule.
    Blackboard::SetLive("idfa", [] {            // nobody gets it from a player who hasn't agreed
        return JsonValue(Blackboard::Get("adsConsentGiven", false) ? session->record.advertisingId : "");
    });
    Blackboard::Set("idfv", record.developerDeviceId);
    Blackboard::Set("hasLimitedAdTracking", false);
    Blackboard::Set("dvkVersion", sdkVersion);
    Blackboard::Set("deviceLocale", Device::Language());
    // Resume leaves start alone, so short stays in the background are part of this length; Renew
    // begins it anew.
    Blackboard::SetLive("sessionLength", [] { return JsonValue(int(DelayClock::Now() - session->start)); });
    Blackboard::SetLive("deviceConnectivity", [] {
        const auto network = DravikServices::TryGet<IConnectivityService>();
        return JsonValue(EnumName(network ? network->CurrentState() : NetworkState::Unknown));
    });
}

// The preferences were saved before the SDK heard of the pause, and most sessions end in the background.
void SdkSession::Pause() {
    session->pausedAt = DelayClock::Now();
    Store();
    SaveOrLog();
}

// Moves the marks forward by the time away, so differences taken later leave it out. With the mark
// at 100, a pause at 160 and a return at 190, the mark becomes 130; a count at 200 then adds 70
// seconds, 60 before the pause and 10 after it. Without a pending pause it changes nothing and
// returns 0.
double SdkSession::Resume() {
    if (!session->pausedAt) return 0;
    const double away = DelayClock::Now() - *std::exchange(session->pausedAt, std::nullopt);
    session->countedUntil += away;
    if (session->gameStart) *session->gameStart += away;
    return away;
}

void SdkSession::Renew() {
    session->id = Crypto::NewGuid();
    session->start = DelayClock::Now();
    // Measures from the last Store, usually the one in Pause, and so must come before the Store
    // below.
    CountAway();
    session->record.renewals++;
    Store();
    // Comes after the new id and the raised count, so that the blackboard shows both for the same
    // session.
    PublishSession();
}

// Returns a reference into the record, which lets CountAdShown raise the counter through it. Any
// kind other than Interstitial counts as a video.
static int& ShownOf(AdKind kind) {
    return kind == AdKind::Interstitial ? session->record.interstitialsShown : session->record.videosShown;
}

void SdkSession::CountAdShown(AdKind kind) {
    ShownOf(kind)++;
    Store();
}

void SdkSession::CountGameStarted(const std::string& level) {
    session->gameStart = DelayClock::Now();
    // Also adds the time since the last count, so what the player spent between two games is part
    // of secondsPlayed.
    CountTime();
    session->record.gamesStarted++;
    session->record.level = level;
    Store();
}

void SdkSession::CountGameFinished(bool wasWon, double score) {
    CountTime();
    session->record.gamesFinished++;
    session->record.gamesWon += wasWon;
    session->record.bestScore = std::max(session->record.bestScore, score);
    Store();
}

int SdkSession::AdsShown(AdKind kind) { return ShownOf(kind); }
int SdkSession::AppOpenCount() { return session->record.sessionsCount; }
DateTime SdkSession::InstalledAt() { return DateTime::FromUnixSeconds(session->record.installedAt); }
const std::string& SdkSession::Level() { return session->record.level; }
// Adding 0.5 before the cut to int rounds to the nearest second: 12.6 becomes 13. Finishing a game
// doesn't clear gameStart, so the value goes on growing until the next game starts.
int SdkSession::SecondsInGame() { return session->gameStart ? int(DelayClock::Now() - *session->gameStart + 0.5) : 0; }
int SdkSession::GamesStarted() { return session->record.gamesStarted; }
int SdkSession::GamesFinished() { return session->record.gamesFinished; }
double SdkSession::SecondsPlayed() { return session->record.secondsPlayed; }

// ---- PlatformUtils and DvkParamsBridge

namespace {
// The app as the phone's package manager knows it.
struct AppSettings : SettingsAsset<AppSettings> {
    std::string version, bundleId;
};
}
RECORD_TABLE(AppSettings, FIELD(version), FIELD(bundleId));

static const AppSettings& App() {
    static const AppSettings unknown;
    const std::shared_ptr<AppSettings> app = AppSettings::Load();
    return app ? *app : unknown;
}
const std::string& PlatformUtils::Version() { return App().version; }
const std::string& PlatformUtils::BundleId() { return App().bundleId; }

static PerRun<RuntimePlatform> runsOn;
RuntimePlatform PlatformUtils::Platform() { return *runsOn; }
void PlatformUtils::PretendPlatform(RuntimePlatform platform) { runsOn = platform; }

static PerRun<std::vector<DvkParamsBridge::Params (*)()>> providers;

static DvkParamsBridge::Params SessionParams() {
    const SessionRecord& record = session->record;
    // A clock set back before the installation gives 0, not a negative age. Days are whole ones:
    // 200000 seconds make 2.
    const int64_t secondsSinceInstall =
        std::max<int64_t>(0, DateTime::UtcNow().UnixSeconds() - SdkSession::InstalledAt().UnixSeconds());
    const auto text = [](auto value) { return std::to_string(value); };
    // The win rate is a fraction, such as 0.75 for 3 wins in 4 finished games, and 0 before any
    // game is finished, which avoids a division by zero. The best score loses its decimals.
    return {{"app_open_count", text(record.sessionsCount)}, {"sessions_count", text(SessionCount())},
        {"games_count", text(record.gamesStarted)}, {"days_since_install", text(secondsSinceInstall / 86400)},
        {"last_active_since", text(session->awaySeconds)}, {"activity_days", text(record.activityDays)},
        {"best_score", text(int64_t(record.bestScore))},
        {"win_rate", NumberText(record.gamesFinished ? double(record.gamesWon) / record.gamesFinished : 0)},
        {"level", record.level}, {"user_id", Blackboard::Get<std::string>("userId", "")},
        {"advertising_id", Blackboard::Get<std::string>("idfa", "")}, {"developer_device_id", record.developerDeviceId},
        {"adjust_ad_Id", Blackboard::Get<std::string>("adid", "")}, {"session_id", session->id},
        {"dvk_version", sdkVersion}, {"locale", Device::Language()}, {"device_model", Device::Model()},
        {"device_manufacturer", Device::Manufacturer()}};
}

void DvkParamsBridge::AddProvider(Params (*provider)()) { providers->push_back(provider); }

Task<DvkParamsBridge::Params> DvkParamsBridge::GetDvkParamsAsync() {
    Params all = SessionParams();
    // Providers are asked in the order they were added, and a later one replaces an earlier value
    // of the same name, including those of the session.
    for (auto provider : *providers)
        for (auto& [key, value] : provider()) all[key] = value;
    // Everything is collected during the call, so the task is already complete when the caller
    // gets it.
    return Task<Params>::FromResult(std::move(all));
}
