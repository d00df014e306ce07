#include "liveops/season_pass/PassRewardTable.h"

#include "app/startup/remote/RemoteRecords.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "liveops/foundation/ui/EventReward.h"

RECORD_TABLE(GlimraPass::PassRewardEntry, FIELD(type), FIELD(amount));
RECORD_TABLE(GlimraPass::PassTierData, FIELD(tierNumber), FIELD(levelsRequired), FIELD(tokensRequired),
    FIELD(freeRewards), FIELD(premiumRewards));
RECORD_TABLE(GlimraPass::PassRewardTable, FIELD(tiers));
RECORD_TABLE(GlimraPass::PassRewardEntryList, FIELD(rewards));

namespace GlimraPass {

std::optional<EventRewardKind> EventKindOf(PassRewardType type) {
    if (type == PassRewardType::Coin) return EventRewardKind::Coins;
    if (type == PassRewardType::EndlessLives) return EventRewardKind::EndlessLives;
    if (type < PassRewardType::AddSlot || type > PassRewardType::FillABox) return std::nullopt;
    return BoosterRewardKind(int(type) - int(PassRewardType::AddSlot));  // by its place in the booster bar
}

template <class T> static std::optional<T> TryRead(const std::string& json) {
    try {
        return FromJson<T>(json);
    } catch (const FormatException& error) {
        LogError("[GlimraPass] Remote rewards can't be read and are passed over: {0}", error.what());
        return std::nullopt;
    }
}

const PassTierData* PassRewardTable::GetTier(int number) const {
    return number >= 1 && number <= TierCount() ? &tiers[size_t(number - 1)] : nullptr;
}

void PassRewardTable::ApplyRemoteJson(const std::string& json) {
    if (auto table = TryRead<PassRewardTable>(json); table && !table->tiers.empty()) tiers = std::move(table->tiers);
}
void PassRewardTable::ApplyTier1PremiumOverride(const std::string& json) {
    if (tiers.empty()) return;
    if (auto list = TryRead<PassRewardEntryList>(json); list && !list->rewards.empty())
        tiers[0].premiumRewards = std::move(list->rewards);
}
std::string PassRewardTable::ExportToJson() const { return ToJson(*this, true); }

void PassRewardTable::PopulateFromPDF() {
    if (const auto* builtIn = LoadAsset<PassRewardTable>("SeasonPassRewards")) tiers = builtIn->tiers;
}

void PassRewardTable::AddTier(
    int number, int levelsRequired, int tokensRequired, PassRewards free, PassRewards premium) {
    tiers.push_back({number, levelsRequired, tokensRequired, std::move(free), std::move(premium)});
}

void PassConfig::ApplyRemoteConfig(const RemotePassv225& record) {
    unlockLevel = record.unlockLevel;
    firstDuration = record.firstDuration;
    duration = record.duration;
    firstRunStartTimestamp = record.firstRunStartTimestamp;
}

}
