#include "liveops/season_pass/PassTimer.h"
#include "app/startup/InitializeManager.h"

#include "app/startup/LocalizationManager.h"
#include "engine/base/Format.h"
#include "engine/base/TypeTable.h"

TYPE_TABLE(GlimraPass::PassTimer, Component);

namespace GlimraPass {


PerRun<Ref<PassTimer>> PassTimer::instance;

void PassTimer::OnWake() { if (!instance) instance = this; }        // unbuilt: the seasons
void PassTimer::InitializeSeasonState() {}                          // unbuilt

int PassTimer::UnlockLevel() const { return InitializeManager::instance ? InitializeManager::instance->remotePassv225.unlockLevel : 0; }
bool PassTimer::HasFirstUnlockTimestampRecorded() const { return false; }       // unbuilt

std::string PassTimer::FormatTime(TimeSpan span) {
    const auto unit = [](const char* key, const char* letter) { return LocalizationManager::GetLocalizedString("UIs", key, letter); };
    const auto text = [](int first, const std::string& firstUnit, int second, const std::string& secondUnit) { return Format("{0}{1} {2}{3}", first, firstUnit, second, secondUnit); };
    if (span.Days() >= 1) return text(span.Days(), unit("d (Day)", "d"), span.Hours(), unit("h (Hour)", "h"));
    if (span.Hours() >= 1) return text(span.Hours(), unit("h (Hour)", "h"), span.Minutes(), unit("m (Minute)", "m"));
    return text(span.Minutes(), unit("m (Minute)", "m"), span.Seconds(), unit("s (Second)", "s"));
}

}
