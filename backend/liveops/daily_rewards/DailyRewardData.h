// The streak and the reward tracks of one container, as the server last told them.
#pragma once
#include "backend/core/Records.h"
#include "sdk/util/Result.h"
#include <map>
#include <memory>
#include <optional>

namespace Nakama::DailyRewards {

enum class DailyRewardError { Success, NotReady, Cancelled, RequestFailed, InvalidArgument };
enum class DailyRewardStreakStatus { NotStarted, Running, Stopped };  // the first only for what this build doesn't know
enum class DailyRewardTrackGoalStatus { NotReached, Unclaimed, Claimed };

template <class T> using Outcome = Result<T, DailyRewardError>;
using Amounts = std::map<std::string, int>;

using CycleTiming = TimingData;  // of a reward day

struct DailyRewardStreakData {
    DailyRewardStreakStatus status = DailyRewardStreakStatus::NotStarted;
    int streakLength = 0;
    std::optional<CycleTiming> currentCycleTiming;
};

struct DailyRewardTrackGoal {
    DailyRewardTrackGoalStatus status = DailyRewardTrackGoalStatus::NotReached;
    int stepNum = 0;
    Amounts rewards;
    bool IsClaimed() const { return status == DailyRewardTrackGoalStatus::Claimed; }
};

struct DailyRewardTrack {
    std::string trackId;
    int currentStep = 0;
    std::vector<DailyRewardTrackGoal> steps;
    int participationCount = 0;

    const DailyRewardTrackGoal* FindGoal(int stepNum) const;  // or none
    bool IsComplete() const;  // it has steps, and all are claimed
};

struct DailyRewardData {
    std::optional<DailyRewardStreakData> streak;
    std::vector<DailyRewardTrack> tracks;
    const DailyRewardTrack* FindTrack(const std::string& trackId) const;  // or none
    bool ShowsClaimed(const std::string& trackId, int stepNum) const;
};
using DailyRewardDataPtr = std::shared_ptr<const DailyRewardData>;

struct DailyRewardConfig {
    int cycleDurationSecs = 0;
};

// What the server says to an action. A refusal is an answer too, and any answer may lack data.
struct DailyRewardClaimResult {
    bool success = false;
    DailyRewardDataPtr data;
};
using DailyRewardForfeitResult = DailyRewardClaimResult;
using DailyRewardResurrectResult = DailyRewardClaimResult;
struct DailyRewardClaimAllPendingRewardsResult {
    Amounts rewards;
    DailyRewardDataPtr data;
};

// A claim named only its track, and several containers have one of that name.
class AmbiguousContainerException : public InvalidOperationException {
public:
    AmbiguousContainerException(std::string trackId, std::vector<std::string> containerIds);
    const char* TypeName() const override { return "AmbiguousContainerException"; }
    const std::string trackId;
    const std::vector<std::string> containerIds;
};

}
