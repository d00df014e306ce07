#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

namespace WeeklyObjectives {

struct WeeklyObjectivesData;
class WeeklyObjectivesManager;

// The weekly missions' button on the main menu, beside the EventButton that gives it its look.
class WeeklyObjectivesWidget : public Component {
public:
    void RefreshWidgetState();
    void OnClicked();

protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    Routine CountDown();
    void SubscribeTo(WeeklyObjectivesManager* week);
    void ShowReadOnlyPreview(int unlockLevel);
    void ShowWeek();
    void OnDataUpdate(const WeeklyObjectivesData&) { RefreshWidgetState(); }
    void RefreshLocalizedText(std::string) { RefreshWidgetState(); }

    Ref<WeeklyObjectivesManager> subscribedManager;
    bool isReadOnlyPreview = false;
};

}
