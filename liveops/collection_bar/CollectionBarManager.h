#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Runs the collection bar: tokens for won levels, prizes at its milestones. One for the run.
class CollectionBarManager : public Component {
public:
    static PerRun<Ref<CollectionBarManager>> instance;
    static PerRun<std::string>
        LastLoadSourceDescription;   // where the settings came from, for testers; empty: not yet loaded

    void RefreshConfig();                       // takes the hub's settings

protected:
    void OnWake() override;
};
