#include "liveops/foundation/missions/QuestUI.h"
#include "app/menu/MainMenu.h"
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Preferences.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/Popup.h"
#include "engine/ui/ProgressBar.h"
#include "engine/ui/RectTransform.h"
#include "engine/ui/ScrollView.h"
#include "engine/ui/Texts.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/GameManager.h"
#include "game/flow/SoundManager.h"
#include "game/flow/coins/CoinAnimationUI.h"
#include "liveops/foundation/EventPayment.h"
#include "liveops/foundation/LatePrize.h"
#include "liveops/foundation/missions/QuestManager.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/foundation/ui/PassClaimFloatingReward.h"
#include "liveops/foundation/ui/RewardFlight.h"
#include <algorithm>

TYPE_TABLE(QuestItemUI, Component, FIELD(titleText), FIELD(Slider), FIELD(persantageText), FIELD(rewardText),
    FIELD(rewardText2), FIELD(mainObject), FIELD(claimObject), FIELD(checkObject), METHOD(ClaimOnClick));
TYPE_TABLE(QuestUI, Component, FIELD(rewardUI), FIELD(timerText), FIELD(textClaimed), FIELD(textStreak), FIELD(rows),
    FIELD(sliderClaimed), FIELD(sliderStreak), FIELD(textDescStreak), FIELD(textNext), FIELD(rewardIcon),
    FIELD(lockIcon), FIELD(bonusHand), FIELD(steakRewardNotification), METHOD(ClaimStreak), METHOD(CloseOnClick));
TYPE_TABLE(QuestRewardUI, Component, FIELD(panel), FIELD(things), METHOD(ClaimStreak), METHOD(CloseOnClick));

PerRun<Ref<QuestUI>> QuestUI::instance;

namespace {

constexpr size_t MostRows = 6;                  // that the display has room for; more scroll
constexpr EventRewardKind bonusKinds[] = {
    EventRewardKind::Coins, EventRewardKind::Booster1, EventRewardKind::Booster2, EventRewardKind::Booster3};

const QuestData& Goals() { return QuestManager::instance->currentQuestData.value(); }
const QuestData& Progress() {
    return QuestManager::instance->playerQuestData ? *QuestManager::instance->playerQuestData : Goals();
}
int ClaimedCount() { return int(std::ranges::count_if(Progress().Quests, &Quest::IsClaim)); }
bool AreAllClaimed() { return ClaimedCount() >= int(Goals().Quests.size()); }

// Of each kind only the first reward counts.
EventReward BonusOf(const Streak& streak) {
    const auto first = [&rewards = streak.rewards](QuestRewardType type) {
        const auto found = std::ranges::find(rewards, type, &QuestReward::rewardType);
        return found == rewards.end() ? 0 : std::max(found->rewardAmount, 0);
    };
    return {.coins = first(QuestRewardType::Coin),
        .booster1 = first(QuestRewardType::ExtraSlot),
        .booster2 = first(QuestRewardType::MoveBlockedBucket),
        .booster3 = first(QuestRewardType::FillABucket)};
}

void ShowBonus(const Ref<Object>& row, const char* form) {
    for (int i = row->ChildCount() - 1; i >= 0; i--) row->Child(i)->DestroyNow();
    const EventReward bonus = BonusOf(Goals().Streak);
    for (EventRewardKind kind : bonusKinds) {
        if (bonus.Of(kind) <= 0) continue;
        const Object* thing = Need(LoadAsset<Template>(form)).Create(row);
        Ref(thing->GetInChildren<Image>(true))->sprite = EventRewardIcon(kind);
        Ref(thing->GetInChildren<Label>(true))->SetText(AmountText(kind, bonus.Of(kind)));
    }
}

void ShowCount(const Ref<ProgressBar>& bar, const Ref<Label>& text, int count, int total, float seconds = 0) {
    count = std::min(count, total);             // the publisher may have lowered the goal since
    bar->Set(total > 0 ? float(count) / float(total) : 0, seconds);
    text->SetText(Format("{0}/{1}", count, total));
}

void SetText(const Ref<LocalizedText>& text, int levels, const char* key, const char* keyOfOne = "Win a level") {
    text->variable = levels;
    text->SetKey("UIs", levels == 1 ? keyOfOne : key);
}

void PayCoins(int amount, Object* from) {
    if (amount <= 0) return;
    if (CoinAnimationUI::Instance && from) CoinAnimationUI::Instance->SetStarterAndTargeter(from, nullptr);
    GameManager::instance->AddMoney(amount, true);
}

void Report(ItemIAP item, int amount, Placement placement) {
    if (PuzzleAnalytics::Instance && amount > 0)
        PuzzleAnalytics::Instance->OnItemTransaction(item, amount, item == ItemIAP::Coins, placement, ItemIAP::Coins);
}

int CoinsOf(const Quest& mission) { return mission.rewards.empty() ? 0 : mission.rewards[0].rewardAmount; }

// The claim stands in the same SavesTogether.
void PayMission(int index, const Quest& mission, Object* from) {
    PayCoins(CoinsOf(mission), from);
    if (index < 3) Report(ItemIAP::Coins, CoinsOf(mission), Placement(int(Placement::coin_quest_1) + index));
}

void PayStreak(const Streak& streak, Object* from) {
    const EventReward bonus = BonusOf(streak);
    PayCoins(bonus.coins, from);
    Report(ItemIAP::Coins, bonus.coins, Placement::quest_streak);
    for (int place = 0; place < 3; place++) {
        const int amount = bonus.Of(BoosterRewardKind(place));
        if (amount > 0) EventPayment::Pay(BoosterRewardKind(place), amount);
        Report(ItemIAP(int(ItemIAP::booster_1) + place), amount, Placement::quest_streak);
    }
}

}

