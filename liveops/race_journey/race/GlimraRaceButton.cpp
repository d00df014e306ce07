/*
 * Keeps the race's menu button in step with the race manager and opens the race's panel when
 * pressed. A new language, a schedule preview, changed race data and each timer tick all lead to
 * the same refresh, which reads the manager afresh and stores nothing itself. How it looks is left
 * to the EventButton on the same object.
 */
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Button.h"
#include "engine/ui/Texts.h"
#include "game/flow/TimeFormatter.h"
#include "liveops/foundation/LiveOpsScheduleManager.h"
#include "liveops/foundation/ui/EventButton.h"
#include "liveops/race_journey/race/GlimraRaceMainPanel.h"

namespace GlimraRace {

// The race's button on the main menu, beside an EventButton: there on race days only. It shows the wins so far and
// the time left of the race or of its cooldown.
class GlimraRaceButton : public Component {
protected:
    void OnStart() override;

private:
    void RefreshWidgetState();
    void ShowPreview(const GlimraRaceManager& race);
    void OnDataUpdate(const GlimraRaceData&) { RefreshWidgetState(); }
    void RaceTimerUpdate(int) { RefreshWidgetState(); }
    void OnClicked();

    Ref<EventButton> look;
};

void GlimraRaceButton::OnStart() {
    // Fetched before anything is subscribed, since each refresh draws through it.
    look = Get<EventButton>();
    Need<Button>(this).onClick.Add(this, &GlimraRaceButton::OnClicked);
    Texts::onChanged->Add(this, &GlimraRaceButton::RefreshWidgetState);
    LiveOpsScheduleManager::OnJourneyRacePresentationChanged->Add(this, &GlimraRaceButton::RefreshWidgetState);
    if (GlimraRaceManager* race = GlimraRaceManager::instance) {
        race->onDataUpdate.Add(this, &GlimraRaceButton::OnDataUpdate);
        race->onTimerUpdate.Add(this, &GlimraRaceButton::RaceTimerUpdate);
    }
    RefreshWidgetState();
}

void GlimraRaceButton::RefreshWidgetState() {
    const GlimraRaceManager* race = GlimraRaceManager::instance;
    if (race && LiveOpsScheduleManager::IsJourneyRacePresentationSimulationActive()) return ShowPreview(*race);
    look->SetPresentation(race && race->IsAvailableNow());
    // A missing race was presented as false just above, and the uses of race below count on this
    // return for it.
    if (!look->IsVisible()) return;
    if (race->IsLockedByLevel()) return look->ShowLocked(race->UnlockLevel());

    const std::string join = Texts::Find("GlimraRace", "Join", "Join");
    int seconds = 0;
    if (!race->CanStart() && race->RemainTimeInSeconds(seconds))
        look->ShowTimer(FormatterUtility::ToTimer(seconds, join));
    else look->ShowCall(join);
    // Two wins of five fill 0.4 of the bar. Without settings TotalLevels() is 0, and the max keeps
    // that from becoming the divisor.
    look->SetFill(
        race->IsActive() ? float(race->currentData.completedLevels) / float(std::max(race->TotalLevels(), 1)) : 0);
}

// A tester looks at another weekday: seen as it would be then, but not to be pressed.
void GlimraRaceButton::ShowPreview(const GlimraRaceManager& race) {
    look->SetPresentation(race.IsAvailableForJourneyRacePresentationPreview(), false);
    // Asks only about the level, because IsLockedByLevel() would also lock the button whenever
    // today is no race day.
    if (race.IsLockedByLevelForJourneyRacePresentationPreview()) look->ShowLocked(race.UnlockLevel());
    else look->ShowTimer("QA");
}

void GlimraRaceButton::OnClicked() {
    const GlimraRaceManager* race = GlimraRaceManager::instance;
    if (!race) return;
    // This also holds on a day without racing. For unlock level 12 the fallback text reads
    // "Unlocks at Level 12".
    if (race->IsLockedByLevel())
        return look->Refuse(Replace(Texts::Find("GlimraRace", "ACTIVATE_LEVEL", "Unlocks at Level {level}"), "{level}",
            std::to_string(race->UnlockLevel())));
    if (GlimraRaceMainPanel* hub = GlimraRaceMainPanel::Find()) hub->Open(ImpressionTrigger::Manual);
    else LogError("Glimra race panel is not assigned in MainMenu!");
}

}

TYPE_TABLE(GlimraRace::GlimraRaceButton, Component);
