#include "app/startup/remote/EventRecords.h"

#include "engine/base/DateTime.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include <algorithm>

RECORD_TABLE(RemoteEnableQuest, FIELD(QuestID));
RECORD_TABLE(RemoteQuest, FIELD(QuestDataJson));
RECORD_TABLE(QuestReward, FIELD(rewardType), FIELD(rewardAmount));
RECORD_TABLE(Quest, FIELD(title), FIELD(levelWinsRequired), FIELD(levelWinsAchieved), FIELD(rewards), FIELD(IsClaim));
RECORD_TABLE(Streak, FIELD(levelWinsRequired), FIELD(levelWinsAchieved), FIELD(rewards), FIELD(IsClaim));
RECORD_TABLE(QuestData, FIELD(returnToMainMenu), FIELD(IsQuestAvailable), FIELD(lockedByLevel), FIELD(QuestName),
    FIELD(QuestID), FIELD(QuestIdDay), FIELD(QuestStartDate), FIELD(QuestEndDate), FIELD(QuestStartTime),
    FIELD(QuestEndTime), FIELD(Quests), FIELD(Streak));
RECORD_TABLE(RemoteLiveOpsRotation, FIELD(jsonLiveOpsRotation));
RECORD_TABLE(LiveOpsRotationConfig, FIELD(isRotationEnabled), FIELD(glimraRaceDays), FIELD(glimraJourneyDays));

static std::optional<DateTime> AtTime(DateTime date, const std::string& time) {
    const auto parsed = DateTime::TryParseExact(time, "HH:mm:ss");
    if (!parsed) return std::nullopt;
    return date.Date().As(DateKind::Utc) + parsed->TimeOfDay();
}
static int64_t SecondsOf(std::optional<DateTime> time) { return time ? time->UnixSeconds() : 0; }

int64_t QuestData::TimeStampUTCNow() { return DateTime::UtcNow().UnixSeconds(); }
std::string QuestData::DateFormatUTCNow() { return DateTime::UtcNow().ToText("yyyy-MM-dd"); }
std::string QuestData::TimeFormatUTCNow() { return DateTime::UtcNow().ToText("HH:mm:ss"); }
std::string QuestData::DateTimeFormatUTCNow() { return DateTime::UtcNow().ToText(); }
int64_t QuestData::QuestStartOfDayInSeconds() const { return SecondsOf(AtTime(DateTime::UtcNow(), QuestStartTime)); }

int64_t QuestData::QuestEndOfDayInSeconds() const {
    const DateTime today = DateTime::UtcNow();
    const auto start = AtTime(today, QuestStartTime), end = AtTime(today, QuestEndTime);
    return end && start && *end <= *start ? SecondsOf(end->AddDays(1)) : SecondsOf(end);
}

int64_t QuestData::QuestEndDateInSeconds() const {
    const auto date = DateTime::TryParseExact(QuestEndDate, "yyyy-MM-dd");
    return date ? SecondsOf(AtTime(*date, QuestEndTime)) : 0;
}
int64_t QuestData::QuestEndOfStoredDayInSeconds() const {
    return SecondsOf(AtTime(DateTime::FromUnixSeconds(QuestIdDay), QuestEndTime));
}

void LiveOpsRotationConfig::PopulateDefaults() {
    const LiveOpsRotationConfig defaults;
    if (glimraRaceDays.empty()) glimraRaceDays = defaults.glimraRaceDays;
    if (glimraJourneyDays.empty()) glimraJourneyDays = defaults.glimraJourneyDays;
}

static bool HasDay(const std::vector<std::string>& days, std::string_view day) {
    return std::any_of(
        days.begin(), days.end(), [&](const std::string& entry) { return EqualsIgnoringCase(Trim(entry), day); });
}
bool LiveOpsRotationConfig::IsDayConfiguredForRace(std::string_view day) const { return HasDay(glimraRaceDays, day); }
bool LiveOpsRotationConfig::IsDayConfiguredForJourney(std::string_view day) const {
    return HasDay(glimraJourneyDays, day);
}