bool QuestUI::PayForDay(const QuestData& day) {
    if (!GameManager::instance || !EventPayment::CanPay(BonusOf(day.Streak))) return false;
    if (LatePrize::MustWait(MenuFeature::Missions)) return false;
    Object* card = instance && instance->IsShowingOnMainMenu() ? instance->object : nullptr;
    EventReward paid;
    for (int index = 0; index < int(day.Quests.size()); index++) {
        const Quest& mission = day.Quests[size_t(index)];
        if (!mission.IsDue()) continue;
        PayMission(index, mission, card);
        paid.Add({.coins = CoinsOf(mission)});
    }
    if (day.Streak.IsDue()) {
        PayStreak(day.Streak, card);
        paid.Add(BonusOf(day.Streak));
    }
    LatePrize::Tell(MenuFeature::Missions, Texts::Find("UIs", "Daily missions"), paid);
    return true;
}

// ---- one mission

void QuestItemUI::Initialize(const Quest& mission, const Quest& playerMission) {
    SetText(titleText, mission.levelWinsRequired, "Win {0} levels");
    ShowCount(Slider, persantageText, playerMission.levelWinsAchieved, mission.levelWinsRequired);
    rewardCoin = CoinsOf(mission);
    for (const Ref<Label>& text : {rewardText, rewardText2})
        text->SetText("<sprite=coin 60><space=8>" + ThousandsApart(rewardCoin));

    const bool isClaimed = playerMission.IsClaim,
               isDue = !isClaimed && playerMission.levelWinsAchieved >= mission.levelWinsRequired;
    mainObject->SetActive(!isClaimed && !isDue);
    claimObject->SetActive(isDue);
    checkObject->SetActive(isClaimed);
    Need<Plate>(this).SetStyle(isClaimed ? "row.done" : isDue ? "row.own" : "row");
    Need<Plate>(Slider->object->Find("Fill")).SetStyle(isClaimed ? "bar.done" : "bar.reward");
    Need<Label>(titleText).look.color = Styles::Colour(isClaimed ? "soft" : "ink");
}

void QuestItemUI::ClaimOnClick() {
    {
        SavesTogether saves;                    // the claim, its coins and their report, or nothing
        if (!QuestManager::instance->ClaimQuest(index)) return;
        PayMission(index, Goals().Quests[size_t(index)], rewardText2->object);
    }
    QuestUI::instance->ShowAfterClaim();
    UiMoves::Hop(checkObject);
}

// ---- the card

bool QuestUI::IsShowingOnMainMenu() const { return object->IsActive() || rewardUI->object->IsActive(); }

bool QuestUI::WantsToOpenOnMainMenu() const {
    QuestManager* quests = QuestManager::instance;
    return quests && !quests->IsLockedByLevel() && quests->IsQuestActive() && quests->ClaimableCount() > 0;
}

