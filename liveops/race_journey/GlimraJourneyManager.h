#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

namespace GlimraJourney {

// Runs the journey: three stages of wins in a row, a game of cards after each. One for the run.
class GlimraJourneyManager : public Component {
public:
    static PerRun<Ref<GlimraJourneyManager>> instance;
    static PerRun<std::string> LastLoadSourceDescription;   // where the settings came from, for testers

    void RefreshConfig();                       // takes the hub's settings and the weekdays

protected:
    void OnWake() override;
};

}
