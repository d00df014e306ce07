/*
 * Builds a grid of closed boxes, pays out the one that is tapped and lets the reward fly when the
 * panel closes. Open deals the boxes and fades the grid in. A box's OnClick pays and records the
 * prize at once, then passes it to OnRewardChosen, which locks the grid and brings up the result
 * card. Close fades everything out and starts the flight from lastReward and lastRewardAmount. The
 * panel's own tweens have it as their target, so Tweens::Kill(this) clears what an earlier stage
 * left waiting.
 */
#include "liveops/foundation/daily_bonus/DailyBonusMainPanel.h"
#include "app/services/analytics/LiveOpsRecords.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/input/Input.h"
#include "engine/platform/Haptics.h"
#include "engine/platform/Preferences.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/ui/Button.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/BusSystem.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/foundation/daily_bonus/DailyBonusButton.h"
#include "liveops/foundation/daily_bonus/DailyBonusConfig.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include <algorithm>

TYPE_TABLE(DailyBonusRewardCell, Component, FIELD(tub), FIELD(lid), FIELD(selectedReward), FIELD(rewardText),
    FIELD(darkenImg), FIELD(frame), FIELD(particles), METHOD(OnClick));
TYPE_TABLE(DailyBonusMainPanel, Component, FIELD(group), FIELD(rewardGroup), FIELD(segmentParent), FIELD(rewardIcon),
    FIELD(rewardText), FIELD(particles), FIELD(balloonBtn), METHOD(Close));

namespace {

constexpr int MostCards = 12;                   // that the display has room for
constexpr double FlightSeconds = 1.25;          // until the last piece of a reward has landed

// By RewardTypes.
struct Kind {
    std::string_view prefix;
    const char* reportedAs;
    uint32_t sparks;
};
// The order must be that of RewardTypes: SetReward turns the position in this table into the type,
// and the other functions use the type as an index here.
constexpr Kind kinds[] = {{"l", "infinite_lives", 0xFF5A73},  // the old name; its boxes say minutes, too
    {"il", "infinite_lives", 0xFF5A73}, {"c", "coins", 0xFFC233}, {"b1", "booster1", 0x6DBBFF},
    {"b2", "booster2", 0x6DBBFF}, {"b3", "booster3", 0x6DBBFF}};

// The boosters must stay last in RewardTypes and in sequence, as KindOf also takes their distance
// from Booster1 as the booster's number.
bool IsBooster(RewardTypes type) { return type >= RewardTypes::Booster1; }
EventRewardKind KindOf(RewardTypes type) {
    if (IsBooster(type)) return BoosterRewardKind(int(type) - int(RewardTypes::Booster1));
    return type == RewardTypes::Coin ? EventRewardKind::Coins : EventRewardKind::EndlessLives;
}

// So "b1_1" reads "x1", "c_50" reads "50" and "l_30" reads "30 min", with the last word taken from
// the texts.
std::string TextOf(RewardTypes type, const std::string& amount) {
    if (IsBooster(type)) return "x" + amount;
    return type == RewardTypes::Coin ? amount : amount + " " + Texts::Find("DailyBonus", "min", "min");
}

void Sparkle(const Ref<Particles>& particles, RewardTypes type) {
    particles->color = Color::Hex(kinds[int(type)].sparks);
    particles->Restart();
}

// Needs a GameManager. The count is read at the time of the call: Open reports the picks before
// this one, while OnClick, which marks the pick first, includes it.
PuzzleAnalytics::LOGeneral GeneralContext() {
    return {.gameLevel = GameManager::instance->level, .participationCount = DailyBonusConfig::ParticipateCount()};
}

}

// ---- one box

bool DailyBonusRewardCell::SetReward(DailyBonusMainPanel* panel, const std::string& code) {
    const std::vector<std::string> parts = Split(code, "_");
    // A code with fewer than two parts is treated like an unknown prefix, so parts[1] is there for
    // the lines below.
    const Kind* kind =
        parts.size() < 2 ? std::end(kinds) : std::ranges::find(kinds, std::string_view(parts[0]), &Kind::prefix);
    if (kind == std::end(kinds)) {
        LogError("Incoming reward text is wrong! value: {0}", code);
        return false;
    }
    // An unreadable or negative amount doesn't cost the box its place: it stays in the grid with
    // an amount of 0, for which Grant pays nothing.
    if (!TryParseInt(parts[1], rewardAmount) || rewardAmount < 0) {
        LogError("Incoming amount is wrong! value: {0}", code);
        rewardAmount = 0;
    }
    mainPanel = panel;
    rewardType = RewardTypes(kind - kinds);
    selectedReward->sprite = EventRewardIcon(KindOf(rewardType));
    rewardText->SetText(TextOf(rewardType, parts[1]));
    return true;
}