void QuestUI::CheckOnMainMenu() { MainMenu::instance->OpenAutoQuest(); }

void QuestUI::Show() { Need<Popup>(this).Open(); }
void QuestUI::CloseOnClick() { Need<Popup>(this).Close(); }

void QuestUI::OnEnable() {
    if (!QuestManager::instance || !QuestManager::instance->currentQuestData) return;
    steakRewardNotification->SetActive(false);
    InitializeTexts();
    ScrollToClaim();
    UpdateTimerText(false);
}

void QuestUI::OnDisable() { Tweens::Kill(this, true); }

// As high as its rows. Of too many the last one in view is cut in half, which tells that there are more.
static void FitList(Object* rows, size_t count) {
    RectTransform* list = RectTransform::Of(rows);
    list->LayOut();
    const float inView = count > MostRows ? (MostRows - 0.5f) / float(count) : 1;
    RectTransform* view = RectTransform::Of(rows->Parent());
    view->SetHeight(list->Size().y * inView);
    view->LayOut();                             // the list hangs at its top, from where it is scrolled
}

void QuestUI::InitializeTexts() {
    const std::vector<Quest>& missions = Goals().Quests;
    const std::vector<Quest>& own = Progress().Quests;
    while (questItemUIs.size() < missions.size()) {
        const Ref row = Need(LoadAsset<Template>("Menu/MissionRow")).CreateAs<QuestItemUI>(rows);
        row->index = int(questItemUIs.size());
        row->object->name = Format("Mission{0}", row->index + 1);
        questItemUIs.push_back(row);
    }
    for (size_t i = 0; i < std::min(questItemUIs.size(), missions.size()); i++)
        questItemUIs[i]->Initialize(missions[i], i < own.size() ? own[i] : missions[i]);
    FitList(rows, missions.size());
}

void QuestUI::ScrollToClaim() {
    const Ref list = rows->GetInParents<ScrollView>();
    list->SetVerticalPosition(1);
    const auto due = std::ranges::find_if(
        questItemUIs, [](const Ref<QuestItemUI>& row) { return row->claimObject->IsActiveSelf(); });
    if (due != questItemUIs.end()) list->Show(RectTransform::Of((*due)->object));
}

void QuestUI::UpdateTimerText(bool byTimer) {
    timerText->SetText("<sprite=clock 38><space=10>" + QuestManager::FormatTimer(QuestManager::instance->questTimer));
    if (!byTimer) ShowBars();
}

void QuestUI::UpdateQuest() {
    afterClaim.Stop();
    Tweens::Kill(this, true);
    InitializeTexts();
    ShowBars();
    if (rewardUI->object->IsActive()) rewardUI->CloseOnClick();     // that was yesterday's
}

void QuestUI::ShowBars() {
    const Streak& streak = Progress().Streak;
    const bool isOpen = AreAllClaimed();
    ShowCount(sliderClaimed, textClaimed, ClaimedCount(), int(Goals().Quests.size()));
    ShowCount(sliderStreak, textStreak, streak.levelWinsAchieved, Goals().Streak.levelWinsRequired);
    SetText(textDescStreak, Goals().Streak.levelWinsRequired, "Win {0} levels in a row");
    SetText(textNext, Goals().Streak.levelWinsRequired, "Then win {0} levels in a row for the gift",
        "Then win a level for the gift");
    sliderClaimed->object->Parent()->SetActive(!isOpen);
    sliderStreak->object->Parent()->SetActive(isOpen);
    lockIcon->SetActive(!isOpen);
    lockIcon->SetLocalPosition(Vector3(0));
    lockIcon->SetLocalEuler(Vector3(0));
    rewardIcon->SetActive(!streak.IsClaim);
    ShowHand(isOpen && streak.IsCompleted() && !streak.IsClaim);
}

