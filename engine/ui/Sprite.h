#pragma once
#include "engine/render/Texture.h"
#include <string>

// A picture file of content/sprites: LoadAsset<Sprite>("coin"). Its size is known at once, its pixels are read when
// it is first drawn. Kept for the process. One can also be made from any texture, such as a camera's picture.
class Sprite {
public:
    Sprite() = default;
    explicit Sprite(Texture texture);

    std::string name;
    int width = 0, height = 0;
    Texture picture;                            // of one that is made from a texture

    const Texture& Whole() const;               // all of it as a texture of its own
    Pixels Read() const;                        // the file again
    uint32_t Id() const;                        // differs for every sprite of the process

private:
    mutable Texture whole;
    mutable uint32_t id = 0;
};
