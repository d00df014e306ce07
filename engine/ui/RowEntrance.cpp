#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/Object.h"
#include "engine/scene/Time.h"
#include "engine/tween/Ease.h"

namespace {

// The rows of a list swell up one after the other whenever it appears. They lie below its object.
class RowEntrance : public Component {
public:
    float smallest = 0.86f;
    float seconds = 0.3f, lag = 0.05f;          // a row takes so long, and the next one comes so much later

protected:
    void OnEnable() override {
        passed = 0;
        isMoving = true;
    }
    void OnLateFrame() override {
        if (!isMoving) return;
        isMoving = false;
        for (int i = 0; i < object->ChildCount(); i++) {
            const float way = Clamp01((passed - lag * float(i)) / seconds);
            object->Child(i)->SetLocalScale(Lerp(smallest, 1.0f, Evaluate(Ease::OutBack, way)));
            isMoving |= way < 1;
        }
        passed += Time::UnscaledDelta();
    }
    void OnDisable() override {
        if (isMoving)
            for (Object* row : object->Children()) row->SetLocalScale(1);
    }

private:
    float passed = 0;
    bool isMoving = false;
};

}

TYPE_TABLE(RowEntrance, Component, FIELD(smallest), FIELD(seconds), FIELD(lag));