void QuestUI::ShowHand(bool isShown) {
    Tweens::Kill(bonusHand);
    bonusHand->SetActive(isShown);
    bonusHand->SetLocalPosition(Vector3(0));
    bonusHand->SetLocalEuler(Vector3(0));
    if (!isShown) return;
    Sequence& tap = Tweens::NewSequence();
    tap.Append(Tweens::LocalMove(bonusHand, {20, 30, 0}, 1).SetEase(Ease::InQuad));
    tap.Join(Tweens::LocalRotate(bonusHand, {0, 0, -15}, 1).SetEase(Ease::InQuad));
    tap.Append(Tweens::LocalMove(bonusHand, Vector3(0), 0.5f).SetEase(Ease::OutQuart));
    tap.Join(Tweens::LocalRotate(bonusHand, Vector3(0), 0.5f).SetEase(Ease::OutQuart));
    tap.SetLoops(-1).SetTarget(bonusHand);
}

void QuestUI::ShowAfterClaim() {
    InitializeTexts();
    MainMenu::instance->QuestTimerUpdate();
    afterClaim.Stop();
    afterClaim = OnClaimLastOne();
}

// Once the coins have landed the bar moves on; after the last mission the padlock falls off the gift.
Routine QuestUI::OnClaimLastOne() {
    co_await Seconds(1.3f);
    ShowCount(sliderClaimed, textClaimed, ClaimedCount(), int(Goals().Quests.size()), 0.5f);
    co_await Seconds(0.5f);
    if (!AreAllClaimed()) co_return;
    SoundManager::Play("Unlock");
    Sequence& fall = Tweens::NewSequence();
    fall.Append(Tweens::LocalJump(lockIcon, {100, 0, 0}, 100, 1, 0.5f).SetEase(Ease::Linear));
    fall.Join(Tweens::LocalRotate(lockIcon, {0, 0, -90}, 0.5f));
    fall.Append(Tweens::LocalMoveY(lockIcon, -1600, 1).SetEase(Ease::Linear)).SetTarget(this);
    co_await Finished(fall);
    ShowBars();
}

void QuestUI::ClaimStreak() {
    const Streak& streak = Progress().Streak;
    if (!streak.IsCompleted()) return ShowPreview();
    if (streak.IsClaim) return Shake(0.5f, 0);
    CloseOnClick();
    Need<Popup>(rewardUI).Open();
}

void QuestUI::ShowPreview() {
    Object* balloon = steakRewardNotification;
    Tweens::Kill(balloon);
    balloon->SetActive(true);
    ShowBonus(balloon->Find("Things"), "UI/Thing");
    balloon->SetLocalScale(0);
    Sequence& show = Tweens::NewSequence();
    show.Append(Tweens::Scale(balloon, 1, 0.1f).SetEase(Ease::Linear)).AppendInterval(2);
    show.Append(Tweens::Scale(balloon, 0, 0.1f)).SetTarget(balloon).OnComplete([balloon] {
        balloon->SetActive(false);
    });
}

void QuestUI::ShakeReward() { Shake(1, 1); }

void QuestUI::Shake(float seconds, float delay) {
    Object* gift = rewardIcon->Parent();
    Tweens::Kill(gift, true);
    Tweens::ShakePosition(gift, seconds, {10, 10, 0}, 20).SetDelay(delay);
}

// ---- the bonus

void QuestRewardUI::OnEnable() {
    if (QuestManager::instance && QuestManager::instance->currentQuestData) ShowBonus(things, "Menu/BonusThing");
}

void QuestRewardUI::CloseOnClick() {
    Need<Popup>(this).Close();
    panel->Show();
}

void QuestRewardUI::ClaimStreak() {
    if (GameManager::instance->IsQaReplayActive()) return;
    Need<Popup>(this).Close();
    const EventReward bonus = BonusOf(Goals().Streak);
    PaidCoins paid;
    {
        SavesTogether saves;                    // the claim, all that it brings and the reports, or nothing
        if (!QuestManager::instance->ClaimStreak()) return;
        PayStreak(Goals().Streak, nullptr);
    }
    int next = 0;
    for (EventRewardKind kind : bonusKinds) {
        if (bonus.Of(kind) <= 0 || next == things->ChildCount()) continue;
        Object* thing = things->Child(next++);
        GlimraPass::PassClaimFloatingReward::Instance->ShowFloatingRewardFromSource(RectTransform::Of(thing));
        RewardFlight::Fly(kind, bonus.Of(kind), thing);
    }
    paid.CountAsTheyLand();
    MainMenu::instance->QuestTimerUpdate();
}
