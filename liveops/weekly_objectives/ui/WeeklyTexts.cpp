#include "liveops/weekly_objectives/ui/WeeklyTexts.h"
#include "app/startup/language/LocalizationManager.h"
#include "app/startup/remote/BoosterRecords.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Log.h"
#include "engine/scene/Need.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "game/conveyor/boosters/BoosterManager.h"
#include "liveops/weekly_objectives/MissionKinds.h"
#include "liveops/weekly_objectives/WeeklyRewards.h"

namespace WeeklyObjectives {

namespace {

struct Description {
    std::string_view type;
    const char *key, *fallback;
    int onlyTarget = 0;                         // 0: any
};
constexpr Description Descriptions[] = {
    {"LOGIN", "LOGIN_1", "LOGIN 1 DAY!", 1},
    {"LOGIN", "LOGIN_plural", "LOGIN {0} DAYS!"},
    {"WIN_LEVELS", "WIN_LEVELS", "WIN {0} LEVELS!"},
    {"WIN_ROW", "WIN_ROW", "WIN {0} LEVELS IN A ROW!"},
    {"WIN_HARD_LEVELS", "WIN_HARD_LEVELS", "WIN {0} HARD LEVELS!"},
    {"WIN_SUPER_HARD", "WIN_VERY_HARD", "WIN 5 VERY HARD LEVELS!", 5},
    {"WIN_SUPER_HARD", "WIN_SUPER_HARD", "WIN {0} VERY HARD LEVELS!"},
    {"USE_BOOSTERS", "USE_BOOSTERS", "USE {0} BOOSTERS!"},
    {"USE_ADD_SLOT", "USE_ADD_SLOT", "USE {0} ADD SLOT!"},
    {"USE_MOVE_BOX", "USE_MOVE_BOX_1", "USE 1 MOVE BLOCK BOX!", 1},
    {"USE_MOVE_BOX", "USE_MOVE_BOX_plural", "USE {0} MOVE BLOCKS!"},
    {"USE_FILL_BOX", "USE_FILL_BOX", "USE {0} FILL A BOX!"},
    {"EARN_COINS", "EARN_COINS", "EARN {0} COINS!"},
    {"SPEND_COINS", "SPEND_COINS", "SPEND {0} COINS!"},
    {"MAKE_PURCHASE", "MAKE_PURCHASE", "MAKE A PURCHASE!"},
    {"MULTIPLY_COINS", "MULTIPLY_COINS_1", "MULTIPLY COINS BY ADS 1 TIME!", 1},
    {"MULTIPLY_COINS", "MULTIPLY_COINS_plural", "MULTIPLY COINS BY ADS {0} TIMES!"},
};
constexpr const char* AnyMission = "COMPLETE THE MISSION!";

}

std::string WeeklyText(std::string_view key, std::string_view fallback) {
    return LocalizationManager::GetLocalizedStringNow("WeeklyMissions", key, fallback);
}

std::string WeeklyText(std::string_view key, std::string_view fallback, int number) {
    try {
        return Format(WeeklyText(key, fallback), ThousandsApart(number));
    } catch (const FormatException& error) {
        LogError("[WeeklyObjectiveProgressItem] Localization format error for key {0}: {1}", key, error.what());
        return Format(fallback, ThousandsApart(number));
    }
}

void Write(Label* label, std::string_view text) {
    label->SetText(text);
    if (const LocalizationManager* languages = LocalizationManager::Instance)
        languages->ApplyFontToTMP(label, languages->CurrentLanguage());
}

std::optional<EventRewardKind> BoosterOfMission(std::string_view type) {
    for (int place = 0; place < 3; place++)
        if (type == MissionKinds::BoosterAt[place][0]) return BoosterRewardKind(place);
    return std::nullopt;
}

std::string GetFormattedDescription(std::string_view type, int target) {
    if (const auto booster = BoosterOfMission(type); booster && BoosterManager::Catalogue().IsConfigB())
        return WeeklyText(GetBoosterKey(BoosterOfReward(*booster), target), AnyMission, target);
    for (const Description& known : Descriptions)
        if (known.type == type && (known.onlyTarget == 0 || known.onlyTarget == target))
            return WeeklyText(known.key, known.fallback, target);
    return WeeklyText("DEFAULT", AnyMission, target);
}

std::string GetBoosterKey(BoosterTypes booster, int amount) {
    const std::string number = amount == 1 ? "_1" : "_plural";
    switch (booster) {
        case BoosterTypes::ExtraSlot: return "USE_ADD_SLOT";
        case BoosterTypes::MoveBlockedBucket:
            return (BoosterManager::Catalogue().IsConfigB() ? "USE_PICKER" : "USE_MOVE_BOX") + number;
        case BoosterTypes::FillABucket: return "USE_FILL_BOX";
        case BoosterTypes::Shuffle: return "USE_SHUFFLE" + number;
        case BoosterTypes::Stash: return "USE_STASH" + number;
        case BoosterTypes::Mania: return "USE_MANIA" + number;
        default: LogError("This {0} booster key is not added!", booster); return "DEFAULT";
    }
}

AmountStyle WeeklyAmountStyle() {
    return {.minuteUnit = WeeklyText("Min_Abbr", "m"), .hourUnit = WeeklyText("Hour_Abbr", "H")};
}
std::string GetRewardAmountText(EventRewardKind kind, int amount) {
    return AmountText(kind, amount, WeeklyAmountStyle());
}

void ShowReward(Object* slot, std::string_view rewardType, int amount) {
    const std::optional<EventRewardKind> kind = RewardKindOf(rewardType);
    slot->SetActive(kind && amount > 0);
    if (!kind) return;
    Need<Image>(slot->Find("Icon")).sprite = EventRewardIcon(*kind);
    Write(slot->Find("Text")->Get<Label>(), GetRewardAmountText(*kind, amount));
}

void ShowTokens(Object* slot, int tokens) {
    slot->SetActive(tokens > 0);
    Write(slot->Find("Text")->Get<Label>(), ThousandsApart(tokens));
}

}
