#pragma once
#include "app/services/analytics/PuzzleAnalytics.h"
#include "engine/async/Routine.h"

class DailyBonusMainPanel;

// The daily bonus's button on the main menu, there while today's card can be picked. Once in each visit it opens the
// cards by itself.
class DailyBonusButton : public Component {
public:
    bool HasPendingAutomaticPresentation() const;
    void RefreshWidgetState();
    bool TryOpen(PuzzleAnalytics::ImpressionTrigger trigger);
    void OnClicked();

    Ref<DailyBonusMainPanel> panel;
    float presentationRetryDelay = 0.25f;       // real seconds

protected:
    void OnEnable() override { timerRoutine = CountDown(); }
    void OnStart() override;
    void OnDisable() override { StopAllRoutines(); }

private:
    Routine CountDown();
    Routine Present();

    bool initialized = false, pendingAutomaticPresentation = true;
    Routine timerRoutine, pendingPresentationRoutine;
};
