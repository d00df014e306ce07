#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"

// In no scene: app/menu/LevelLadder.h brings its first box to the Play button instead.
// Puts the Play button where the menu's camera shows the first box: the wider it looks, the higher.
class PlayButtonAnchor : public Component {
public:
    Vector2 cameraPosY{450, 600};               // at 55 and at 65 degrees
    Ref<Camera> mainCamera;                     // none: the scene's

protected:
    void OnStart() override { PlaceAtEndOfFrame(); }

private:
    Routine PlaceAtEndOfFrame();
};
