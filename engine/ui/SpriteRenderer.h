#pragma once
#include "engine/scene/Component.h"
#include <map>

// A flat picture in the scene.
class SpriteRenderer : public Component {
public:
    const Sprite* sprite = nullptr;
    Color color;
    Vector2 size{1, 1};                         // units; 0: by the picture, 100 pixels a unit
    bool facesEye = true;                       // false: lies in its object's x and y
    float glow = 0;                             // 1 adds its light
    int order = 10;                             // among clear things
    std::map<std::string, int> properties;      // of this picture alone, for a shader that asks by name

protected:
    void OnEnable() override;
    void OnDisable() override;
};
