#include "liveops/tournament/ui/GlimraRushLeaderboardRow.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/scene/Time.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Plate.h"
#include "engine/ui/ScrollView.h"
#include "liveops/tournament/GlimraRushManager.h"
#include "liveops/tournament/ui/GlimraRushTexts.h"

TYPE_TABLE(GlimraRush::GlimraRushLeaderboardRow, Component, FIELD(rankText), FIELD(nameText), FIELD(scoreText),
    FIELD(faceText), FIELD(rankMedalImage), FIELD(goldMedalSprite), FIELD(silverMedalSprite), FIELD(bronzeMedalSprite),
    FIELD(rewardButton), FIELD(autoCloseDuration), FIELD(viewportTopThresholdOffset), FIELD(targetScale),
    METHOD(OnRewardButtonClicked));

namespace GlimraRush {

static PerRun<Ref<GlimraRushLeaderboardRow>> openRow;

static EventReward RewardOfRank(int rank) {
    return GlimraRushManager::instance ? GlimraRushManager::instance->CalculateCumulativeReward(rank) : EventReward();
}

// Other players choose their names: with a soft hyphen behind each "<" what looks like a mark is shown as it is
// written.
static std::string WithoutMarks(const std::string& name) { return Replace(name, "<", "<\u00AD"); }

void GlimraRushLeaderboardRow::SetData(int rank, const std::string& givenName, int score, bool isRealPlayer) {
    const std::string name = isRealPlayer ? RushText("You") : givenName;
    shownRank = rank;
    CloseMiniPopup(false);
    const bool hasMedal = rank >= 1 && rank <= 3;
    rankMedalImage->object->SetActive(hasMedal);
    rankMedalImage->sprite = rank == 1 ? goldMedalSprite : rank == 2 ? silverMedalSprite : bronzeMedalSprite;
    rankText->object->SetActive(!hasMedal);
    const std::string number = std::to_string(rank), place = GetLocalizedRank(rank);
    rankText->SetText(
        place.starts_with(number) ? number + "<size=30>" + place.substr(number.size()) + "</size>" : place);
    nameText->SetText(WithoutMarks(name));
    scoreText->SetText("<sprite=star 50><space=8>" + std::to_string(score));
    WearLook(name, isRealPlayer);
    rewardButton->SetActive(!RewardOfRank(rank).IsEmpty());
}

// The player's row is golden and the face blue; a bot's colour follows from its name. The first three rows shine in
// the metal of their medals.
void GlimraRushLeaderboardRow::WearLook(const std::string& name, bool isRealPlayer) {
    constexpr uint32_t colors[][2] = {{0x9AD4FF, 0x2F7DF0}, {0xFFB0D4, 0xE2458B}, {0xFFE68A, 0xF5A41A},
        {0xA8F09A, 0x35B84A}, {0xC9B2FF, 0x7C4AE6}, {0x8DE0F8, 0x0B7FA8}, {0xFFB45C, 0xC9550A}};
    size_t sum = 0;
    for (unsigned char letter : name) sum += letter;
    const uint32_t* color = colors[isRealPlayer ? 0 : 1 + sum % (std::size(colors) - 1)];
    const Ref face = faceText->Get<Plate>();
    face->look.top = Color::Hex(color[0]);
    face->look.bottom = Color::Hex(color[1]);
    faceText->SetText(CutToUtf16(name, 1));
    Need<Plate>(this).SetStyle(isRealPlayer     ? "row.own"
                               : shownRank == 1 ? "row.first"
                               : shownRank == 2 ? "row.second"
                               : shownRank == 3 ? "row.third"
                                                : "row");
}

// ---- the bubble

void GlimraRushLeaderboardRow::OnRewardButtonClicked() {
    if (openRow.Get() == this) CloseMiniPopup(true);
    else OpenMiniPopup();
}

void GlimraRushLeaderboardRow::OpenMiniPopup() {
    CloseAnyOpenMiniPopup();
    openRow = this;
    secondsLeft = autoCloseDuration;
    if (!miniPopupObj) miniPopupObj = Need(LoadAsset<Template>("Rush/RankReward")).Create(object);
    ShowRewardItems(miniPopupObj->Find("Things"), LoadAsset<Template>("UI/Thing"), RewardOfRank(shownRank));
    Tweens::Kill(miniPopupObj);
    miniPopupObj->SetActive(true);
    miniPopupObj->SetLocalScale(0);
    Tweens::Scale(miniPopupObj, targetScale, 0.25f).SetEase(Ease::OutBack).SetUnscaled();
}

void GlimraRushLeaderboardRow::CloseMiniPopup(bool animate) {
    if (openRow.Get() == this) openRow = nullptr;
    Object* bubble = miniPopupObj;
    if (!bubble || !bubble->IsActiveSelf()) return;
    Tweens::Kill(bubble);
    if (!animate) return bubble->SetActive(false);
    Tweens::Scale(bubble, 0, 0.2f).SetEase(Ease::InBack).SetUnscaled().OnComplete([bubble] {
        bubble->SetActive(false);
    });
}

void GlimraRushLeaderboardRow::CloseAnyOpenMiniPopup() {
    if (openRow) openRow->CloseMiniPopup(true);
}

void GlimraRushLeaderboardRow::OnFrame() {
    if (openRow.Get() != this) return;
    secondsLeft -= Time::Delta();
    if (secondsLeft <= 0 || !IsVisibleInViewport()) CloseMiniPopup(true);
}

bool GlimraRushLeaderboardRow::IsVisibleInViewport() const {
    const ScrollView* list = object->GetInParents<ScrollView>();
    if (!list) return true;
    Vector3 view[4], row[4];
    Need<RectTransform>(list).WorldCorners(view);
    Need<RectTransform>(this).WorldCorners(row);
    return row[1].y >= view[0].y && row[1].y <= view[1].y - viewportTopThresholdOffset;
}

}
