/*
 * Stores for each local season the server instance, container and times it is bound to, as JSON in
 * PassStore with a cache in front. Loading goes through the cache, saving checks the record and
 * then updates store and cache, and clearing drops both. The diagnostics set the saved end beside
 * the bridge's timing and the timer's countdown.
 */
#include "liveops/season_pass/server/PassSeasonTimingSave.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Format.h"
#include "engine/base/Json.h"
#include "engine/base/ParseOrNone.h"
#include "engine/base/Text.h"
#include "engine/platform/Preferences.h"
#include "liveops/season_pass/PassSaves.h"
#include "liveops/season_pass/PassTimer.h"
#include "liveops/season_pass/server/SorvanBattlePassBridge.h"
#include <algorithm>

RECORD_TABLE(GlimraPass::PassSeasonTimingSave::Record, FIELD(version), FIELD(seasonIndex), FIELD(backendInstanceId),
    FIELD(containerId), FIELD(startUtcSeconds), FIELD(endUtcSeconds), FIELD(recordedUtcSeconds));

namespace GlimraPass {

namespace {
using Record = PassSeasonTimingSave::Record;

PerRun<std::map<int, std::optional<Record>>> cache;  // by season; misses too

std::string KeyOf(int season) { return Format("GlimraPass_SorvanSeasonTiming_v1_{0}", season); }

std::optional<Record> Read(int season) {
    const std::optional<Record> record = ParseOrNone<Record>(PassStore::GetString(KeyOf(season)));
    // The record names its own season, so one that lies under another season's key is refused.
    return record && record->IsValid() && record->seasonIndex == season ? record : std::nullopt;
}
}

bool Record::IsValid() const {
    // A default record has version 0 and is never valid, which lets TryLoad hand one out when it
    // finds nothing.
    return version == 1 && seasonIndex >= 0 && !IsBlank(backendInstanceId) && !IsBlank(containerId) &&
           startUtcSeconds > 0 && startUtcSeconds < endUtcSeconds && endUtcSeconds <= MaxValidUnixSeconds &&
           recordedUtcSeconds > 0 && recordedUtcSeconds <= MaxValidUnixSeconds;
}

double Record::RemainingSeconds(int64_t now) const { return double(std::max<int64_t>(endUtcSeconds - now, 0)); }

bool Record::Matches(const std::string& instanceId, const std::string& container, int64_t start, int64_t end) const {
    // The ids must be equal, while each time may be off by the tolerance: a start of 1000 matches
    // 1002 but not 1003.
    return IsValid() && backendInstanceId == instanceId && containerId == container &&
           std::abs(startUtcSeconds - start) <= ToleranceSeconds && std::abs(endUtcSeconds - end) <= ToleranceSeconds;
}

bool PassSeasonTimingSave::TryLoad(int season, Record& record) {
    if (season >= 0 && !cache->contains(season)) cache->emplace(season, Read(season));
    record = season >= 0 ? cache->at(season).value_or(Record()) : Record();
    return record.IsValid();
}

bool PassSeasonTimingSave::Save(
    int season, const std::string& instanceId, const std::string& containerId, int64_t start, int64_t end) {
    const Record record{1, season, instanceId, containerId, start, end, DateTime::UtcNow().UnixSeconds()};
    Record stored;
    // Times that shift within the tolerance keep the stored values and cost no write. False
    // therefore also means "already there"; PassTimer::BindSorvanInstance looks at the loaded
    // record to tell the cases apart.
    if (!record.IsValid() || (TryLoad(season, stored) && stored.Matches(instanceId, containerId, start, end)))
        return false;
    PassStore::SetString(KeyOf(season), ToJson(record));
    Preferences::Save();
    // TryLoad above may have cached a miss for this season. It has to be replaced, as emplace
    // would leave it in place.
    cache->insert_or_assign(season, record);
    return true;
}

void PassSeasonTimingSave::Clear(int season) {
    if (season < 0) return;
    PassStore::DeleteKey(KeyOf(season));
    cache->erase(season);
}

void PassSeasonTimingSave::ResetCache() { cache->clear(); }

// ---- for testers

double PassSeasonTimingDiagnostics::GetCountdownDrift(double saved, double sdk, double game) {
    // The spread between the highest and the lowest: 100, 103 and 101 give 3, which TimerMatches
    // still accepts.
    return std::max({saved, sdk, game}) - std::min({saved, sdk, game});
}

PassSeasonTimingDiagnostics PassSeasonTimingDiagnostics::Capture() {
    using Bridge = SorvanBattlePassBridge;
    PassSeasonTimingDiagnostics found;
    const PassTimer* timer = PassTimer::instance.Get();
    if (!timer) return found;
    found.GameRemainingSeconds = timer->GetRemainingTime().TotalSeconds();
    found.HasLocalRecord = PassSeasonTimingSave::TryLoad(timer->CurrentSeasonIndex(), found.Local);
    // Without a local record the end is 0, so this gives 0 seconds left.
    found.SavedRemainingSeconds = found.Local.RemainingSeconds(DateTime::UtcNow().UnixSeconds());

    Bridge::Timing timing;
    // Leaving here keeps HasSdkTiming false, so CanCompare fails and the drift of 0 isn't taken
    // for agreement.
    if (!Bridge::IsReady() || !Bridge::TryGetTiming(timing) || !timing.isValid || timing.endUtc <= timing.startUtc)
        return found;
    found.HasSdkTiming = true;
    found.SdkRemainingSeconds = std::max(timing.remaining.TotalSeconds(), 0.0);
    found.TimelineMatches = found.Local.Matches(Bridge::ActiveBackendInstanceId(), Bridge::ActiveContainerId(),
        timing.startUtc.UnixSeconds(), timing.endUtc.UnixSeconds());
    found.CountdownDriftSeconds =
        GetCountdownDrift(found.SavedRemainingSeconds, found.SdkRemainingSeconds, found.GameRemainingSeconds);
    return found;
}

}
