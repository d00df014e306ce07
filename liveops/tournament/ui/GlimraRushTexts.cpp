#include "liveops/tournament/ui/GlimraRushTexts.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include <algorithm>

namespace GlimraRush {

std::string RushText(std::string_view key) { return Texts::Find("GlimraRush", key, key); }

// Every rank from the fourth on ends as the twentieth does; in English the 21st and its like end as the first three.
std::string GetLocalizedRank(int rank) {
    if (rank < 1) return "-";                   // the server's list doesn't have the player
    if (rank >= 1 && rank <= 3) return RushText(rank == 1 ? "1st" : rank == 2 ? "2nd" : "3rd");
    const std::string twentieth = RushText("20th");
    std::string ending = twentieth.substr(twentieth.starts_with("20") ? 2 : 0);
    const int lastDigit = rank % 10;
    if (ending == "th" && lastDigit >= 1 && lastDigit <= 3 && rank / 10 % 10 != 1)
        ending = lastDigit == 1 ? "st" : lastDigit == 2 ? "nd" : "rd";
    return std::to_string(rank) + ending;
}

AmountStyle RushAmounts() {
    AmountStyle style;
    style.coinPrefix = style.boosterPrefix = "+";
    style.minuteUnit = Texts::Find("GlimraRush", "m (Minute)", "m");
    return style;
}

int ShowRewardItems(Object* holder, const Template* form, const EventReward& reward, int most) {
    const std::vector<EventRewardItem> rewards = RewardItemsOf(reward, RushAmounts());
    const int shown = std::min(int(rewards.size()), most);
    while (holder->ChildCount() < shown) Need(form).Create(holder);
    for (int i = 0; i < holder->ChildCount(); i++) {
        const Object* item = holder->Child(i);
        holder->Child(i)->SetActive(i < shown);
        if (i >= shown) continue;
        Need<Image>(item->Find("Icon")).sprite = rewards[size_t(i)].sprite;
        Need<Label>(item->Find("Text")).SetText(rewards[size_t(i)].description);
    }
    return shown;
}

void StartPulse(Object* thing, float toScale) {
    if (Tweens::IsTweening(thing)) return;
    thing->SetLocalScale(1);
    Tweens::Scale(thing, toScale, 0.6f).SetEase(Ease::InOutSine).SetLoops(-1, Loop::Yoyo);
}

void StopPulse(Object* thing) {
    Tweens::Kill(thing);
    thing->SetLocalScale(1);
}

}
