#include "liveops/tournament/server/RushRewardJournal.h"
#include "engine/base/StoredJson.h"
#include <algorithm>

namespace {
// A token that nobody holds is stored as null.
struct StoredRushToken {
    static std::string ReadJson(const JsonValue& json) {
        return FromStoredJson<std::optional<std::string>>(json).value_or("");
    }
    static JsonValue WriteJson(const std::string& token) { return token.empty() ? JsonValue() : JsonValue(token); }
};
}

RECORD_TABLE(GlimraRush::RushPendingReward, FIELD_AS(containerId, "ContainerId"), FIELD_AS(cycleId, "CycleId"),
    FIELD_AS(milestoneId, "MilestoneId"), FIELD_AS(kind, "Kind"), FIELD_AS(leaderboardRank, "LeaderboardRank"),
    FIELD_AS(amounts.coins, "Coins"), FIELD_AS(amounts.booster1, "ExtraSlot"),
    FIELD_AS(amounts.booster2, "MoveBlocked"), FIELD_AS(amounts.booster3, "FillBucket"),
    FIELD_AS(amounts.lifeMinutes, "EndlessMinutes"), FIELD_AS(sdkClaimed, "SdkClaimed"),
    FIELD_AS(serverClaimNeedsReview, "ServerClaimNeedsReview"), FIELD_AS(delivery, "Delivery"),
    FIELD_WITH(deliveryToken, "DeliveryToken", StoredRushToken));
TYPE_TABLE(GlimraRush::GlimraRushRewardStorage, Nakama::StorageObject, FIELD_AS(schemaVersion, "SchemaVersion"),
    FIELD_AS(environment, "Environment"), FIELD_AS(userId, "UserId"), FIELD_AS(rewards, "Rewards"),
    FIELD_AS(settled.byCycle, "Settled"));

