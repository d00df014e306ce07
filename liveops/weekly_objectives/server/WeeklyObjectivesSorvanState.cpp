/*
 * Joins the saves of a week and works out its progress, without storing anything itself. Levels
 * and purchases aren't just added to the counters: each is kept as a receipt or key next to a
 * baseline, the progress from before the first of them. A rebuild starts at the baseline and
 * replays the rest, so saves from two devices can be united and give the same result in whatever
 * order they arrive. The same file takes over progress from a week before the server and captures
 * the rewards that a week still owes.
 */
#include "liveops/weekly_objectives/server/WeeklyObjectivesSorvanState.h"
#include "liveops/weekly_objectives/WeeklyObjectivesManager.h"

namespace WeeklyObjectives::WeeklyObjectivesSorvanState {

namespace {

using Records = std::vector<MissionProgressData>;
using Mission = WeeklyMissionConfigData;

template <class T> bool Has(const std::vector<T>& list, const T& value) { return std::ranges::count(list, value) > 0; }

template <class T> void AddMissing(std::vector<T>& list, const std::vector<T>& more) {
    for (const T& value : more)
        if (!Has(list, value)) list.push_back(value);
}

std::vector<std::string> WithoutEmpty(std::vector<std::string> texts) {
    std::erase(texts, "");
    return texts;
}

// A server's table is keyed by its days' own numbers.
template <class Visit> void ForEachMission(const Table& table, Visit visit) {
    for (const WeeklyDayConfigData& day : table.days)
        for (const Mission& mission : day.missions) visit(day.dayIndex, mission);
}

const Mission* MissionOf(const Table& table, const MissionProgressData& record) {
    // FindMission takes a day's place counted from 1, while records carry the table's own
    // dayIndex. If the first day has dayIndex 0, a record for day 0 becomes place 1. An unknown
    // day gives the place after the last one.
    const auto day = std::ranges::find(table.days, record.dayIndex, &WeeklyDayConfigData::dayIndex);
    return table.FindMission(int(day - table.days.begin()) + 1, record.missionIndex);
}

template <class List> auto* Matching(List& list, const MissionProgressData& record) {
    return FindProgress(list, record.dayIndex, record.missionIndex);
}

bool IsStreak(const Mission& mission) { return IsOneOf(mission.type, MissionKinds::Row); }
bool IsPurchaseMission(std::string_view type) { return IsOneOf(type, MissionKinds::Purchase); }

// ---- merging

void TakeLarger(MissionProgressData& record, const MissionProgressData& other) {
    // The larger value and not the sum, since both saves may hold the same progress: 4 in the
    // cloud and 3 here make 4, not 7. A claim in either save stays a claim, so a reward isn't
    // offered again.
    record.currentProgress = std::max(record.currentProgress, other.currentProgress);
    record.isClaimed |= other.isClaimed;
}

void MergeTotals(Week& result, const Week& other) {
    result.totalTokens = std::max(result.totalTokens, other.totalTokens);
    result.participationCount = std::max(result.participationCount, other.participationCount);
    result.hasSeenTutorial |= other.hasSeenTutorial;
    result.isStarted |= other.isStarted;
    AddMissing(result.claimedMilestones, other.claimedMilestones);
}

void MergeBaseline(Records& result, const Records& local) {
    // With a baseline on both sides, the entries of the result stay and just grow where the local
    // one is larger; nothing is added to the list.
    if (result.empty()) result = local;
    for (MissionProgressData& record : result)
        if (const MissionProgressData* other = Matching(local, record)) TakeLarger(record, *other);
}

void AddLevelOutcome(std::vector<LevelOutcomeReceiptData>& receipts, const LevelOutcomeReceiptData& receipt) {
    // The attempt's ID decides, so a level that both saves know counts once, and the receipt
    // already in the list stays.
    if (!receipt.attemptId.empty() &&
        std::ranges::count(receipts, receipt.attemptId, &LevelOutcomeReceiptData::attemptId) == 0)
        receipts.push_back(receipt);
}

void MergeLevelOutcomes(Week& result, const Week& local) {
    AddMissing(result.appliedLevelReceiptIds, WithoutEmpty(local.appliedLevelReceiptIds));
    for (const LevelOutcomeReceiptData& receipt : local.levelOutcomeReceipts)
        AddLevelOutcome(result.levelOutcomeReceipts, receipt);
    MergeBaseline(result.levelOutcomeBaseline, local.levelOutcomeBaseline);
}

void MergePurchaseIntents(Week& result, const Week& local) {
    // The number of united keys is what the rebuild adds: keys a, b in one save and b, c in the
    // other make three purchases. An empty key would count as one more, so it is dropped.
    AddMissing(result.appliedPurchaseTransactionKeys, WithoutEmpty(local.appliedPurchaseTransactionKeys));
    MergeBaseline(result.purchaseMissionBaseline, local.purchaseMissionBaseline);
}

// The server's timing wavers by a few seconds from one answer to the next.
bool KeepsStart(const Week* cloud, const std::string& instanceId, const DateTime& startUtc) {
    // For another instance the new start is always taken.
    if (!cloud || cloud->sorvanInstanceId != instanceId) return false;
    const std::optional<DateTime> start = ParseCycleStart(cloud->cycleStartDateStr);
    // A saved start of 12:00:00 and a new answer of 12:00:04 differ by 4 seconds, so the saved one
    // stays and its text doesn't change with every refresh.
    return start && std::abs((*start - startUtc.ToUtc()).TotalSeconds()) < 10;
}

// ---- replaying

Records CaptureBaseline(const Week& week, const Table& table, bool (*belongs)(std::string_view)) {
    Records baseline;
    ForEachMission(table, [&](int day, const Mission& mission) {
        if (!belongs(mission.type)) return;
        const MissionProgressData* record = FindProgress(week.missionProgress, day, mission.missionIndex);
        // Missions without a record are written down with 0, so that the rebuild can start them
        // too.
        baseline.push_back({day, mission.missionIndex, record ? std::max(0, record->currentProgress) : 0});
    });
    return baseline;
}

void StartFrom(const Records& baseline, int added, Week& week, const Table& table) {
    for (const MissionProgressData& start : baseline) {
        const Mission* mission = MissionOf(table, start);
        if (!mission) continue;
        MissionProgressData& record = GetOrCreateProgress(week, start.dayIndex, start.missionIndex);
        // Counted in 64 bits, then held at the target: a start of 2 with 3 purchases and a target
        // of 4 gives min(5, 4) = 4. A claimed mission goes to its target, because a replay must
        // not reopen it.
        const int64_t progress = int64_t(std::max(0, start.currentProgress)) + added;
        record.currentProgress = record.isClaimed ? mission->target : int(std::min<int64_t>(progress, mission->target));
    }
}

Records CaptureLevelOutcomeBaseline(const Week& week, const Table& table) {
    return CaptureBaseline(week, table, &IsLevelOutcomeMission);
}
Records CapturePurchaseMissionBaseline(const Week& week, const Table& table) {
    return CaptureBaseline(week, table, &IsPurchaseMission);
}

// Calls with those that are neither done nor claimed.
template <class Change> void ChangeOpenMissions(Week& week, const Table& table, Kinds kinds, Change change) {
    ForEachMission(table, [&](int day, const Mission& mission) {
        if (!IsOneOf(mission.type, kinds)) return;
        MissionProgressData& record = GetOrCreateProgress(week, day, mission.missionIndex);
        // Finished missions stay as they are, also on a reset: a streak at 2 of 3 falls back to 0
        // with a loss, one at 3 of 3 remains done.
        if (!record.isClaimed && record.currentProgress < mission.target) change(record.currentProgress);
    });
}

void IncrementMissions(Week& week, const Table& table, Kinds kinds) {
    ChangeOpenMissions(week, table, kinds, [](int& progress) { progress++; });
}
void ResetStreakMissions(Week& week, const Table& table) {
    ChangeOpenMissions(week, table, MissionKinds::Row, [](int& progress) { progress = 0; });
}

void ApplyOutcomeToProgress(Week& week, const Table& table, const LevelOutcomeReceiptData& outcome) {
    // Leaving a level advances nothing, but without a win it still breaks a streak below.
    if (outcome.difficulty != LeftLevel)
        for (Kinds kinds : KindsAdvancedBy(outcome.won, outcome.difficulty == "Hard", outcome.difficulty == "VeryHard"))
            IncrementMissions(week, table, kinds);
    if (!outcome.won) ResetStreakMissions(week, table);
}

bool ReceiptIncrementsMission(const LevelOutcomeReceiptData& receipt, const Mission& mission) {
    return !IsStreak(mission) && IsAdvancedBy(mission.type, receipt.won, receipt.difficulty);
}

// Moves the baselines so that a replay ends at the progress that there is now. Streaks keep theirs.
void PreserveRebuildableProgress(Week& week, const Table& table) {
    const auto startBelow = [&](MissionProgressData& start, int64_t replayed) {
        const MissionProgressData* record = Matching(week.missionProgress, start);
        // With a progress of 5 and three receipts that count, the start becomes 2, and the replay
        // gets back to 5. It can't go below 0. Claimed missions are skipped, since StartFrom puts
        // them at their target anyway.
        if (record && !record->isClaimed)
            start.currentProgress = int(std::max<int64_t>(0, record->currentProgress - replayed));
    };
    for (MissionProgressData& start : week.purchaseMissionBaseline)
        startBelow(start, std::ssize(week.appliedPurchaseTransactionKeys));
    for (MissionProgressData& start : week.levelOutcomeBaseline) {
        const Mission* mission = MissionOf(table, start);
        // For a streak, the number of wins says nothing about where it stood, so there is nothing
        // to subtract.
        if (!mission || IsStreak(*mission)) continue;
        startBelow(start, std::ranges::count_if(week.levelOutcomeReceipts,
                              [&](const auto& receipt) { return ReceiptIncrementsMission(receipt, *mission); }));
    }
}

int64_t UtcSecond(const DateTime& time) {
    // Drops fractions of a second, so two texts of the same start compare as equal even if one was
    // saved less exactly.
    return WeeklyRewardCycleStartUtcConverter::AsUtc(time).Ticks() / TimeSpan::TicksPerSecond;
}

}

Week Merge(
    const Week* cloud, const Week* local, const std::string& instanceId, const DateTime& startUtc, const Table* table) {
    Week result = cloud ? *cloud : local ? *local : Week();
    if (local && local->sorvanInstanceId == instanceId) {
        MergeLevelOutcomes(result, *local);
        MergePurchaseIntents(result, *local);
        MergeTotals(result, *local);
        AddMissing(result.loginDates, local->loginDates);
        // A local record that the cloud lacks is created first and then filled.
        for (const MissionProgressData& record : local->missionProgress)
            TakeLarger(GetOrCreateProgress(result, record.dayIndex, record.missionIndex), record);
    }
    result.sorvanInstanceId = instanceId;
    if (!KeepsStart(cloud, instanceId, startUtc)) result.cycleStartDateStr = startUtc.ToText();
    // The larger value misses levels played apart. From a baseline of 2, each device wins one
    // other level and saves 3; the maximum is 3, but replaying both receipts gives 4. So the
    // rebuild comes after everything is united.
    if (table) {
        RebuildLevelOutcomeProgress(result, *table);
        RebuildPurchaseProgress(result, *table);
    }
    return result;
}

void ReconcileTokens(Week& week, const Table& table) {
    int64_t earned = 0;
    ForEachMission(table, [&](int day, const Mission& mission) {
        const MissionProgressData* record = FindProgress(week.missionProgress, day, mission.missionIndex);
        if (record && record->isClaimed) earned += std::max(0, mission.tokens);
    });
    // Raises the total but never lowers it: claimed missions worth 30 lift a total of 20 to 30,
    // while a total of 40 stays. Sums beyond an int end at its maximum.
    week.totalTokens = int(std::clamp<int64_t>(earned, week.totalTokens, std::numeric_limits<int>::max()));
}

bool IsAdvancedBy(std::string_view type, bool won, std::string_view difficulty) {
    // Must agree with ApplyOutcomeToProgress, because PreserveRebuildableProgress subtracts by
    // this rule what the replay adds by the other.
    return difficulty != LeftLevel &&
           std::ranges::any_of(KindsAdvancedBy(won, difficulty == "Hard", difficulty == "VeryHard"),
               [&](Kinds kinds) { return IsOneOf(type, kinds); });
}

bool IsLevelOutcomeMission(std::string_view type) {
    // Asks about a win at both difficulties, so that a type which counts for just one of them gets
    // a baseline too.
    return IsAdvancedBy(type, true, "Hard") || IsAdvancedBy(type, true, "VeryHard");
}

bool ApplyLevelOutcome(Week& week, const Table& table, bool won, const std::string& difficulty,
    const std::string& attemptId, int64_t utcTicks) {
    // False means that nothing changed, so the same attempt can be reported again without counting
    // twice.
    if (attemptId.empty() || Has(week.appliedLevelReceiptIds, attemptId)) return false;
    // The baseline has to be taken before the first receipt goes in. Later it would already
    // contain levels that the replay adds again.
    if (week.levelOutcomeBaseline.empty() && week.levelOutcomeReceipts.empty())
        week.levelOutcomeBaseline = CaptureLevelOutcomeBaseline(week, table);
    week.levelOutcomeReceipts.push_back({attemptId, won, difficulty, utcTicks});
    week.appliedLevelReceiptIds.push_back(attemptId);
    RebuildLevelOutcomeProgress(week, table);
    return true;
}

void RebuildLevelOutcomeProgress(Week& week, const Table& table) {
    if (week.levelOutcomeBaseline.empty()) return;  // with nothing to start from, each replay would count again
    StartFrom(week.levelOutcomeBaseline, 0, week, table);
    // Order matters for streaks. A loss at time 5 that arrives after a win at time 7 is replayed
    // first, so the win still stands. The attempt's ID settles equal times, which gives each
    // device the same order.
    std::ranges::sort(week.levelOutcomeReceipts, {},
        [](const auto& receipt) { return std::tie(receipt.occurredUtcTicks, receipt.attemptId); });
    for (const LevelOutcomeReceiptData& receipt : week.levelOutcomeReceipts)
        ApplyOutcomeToProgress(week, table, receipt);
}

bool ApplyPurchaseTransaction(Week& week, const Table& table, const std::string& key) {
    if (key.empty() || Has(week.appliedPurchaseTransactionKeys, key)) return false;
    if (week.purchaseMissionBaseline.empty() && week.appliedPurchaseTransactionKeys.empty())
        week.purchaseMissionBaseline = CapturePurchaseMissionBaseline(week, table);
    week.appliedPurchaseTransactionKeys.push_back(key);
    RebuildPurchaseProgress(week, table);
    return true;
}

void RebuildPurchaseProgress(Week& week, const Table& table) {
    // Purchases need no order, so their number is enough. Without a baseline this changes nothing.
    StartFrom(week.purchaseMissionBaseline, int(week.appliedPurchaseTransactionKeys.size()), week, table);
}

// ---- a week from before the server

bool IsSameLegacyWeek(const Week& legacy, const DateTime& startUtc) {
    const std::optional<DateTime> start = ParseCycleStart(legacy.cycleStartDateStr);
    // Compares the calendar weeks, not the exact starts, and takes only a save that was never tied
    // to a server's instance.
    return legacy.sorvanInstanceId.empty() && start &&
           WeeklyObjectivesManager::GetStartOfWeekUtc(*start) == WeeklyObjectivesManager::GetStartOfWeekUtc(startUtc);
}

bool HasEligibleLegacySave(const std::optional<Week>& legacy, const DateTime& startUtc) {
    return legacy && IsSameLegacyWeek(*legacy, startUtc);
}

bool ConfigurationsEquivalent(const Table& legacy, const Table& current) {
    // Only what progress and rewards depend on is compared; a difference in isActive, say, doesn't
    // matter.
    return legacy.days == current.days && legacy.milestones == current.milestones;
}

void MergeLegacyProgress(Week& target, const Week& legacy, const Table& table, bool preserveExistingWinRows) {
    MergeTotals(target, legacy);
    AddMissing(target.loginDates, WithoutEmpty(legacy.loginDates));
    // Each record is a copy, because a streak's progress may be replaced before merging. Its claim
    // is still taken over in that case.
    for (MissionProgressData record : legacy.missionProgress) {
        const Mission* mission = MissionOf(table, record);
        if (!mission) continue;
        const MissionProgressData* existing = Matching(target.missionProgress, record);
        if (existing && preserveExistingWinRows && IsStreak(*mission))
            record.currentProgress = existing->currentProgress;
        TakeLarger(GetOrCreateProgress(target, record.dayIndex, record.missionIndex), record);
    }
    // Has to follow the merge. Say one receipt on a baseline of 0 gave 1 and the old save brings
    // 4: the baseline moves to 3, and the next rebuild ends at 4 again instead of 1.
    PreserveRebuildableProgress(target, table);
    // Last, as claims taken from the old save may be worth more tokens than either total shows.
    ReconcileTokens(target, table);
}

// ---- what a week owes

std::optional<WeeklyPendingReward> CaptureUnclaimed(
    const std::string& instanceId, const Week& week, const Table& table) {
    WeeklyPendingReward reward;
    reward.Add(GetUnclaimedRewards(week, table));
    // A week that owes nothing leaves no entry.
    if (instanceId.empty() || reward.IsEmpty()) return std::nullopt;
    // The instance serves as the reward's ID, by which RewardsEquivalent finds it again.
    reward.id = instanceId;
    reward.cycleStartUtc = ParseCycleStart(week.cycleStartDateStr).value_or(DateTime());
    reward.participationCount = week.participationCount;
    reward.totalTokens = week.totalTokens;
    reward.maxMilestone = GetMaxMilestone(table, week.totalTokens);
    return reward;
}

bool RewardsEquivalent(
    const std::vector<WeeklyPendingReward>& expected, const std::vector<WeeklyPendingReward>& actual) {
    const auto facts = [](const WeeklyPendingReward& reward) {
        return std::tuple(EventReward(reward), reward.participationCount, reward.totalTokens, reward.maxMilestone,
            reward.delivery, reward.deliveryToken, UtcSecond(reward.cycleStartUtc));
    };
    // The order of the lists doesn't matter. As both have the same size and each expected ID is
    // unique and found, the actual list has no room for an extra entry.
    return expected.size() == actual.size() && std::ranges::all_of(expected, [&](const WeeklyPendingReward& reward) {
        const auto found = std::ranges::find(actual, reward.id, &WeeklyPendingReward::id);
        return !reward.id.empty() && std::ranges::count(expected, reward.id, &WeeklyPendingReward::id) == 1 &&
               found != actual.end() && facts(*found) == facts(reward);
    });
}

}
