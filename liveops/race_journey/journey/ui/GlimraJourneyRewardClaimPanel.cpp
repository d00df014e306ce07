#include "liveops/race_journey/journey/ui/GlimraJourneyRewardClaimPanel.h"
#include "app/menu/MainMenu.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Texts.h"
#include "game/flow/coins/CoinPanel.h"
#include "game/flow/coins/CoinPanelPolishBinder.h"
#include "liveops/foundation/ui/GiftBox.h"
#include "liveops/race_journey/journey/GlimraJourneyLocalization.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"

TYPE_TABLE(GlimraJourney::GlimraJourneyRewardClaimPanel, Panel);

namespace GlimraJourney {

using Words = GlimraJourneyLocalization;

static AmountStyle Amounts() {
    return {.coinPrefix = "+", .lifePrefix = "+", .boosterPrefix = "+", .minuteUnit = Words::MinuteUnit()};
}

static int& RowOf(EventReward& reward, std::string_view boosterType) {
    const auto names = [boosterType](std::initializer_list<std::string_view> words) {
        return std::ranges::any_of(
            words, [&](std::string_view word) { return ContainsIgnoringCase(boosterType, word); });
    };
    if (names({"slot", "booster1", "extra"})) return reward.booster1;
    if (names({"move", "block", "booster2"})) return reward.booster2;
    if (names({"fill", "bucket", "booster3"})) return reward.booster3;
    return names({"live", "heart"}) ? reward.lifeMinutes : reward.booster1;
}

void GlimraJourneyRewardClaimPanel::OnWake() {
    Need<GiftBox>(this).onClaim.Add(this, &GlimraJourneyRewardClaimPanel::OnClaimClicked);
    Texts::onChanged->Add(this, &GlimraJourneyRewardClaimPanel::OnLanguageChanged);
}

void GlimraJourneyRewardClaimPanel::Open(
    int coins, std::string_view boosterType, int boosterAmount, Callback<void()> onCompleted, bool isColdRecovery) {
    EventReward won{.coins = coins};
    if (!boosterType.empty()) RowOf(won, boosterType) = boosterAmount;
    OpenRewards(won, std::move(onCompleted), isColdRecovery);
}

void GlimraJourneyRewardClaimPanel::OpenRewards(
    const EventReward& newReward, Callback<void()> onCompleted, bool isColdRecovery) {
    const GlimraJourneyData& data = Journey().currentData;
    displayedStageNumber = (data.miniGameState ? data.miniGameState->stageIndex : data.currentStageIndex) + 1;
    reward = newReward;
    OnClaimCompleted = std::move(onCompleted);
    Active(true);
    Need<GiftBox>(this).Open(reward, Amounts(), !isColdRecovery);
    ApplyTexts();
}

void GlimraJourneyRewardClaimPanel::ApplyTexts() {
    Need<GiftBox>(this).SetTexts(Words::GetString(Words::KeyAmazing, "Awesome!"),
        Words::GetString(Words::StageCompleteKey(Words::ClampStageNumber(displayedStageNumber))));
}

void GlimraJourneyRewardClaimPanel::OnLanguageChanged() {
    ApplyTexts();
    if (Need<GiftBox>(this).CanBeClaimed()) Need<GiftBox>(this).SetReward(reward, Amounts());
}

void GlimraJourneyRewardClaimPanel::OnClaimClicked() {
    Need<GiftBox>(this).FloatAway([this] { Claim(); });
}

void GlimraJourneyRewardClaimPanel::Claim() {
    Journey().ClaimMiniGameReward();
    if (MainMenu::instance && MainMenu::instance->coinPanel) MainMenu::instance->coinPanel->UpdateCoinText();
    CoinPanelPolishBinder::RefreshAllFromGameManagerInstant();
    Close();
    if (const Callback<void()> next = std::exchange(OnClaimCompleted, nullptr)) next();
}

}