namespace GlimraRush {

using Zubrik::LiveOpsRewards::LiveOpsRewardDelivery;
using enum Zubrik::LiveOpsRewards::LiveOpsRewardDeliveryState;

const RewardName* FindRewardName(const std::string& name) {
    for (const RewardName& known : RewardNames)
        if (name == known.name) return &known;
    return nullptr;
}

bool HasNegativeAmount(const EventReward& reward) {
    return std::ranges::any_of(RewardNames, [&](const RewardName& kind) { return reward.*kind.amount < 0; });
}

// ---- one record

static bool IsGuid(const std::string& text) {
    const auto fits = [&](std::string_view form) {
        return std::ranges::equal(form, text, [](char wanted, char found) {
            return wanted == '#' ? std::isxdigit(uint8_t(found)) != 0 : wanted == found;
        });
    };
    const std::string grouped = "########-####-####-####-############";
    return fits(grouped) || fits(std::string(32, '#')) || fits("{" + grouped + "}") || fits("(" + grouped + ")") ||
           fits("{0x########,0x####,0x####,{0x##,0x##,0x##,0x##,0x##,0x##,0x##,0x##}}");
}

RushPendingReward RushPendingReward::Create(
    const std::string& containerId, int cycleId, int milestoneId, const RewardsByName& rewards) {
    RushPendingReward record;
    record.containerId = containerId;
    record.cycleId = cycleId;
    record.milestoneId = milestoneId;
    for (const auto& [name, amount] : rewards) {
        if (amount < 0) throw InvalidOperationException("Negative milestone reward.");
        const RewardName* known = FindRewardName(name);
        if (!known) throw InvalidOperationException("Unsupported reward: " + name);
        record.amounts.*known->amount = amount;
    }
    Validate(record);
    return record;
}

RushPendingReward RushPendingReward::AnySettled() {
    RushPendingReward record;
    record.sdkClaimed = true;
    record.delivery = Delivered;
    return record;
}

void RushPendingReward::Validate(const RushPendingReward& record) {
    const bool isNamed = IsGuid(record.containerId) && record.cycleId >= 0 && record.milestoneId >= 1 &&
                         (record.IsLeaderboard() ? record.leaderboardRank >= 1 : record.kind == MilestoneKind);
    const bool isStateSound =
        record.delivery >= Pending && record.delivery <= NeedsReview &&
        (record.IsPending() ? record.deliveryToken.empty() : !record.deliveryToken.empty() && record.IsOwedLocally());
    const bool isReviewSound = !record.serverClaimNeedsReview ||
                               (record.IsLeaderboard() && !record.sdkClaimed && record.delivery >= Delivered);
    if (!isNamed || HasNegativeAmount(record.amounts) || !isStateSound || !isReviewSound)
        throw InvalidOperationException("Invalid pending reward record; automatic delivery blocked.");
}

std::string RushPendingReward::MilestoneIdOf(const std::string& containerId, int cycleId, int milestoneId) {
    return containerId + ":" + std::to_string(cycleId) + ":" + std::to_string(milestoneId);
}
std::string RushPendingReward::LeaderboardIdOf(const std::string& containerId, int cycleId) {
    return containerId + ":" + std::to_string(cycleId) + ":" + LeaderboardKind;
}
std::string RushPendingReward::Id() const {
    return IsLeaderboard() ? LeaderboardIdOf(containerId, cycleId) : MilestoneIdOf(containerId, cycleId, milestoneId);
}

bool RushPendingReward::SameReward(const RushPendingReward& other) const {
    const auto isSame = [&](const RewardName& each) { return amounts.*each.amount == other.amounts.*each.amount; };
    return Id() == other.Id() && kind == other.kind && leaderboardRank == other.leaderboardRank &&
           std::ranges::all_of(RewardNames, isSame);
}

bool RushPendingReward::TryBeginDelivery(const std::string& token) {
    return LiveOpsRewardDelivery::TryBegin(this, token, sdkClaimed);
}
bool RushPendingReward::TryBeginLocalDelivery(const std::string& token) {
    return LiveOpsRewardDelivery::TryBegin(this, token, IsOwedLocally());
}
void RushPendingReward::CompleteDelivery(const std::string& token) { LiveOpsRewardDelivery::Complete(this, token); }

// ---- the copy in the preferences

std::string GlimraRushRewardStorage::ToLocalText() const {
    JsonValue json = ToStoredJson(*this);
    for (size_t i = 0; rewards && i < rewards->size(); i++)
        json.Find("Rewards")->ChangeItems()[i].Set("Delivery", int((*rewards)[i].delivery));
    return json.ToText();
}

GlimraRushRewardStorage GlimraRushRewardStorage::FromLocalText(const std::string& text) {
    return FromStoredJson<GlimraRushRewardStorage>(JsonValue::Parse(text));
}

// ---- what made room

static std::pair<std::string, std::string> SplitId(const std::string& id) {
    const size_t colon = id.rfind(':');
    return {id.substr(0, colon), id.substr(colon + 1)};
}

bool RushSettledRewards::Has(const std::string& id) const {
    const auto [cycle, last] = SplitId(id);
    const auto found = byCycle.find(cycle);
    return found != byCycle.end() && found->second.contains(last);
}
void RushSettledRewards::Add(const std::string& id) {
    const auto [cycle, last] = SplitId(id);
    byCycle[cycle].insert(last);
}
void RushSettledRewards::Add(const RushSettledRewards& others) {
    for (const auto& [cycle, rewards] : others.byCycle) byCycle[cycle].insert(rewards.begin(), rewards.end());
}

static void MakeRoom(std::map<std::string, RushPendingReward>& byId, RushSettledRewards& settled) {
    std::vector<std::pair<int, std::string>> done;
    for (const auto& [id, record] : byId)
        if (record.IsDelivered() && record.sdkClaimed) done.emplace_back(record.cycleId, id);
    std::ranges::sort(done);
    for (const auto& [cycle, id] : done) {
        if (byId.size() <= RushRewardJournal::RecordsAfterMakingRoom) return;
        settled.Add(id);
        byId.erase(id);
    }
}

// ---- the journal

static void MergeInto(RushPendingReward& known, const RushPendingReward& other) {
    if (!known.SameReward(other)) throw InvalidOperationException("Reward payload conflict: " + known.Id());
    known.sdkClaimed |= other.sdkClaimed;
    known.serverClaimNeedsReview = !known.sdkClaimed && (known.serverClaimNeedsReview || other.serverClaimNeedsReview);
    if (!known.deliveryToken.empty() && !other.deliveryToken.empty() && known.deliveryToken != other.deliveryToken) {
        known.delivery = NeedsReview;
        known.deliveryToken = std::min(known.deliveryToken, other.deliveryToken);
        return;
    }
    known.delivery = std::max(known.delivery, other.delivery);
    if (!other.deliveryToken.empty()) known.deliveryToken = other.deliveryToken;
}

RushRewards RushRewardJournal::Merge(
    const std::optional<RushRewards>& first, const std::optional<RushRewards>& second, RushSettledRewards& settled) {
    if (!first || !second)
        throw InvalidOperationException("Missing reward journal; refusing to replace it with empty data.");
    std::map<std::string, RushPendingReward> byId;
    for (const RushRewards* copy : {&*first, &*second})
        for (const RushPendingReward& record : *copy) {
            RushPendingReward::Validate(record);
            if (settled.Has(record.Id())) continue;
            const auto [place, isNew] = byId.try_emplace(record.Id(), record);
            if (!isNew) MergeInto(place->second, record);
        }
    if (byId.size() > MaxRecords) MakeRoom(byId, settled);
    if (byId.size() > MaxRecords) throw InvalidOperationException("Reward journal is full; no records were discarded.");
    RushRewards merged;
    for (auto& [id, record] : byId) merged.push_back(std::move(record));
    return merged;
}

void RushRewardJournal::ValidateScope(
    const GlimraRushRewardStorage& journal, const std::string& environment, const std::string& userId) {
    if (journal.schemaVersion != 1 || journal.environment != environment || journal.userId != userId)
        throw InvalidOperationException("Reward journal schema/account/environment mismatch.");
    RushSettledRewards settled;
    Merge(journal.rewards, RushRewards(), settled);
}

// Unpaid before paid, and among those the given container's before another's.
const RushPendingReward* RushRewardJournal::FindLeaderboardForClaim(
    const RushRewards& rewards, const std::string& containerId, bool includeDeliveredServerPending) {
    const auto order = [&](const RushPendingReward& one) {
        return std::pair(!one.IsPending(), one.containerId != containerId);
    };
    const RushPendingReward* best = nullptr;
    for (const RushPendingReward& record : rewards) {
        const bool isOpen =
            record.IsPending() || (includeDeliveredServerPending && record.IsDelivered() && !record.sdkClaimed);
        if (record.IsLeaderboard() && !record.serverClaimNeedsReview && isOpen &&
            (!best || order(record) < order(*best)))
            best = &record;
    }
    return best;
}

}