void DailyBonusRewardCell::OnClick() {
    // The day's mark is set within the first click, so another click on this or a different box
    // pays nothing more.
    if (DailyBonusConfig::IsTodayPrizeTaken()) return;
    {
        SavesTogether saves;                    // the prize, the day's mark and the report, or nothing
        Grant();
        DailyBonusConfig::PrizeTaken();
        if (PuzzleAnalytics::Instance)
            PuzzleAnalytics::Instance->LiveOps_ItemTransaction(DailyBonusConfig::LIVE_OPS_NAME, GeneralContext(), 0,
                kinds[int(rewardType)].reportedAs, "in", rewardAmount);
    }
    Reveal();
    frame->SetActive(true);
    Sparkle(particles, rewardType);
    Haptics::Play(Haptic::Light);
    SoundManager::Play("Unlock");
    mainPanel->OnRewardChosen(this, rewardType, rewardText->text, rewardAmount);
}

void DailyBonusRewardCell::Grant() const {
    if (rewardAmount > 0) EventPayment::Pay(KindOf(rewardType), rewardAmount);
}

void DailyBonusRewardCell::Reveal() {
    Object* reward = selectedReward->object;
    // The picked box opens in OnClick and is met again when the whole grid is revealed; this keeps
    // it from hopping twice.
    if (reward->IsActiveSelf()) return;
    reward->SetActive(true);
    rewardText->object->SetActive(true);
    Tweens::LocalMoveY(lid->object, 100, 0.5f).SetRelative().SetEase(Ease::OutBack);
    UiMoves::Fade(lid, 0, 0.25f).SetDelay(0.25f);

    const float rest = reward->LocalPosition().y;
    reward->SetLocalScale(0.8f);
    Sequence& hop = Tweens::NewSequence();
    hop.Append(Tweens::LocalMoveY(reward, rest + 130, 0.3f));
    // At the top of the hop the reward moves before darkenImg among the siblings, so it comes down
    // behind that plate and what is drawn after it.
    hop.AppendCallback([this, reward] { reward->SetSiblingIndex(darkenImg->object->SiblingIndex() - 1); });
    hop.Append(Tweens::LocalMoveY(reward, rest, 0.3f).SetEase(Ease::InQuad));
    // The target is the reward and not the panel, so a Tweens::Kill on the panel doesn't stop a
    // hop halfway.
    hop.Join(Tweens::Scale(reward, 1, 0.3f).SetEase(Ease::InCubic)).SetTarget(reward);
}

void DailyBonusRewardCell::Darken() { UiMoves::Fade(darkenImg, 0.6f, 0.5f).SetEase(Ease::InCubic); }
void DailyBonusRewardCell::DisableInteraction() { Need<Button>(this).interactable = false; }

// ---- the grid

bool DailyBonusMainPanel::HasPendingAutomaticPresentation() const {
    return balloonBtn && balloonBtn->HasPendingAutomaticPresentation();
}

void DailyBonusMainPanel::Open(PuzzleAnalytics::ImpressionTrigger trigger) {
    if (PuzzleAnalytics::Instance)
        PuzzleAnalytics::Instance->LiveOps_Impressions(DailyBonusConfig::LIVE_OPS_NAME, GeneralContext(), {}, {},
            {.coinBalance = PuzzleAnalytics::Coins()}, trigger);
    // If the last Close is still fading, its end would switch the panel off again under the new
    // grid.
    Tweens::Kill(this);
    object->SetActive(true);
    rewardGroup->object->SetActive(false);
    SetSegments();
    group->alpha = 0;
    group->interactable = false;                // a tap that was meant for the menu picks no box unseen
    // An automatic opening stays unseen for a second, one after a tap appears at once.
    Appear(trigger == PuzzleAnalytics::ImpressionTrigger::Automatic ? 1 : 0);
}

// Beside its fade.
void DailyBonusMainPanel::PopUp(Object* card, float delay) {
    if (!card) return;
    card->SetLocalScale(0.8f);
    Tweens::Scale(card, 1, 0.3f).SetEase(Ease::OutBack).SetDelay(delay).SetTarget(this);
}

void DailyBonusMainPanel::Appear(float delay) {
    isAwaited = delay > 0;
    PopUp(object->Find("Card"), delay);
    // OnStart comes after the delay, so sound and touch begin together with the fade and not when
    // the panel is opened.
    UiMoves::Fade(group, 1, 0.5f).SetEase(Ease::OutExpo).SetDelay(delay).SetTarget(this).OnStart([this] {
        isAwaited = false;
        group->interactable = true;
        SoundManager::Play("Popup");
    });
}

// It holds the menu's touches already. Who taps needn't wait, and sees at once why nothing else answers.
void DailyBonusMainPanel::OnFrame() {
    if (!isAwaited || !Input::PointerWentDown()) return;
    // The delayed tweens have to go first, or they would start later on top of the new ones and
    // play the sound again.
    Tweens::Kill(this);
    Appear(0);
}

