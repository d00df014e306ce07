#pragma once
#include "engine/ui/Graphic.h"
#include <memory>

// Shows 3D things within the interface: what its camera sees, over nothing. The camera and the things stand somewhere
// out of the way in the scene, on a layer of their own, below an object that is switched on along with this one.
class CameraPicture : public Graphic {
public:
    Ref<Camera> camera;
    Ref<Object> stage;
    bool isStill = false;  // nothing moves there: one picture is enough

protected:
    friend struct TypeTableOf<CameraPicture>;
    void OnEnable() override;
    void OnDisable() override;
    void Draw(Pen& pen) override;

private:
    std::unique_ptr<Sprite> picture;
};
