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
    friend struct TypeTableOf<BucketAreas>;
    void OnWake() override;
    void OnStart() override;
    int ExecutionOrder() const override { return 10; }          // after the level builder, which knows the theme

private:
    Object* RowParent() const;                  // of all slots and of the button that adds one
    void CreateAddButton();

    Ref<Object> waitAreaAddButtonInstance;
};
