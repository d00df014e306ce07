#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/Time.h"
#include "engine/ui/RectTransform.h"

namespace {
// Runs to the right without end, as the belt in the offer's picture does. What is on it repeats.
class RunningStrip : public Component {
public:
    float period = 100;  // pixels after which it looks the same again
    float speed = 100;  // pixels a second

protected:
    void OnFrame() override {
        auto* rect = Get<RectTransform>();
        const float before = std::exchange(moved, std::fmod(moved + speed * Time::UnscaledDelta(), period));
        rect->SetAnchoredPosition(rect->AnchoredPosition() + Vector2(moved - before, 0));
    }

private:
    float moved = 0;
};
}

TYPE_TABLE(RunningStrip, Component, FIELD(period), FIELD(speed));