void DailyBonusMainPanel::SetSegments() {
    static constexpr const char* colours[] = {
        "red", "orange", "yellow", "green", "lightblue", "blue", "purple", "pink", "lime"};
    const DailyBonusConfig* config = DailyBonusConfig::InUse();
    // The exchange empties the member before the old boxes are destroyed, so it doesn't hold dead
    // ones while the new grid is built.
    for (DailyBonusRewardCell* cell : std::exchange(cells, {})) cell->object->DestroyNow();
    for (const std::string& code : config->Deal()) {
        // Only accepted boxes count. With a gridSize of 6 and one bad code among the first six,
        // the seventh fills the gap; codes beyond the limit stay unused.
        if (int(cells.size()) >= std::min(config->gridSize, MostCards)) break;
        const Ref cell = Need(LoadAsset<Template>("Menu/BonusBox")).CreateAs<DailyBonusRewardCell>(segmentParent);
        if (!cell->SetReward(this, code)) {
            cell->object->DestroyNow();
            continue;
        }
        // There are nine colours, so a tenth box is red again.
        const std::string colour = colours[cells.size() % std::size(colours)];
        cell->tub->sprite = LoadAsset<Sprite>("box-" + colour);
        cell->lid->sprite = LoadAsset<Sprite>("box-lid-" + colour);
        cells.push_back(cell);
        cell->object->name = "Box" + std::to_string(cells.size());
    }
}

void DailyBonusMainPanel::OnRewardChosen(
    DailyBonusRewardCell* cell, RewardTypes rewardType, const std::string& amountText, int amount) {
    lastReward = rewardType;
    lastRewardAmount = amount;
    // The prize is in the balance already. With 150 coins after a win of 50, the display goes back
    // to 100.
    if (rewardType == RewardTypes::Coin)
        BusSystem::OnCoinSimulate(GameManager::instance->money - amount);  // until they fly
    for (DailyBonusRewardCell* each : cells) {
        each->DisableInteraction();
        if (each != cell) each->Darken();
    }
    const bool revealsAll = DailyBonusConfig::InUse()->isRevealAll;
    // The other boxes open after one second and the result card follows after two. Closing the
    // panel earlier cancels this call, as the panel is its target.
    if (revealsAll)
        Tweens::DelayedCall(1,
            [this] {
                for (DailyBonusRewardCell* each : cells) each->Reveal();
            })
            .SetUnscaled()
            .SetTarget(this);

    rewardIcon->sprite = EventRewardIcon(KindOf(rewardType));
    rewardText->SetText(rewardType == RewardTypes::Coin ? "+" + amountText : amountText);
    rewardGroup->alpha = 0;
    rewardGroup->interactable = false;          // a double tap on its box doesn't close it unseen
    PopUp(rewardGroup->object, revealsAll ? 2 : 0);
    UiMoves::Fade(rewardGroup, 1, 0.5f)
        .SetEase(Ease::OutExpo)
        .SetDelay(revealsAll ? 2 : 0)
        .SetTarget(this)
        .OnStart([this] {
            // The card is switched on only when its fade starts, so it doesn't lie over the boxes
            // while they open.
            rewardGroup->object->SetActive(true);
            Sparkle(particles, lastReward);
            SoundManager::Play("Success");
        })
        .OnComplete([this] { rewardGroup->interactable = true; });
    // Today's prize is now taken, so this hides the button at once instead of at its next tick.
    balloonBtn->RefreshWidgetState();
}

void DailyBonusMainPanel::Close() {
    Tweens::Kill(this);
    group->interactable = false;
    SoundManager::Play("Popup");
    UiMoves::Fade(group, 0, 0.5f).SetEase(Ease::OutExpo).SetTarget(this).OnComplete([this] {
        object->SetActive(false);
    });
    FlyReward();                                // it pops out while the card fades, and leaves once that has gone
}

void DailyBonusMainPanel::FlyReward() {
    // Taking the amount out makes a second Close fly nothing; a panel closed without a pick has 0
    // here and stops below.
    const int amount = std::exchange(lastRewardAmount, 0);
    if (amount < 1) return;
    // The flight outlasts the half second of the fade, so this time keeps the feature reported as
    // showing after the panel has been switched off.
    flightEndsAt = Time::UnscaledNow() + FlightSeconds;
    PaidCoins paid(lastReward == RewardTypes::Coin ? amount : 0);
    RewardFlight::Fly(KindOf(lastReward), amount, segmentParent);
    paid.CountAsTheyLand();
}

// Unlike IsShowingOnMainMenu, this is false while an automatic opening still waits at alpha 0.
bool DailyBonusMainPanel::IsSeenOnMainMenu() const { return (IsOpen() && group->alpha > 0) || IsRewardFlying(); }

// Popups that open by themselves wait for it: it would fly over them.
bool DailyBonusMainPanel::IsRewardFlying() const { return Time::UnscaledNow() < flightEndsAt; }
