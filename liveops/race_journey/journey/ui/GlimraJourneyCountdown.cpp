#include "engine/base/TypeTable.h"
#include "engine/scene/Need.h"
#include "engine/ui/Label.h"
#include "engine/ui/Texts.h"
#include "liveops/race_journey/journey/GlimraJourneyLocalization.h"
#include "liveops/race_journey/journey/GlimraJourneyManager.h"

namespace GlimraJourney {

// Keeps the label of its object at the time that is left of the run. Each of the journey's screens has one.
class GlimraJourneyCountdown : public Component {
public:
    // What it shows without a run: nothing left; the rest of the journey's days; or that, else a whole run's length.
    enum class WithoutRun : int32_t { Zero, Days, DaysOrLength };
    WithoutRun withoutRun = WithoutRun::Days;

protected:
    void OnWake() override {
        Texts::onChanged->Add(this, &GlimraJourneyCountdown::Refresh);
        if (GlimraJourneyManager::instance) Journey().onTimerUpdate.Add(this, &GlimraJourneyCountdown::OnTimerUpdate);
    }
    void OnEnable() override { Refresh(); }

private:
    void OnTimerUpdate(int) { Refresh(); }
    void Refresh();
};

void GlimraJourneyCountdown::Refresh() {
    if (!GlimraJourneyManager::instance || !object->IsActive()) return;
    int seconds = 0;
    if (withoutRun == WithoutRun::Zero) Journey().RemainTimeInSeconds(seconds);
    else seconds = Journey().SecondsLeft();
    const TimeSpan left = seconds < 1 && withoutRun == WithoutRun::DaysOrLength
                              ? TimeSpan::FromMinutes(Journey().config.eventDurationMinutes)
                              : TimeSpan::FromSeconds(seconds);
    Need<Label>(this).SetText("<sprite=clock 38><space=10>" + GlimraJourneyLocalization::FormatTimer(left));
}

}

TYPE_TABLE(GlimraJourney::GlimraJourneyCountdown, Component, FIELD(withoutRun));
