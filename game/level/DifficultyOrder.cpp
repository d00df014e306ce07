/*
 * Packs two lists of difficulties into texts and back, where the place of a character is the place
 * of its level in the list.
 */
#include "game/level/DifficultyOrder.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(DifficultyOrder, FIELD(difficulties), FIELD(loopDifficulties));
RECORD_TABLE(DifficultyOrder::LevelJson, FIELD(diffs), FIELD(loopDiffs));

using Difficulties = std::vector<LevelData::Difficulty>;

static std::string ToDigits(const Difficulties& difficulties) {
    std::string digits;
    // Values must stay within 0 to 9: a 10 would be read back as two levels and shift those after
    // it.
    for (LevelData::Difficulty difficulty : difficulties) digits += std::to_string(int(difficulty));
    return digits;
}
static Difficulties FromDigits(const std::string& digits) {
    Difficulties difficulties;
    // '2' - '0' gives 2. Characters aren't checked, so the text must hold digits only.
    for (char digit : digits) difficulties.push_back(LevelData::Difficulty(digit - '0'));
    return difficulties;
}

DifficultyOrder::LevelJson DifficultyOrder::GetOrder() const {
    return {ToDigits(difficulties), ToDigits(loopDifficulties)};
}

void DifficultyOrder::LevelJson::ToDifficulty(Difficulties& difficulties, Difficulties& loopDifficulties) const {
    difficulties = FromDigits(diffs);
    loopDifficulties = FromDigits(loopDiffs);
}
