#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Runs the daily missions. One for the run.
class QuestManager : public Component {
public:
    static PerRun<Ref<QuestManager>> instance;

    void InitCurrentQuest(const std::string& questJson);    // text of a QuestData

protected:
    void OnWake() override;
};
