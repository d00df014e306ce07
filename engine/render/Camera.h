#pragma once
#include "engine/physics/Physics.h"
#include "engine/render/Texture.h"
#include "engine/scene/Component.h"
#include <memory>

class Painter;

// Shows the scene from where its object stands, looking along its z. Cameras draw in their order, each over the one
// before. Points on the display are in pixels from its lower left corner; all questions are exact without a display.
class Camera : public Component {
public:
    bool isOrthographic = false;
    float orthographicSize = 5;                 // half the height that it shows
    float fieldOfView = 60;                     // degrees from bottom to top
    float nearest = 0.3f, farthest = 1000;
    int order = 0;
    uint32_t layers = ~0u;                      // bit n: objects of layer n
    bool clearsPicture = true;                  // false: over what earlier cameras drew
    Color background{0.725f, 0.78f, 0.878f};
    float ambientLight = 0.75f;                 // 0 to 1: more makes what is turned away from the light paler
    Vector4 area{0, 0, 1, 1};                   // of the display: left, bottom, width, height
    RenderTexture target;                       // draws into it instead of the display

    static Camera* Main();                      // the first active one with the tag "MainCamera"

    Vector3 WorldToScreen(Vector3 point) const;             // z: distance along the view
    Vector3 ScreenToWorld(Vector3 point) const;
    Vector3 WorldToViewport(Vector3 point) const;           // 0 to 1 over its area
    Vector3 ViewportToWorld(Vector3 point) const;
    Ray ScreenToRay(Vector2 point) const;
    Ray ViewportToRay(Vector2 point) const;
    float Aspect() const;                       // width by height
    bool Sees(const Component* thing) const { return layers >> (thing->object->layer & 31) & 1; }  // by its layer
    Matrix WorldToClip() const;

    void Draw();  // into its target, now: for a picture at a moment of the game's choice

    mutable std::shared_ptr<Painter> painter;   // its own, when it has a target: it knows what stands still there

protected:
    void OnEnable() override;
    void OnDisable() override;
};
