#pragma once
#include "game/board/obstacles/ThrowingBox.h"

// A cardboard box with a boxing glove. When a bucket beside it leaves, it punches its own out onto the
// nearest free cells of the whole board. Placed by the level builder.
class BoxingBox : public ThrowingBox {
public:
    void Initialize(const std::vector<BallTypes>& colors) { nestedBalls = colors; }
    void TriggerBoxingBox();                    // opens it, if a bucket can be thrown

protected:
    friend struct TypeTableOf<BoxingBox>;
    void OnStart() override;
    void OnFrame() override;

private:
    std::vector<Ref<Grid>> GetAvailablePositionsAround();  // all of them, so that nobody runs into a flying bucket
    Routine OpenBoxLidAndLaunchBalls(std::vector<Ref<Grid>> cells);
    void TurnLid(float degrees);

    Ref<Object> glove;                          // jumps up with the lid. Set by the template
};
