#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Turns taps on the board into calls of the tunnel, carrier or bucket below the finger.
// Part of the gameplay scene; LevelManager holds it.
class RaycastController : public Component {
public:
    static bool IsWorldGameplayInputBlocked();  // the level has ended, or something lies above the board
    static bool IsBoardCovered();               // the latter alone
    void SetInput(bool canTakeInput);           // taps on the board and on the whole interface
    bool ClickedOnUIButton(Vector2 press) const;
    static bool IsBucketUnderActiveCurtain(const Bucket* bucket);
    static bool TakesTap(const Bucket* bucket);  // else it only shakes

protected:
    void OnFrame() override;

private:
    bool Press(Vector2 place);                  // true: what follows in this frame may see the release
    static void TapBucket(Bucket* bucket);
};
