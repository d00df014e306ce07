#pragma once
#include "engine/render/Texture.h"
#include <string>

// A picture file of content/sprites: LoadAsset<Sprite>("coin"). Its pixels are read when it is first drawn; its size
// is known at once. Kept for the process. One can also be made from any texture, such as a camera's picture.
class Sprite {
public:
    Sprite() = default;
    explicit Sprite(Texture texture);

    std::string name;
    int width = 0, height = 0;
    Texture picture;                            // of sprites that are made from one; files go into shared sheets
};
