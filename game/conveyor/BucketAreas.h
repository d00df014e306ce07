#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// The row of waiting slots beside the belt; part of the gameplay scene.
class BucketAreas : public Component {
public:
    static PerRun<Ref<BucketAreas>> instance;

    std::vector<Ref<Object>> waitingAreas;      // each with an Area; this order decides every tie
    Event<Area*> onNewAreaAdded;
    Event<Area*> onAreaRemoved;

    Area* AddNewArea(bool isTemp);              // at the end; none without its template
    void RemoveArea(Area* area);                // the caller removes the object
    void UpdateWaitingAreaPositions();
    void DisableShadowOnArea();

protected:
    void OnWake() override;
    void OnStart() override;
};
