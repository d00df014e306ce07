/*
 * Small helpers shared by the bar's popups and slots: texts and time from the bar's own table, the
 * seconds left in the run, and lookups and switches on scene objects.
 */
#include "liveops/collection_bar/ui/CollectionBarParts.h"
#include "engine/base/Text.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/Texts.h"
#include "game/flow/TimeFormatter.h"
#include "liveops/collection_bar/CollectionBarManager.h"

namespace CollectionBar {

constexpr const char* Table = "CollectionBar";

// The key doubles as the fallback, so it should be readable English.
std::string BarText(std::string_view key) { return Texts::Find(Table, key, key); }

AmountStyle BarAmounts() {
    AmountStyle style;
    style.minuteUnit = Texts::Find(Table, "m (Minute)", "m");
    return style;
}

std::string TimerText(int seconds) { return TimeFormatter::FormatDynamicTimeLocalized(seconds, Table); }
std::string HeaderTimerText(int seconds) { return "<sprite=clock 38><space=10>" + TimerText(seconds); }

int SecondsLeft() {
    // Stays 0 without a manager, which the season popup treats as time run out.
    int seconds = 0;
    if (CollectionBarManager::instance) CollectionBarManager::instance->RemainTimeInSeconds(seconds);
    return seconds;
}

bool IsOnMainMenu() { return Scenes::ActiveName() == "MainMenu"; }

Object* FindNamed(Object* root, std::string_view name) {
    // The root itself can match. Otherwise each child's whole branch is searched before the next
    // child.
    if (EqualsIgnoringCase(root->name, name)) return root;
    for (Object* child : root->Children())
        if (Object* found = FindNamed(child, name)) return found;
    return nullptr;
}

void Switch(Object* part, bool isOn) {
    if (part) part->SetActive(isOn);
}

}
