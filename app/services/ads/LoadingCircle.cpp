#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/Time.h"
#include <cmath>

namespace {
// Turns its object clockwise for as long as it is shown.
class LoadingCircle : public Component {
public:
    float speed = 180;                          // degrees a second

protected:
    void OnFrame() override {
        angle = std::fmod(angle - speed * Time::Delta(), 360.0f);
        object->SetLocalEuler({0, 0, angle});
    }

private:
    float angle = 0;
};
}

TYPE_TABLE(LoadingCircle, Component, FIELD(speed));
