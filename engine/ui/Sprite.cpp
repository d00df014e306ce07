#include "engine/ui/Sprite.h"

#include "engine/base/Content.h"
#include "engine/base/Log.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Sheet.h"

#include <fstream>

static std::string PathOf(std::string_view name) { return Content::FullPath("sprites/" + std::string(name) + ".png"); }

// The size stands in the first bytes of a PNG file.
static bool ReadSize(const std::string& path, int& width, int& height) {
    std::ifstream file(path, std::ios::binary);
    unsigned char head[24];
    if (!file.read(reinterpret_cast<char*>(head), sizeof head) || head[1] != 'P' || head[2] != 'N' || head[3] != 'G')
        return false;
    width = head[16] << 24 | head[17] << 16 | head[18] << 8 | head[19];
    height = head[20] << 24 | head[21] << 16 | head[22] << 8 | head[23];
    return true;
}

static const void* LoadSprite(std::string_view name) {
    int width = 0, height = 0;
    if (!ReadSize(PathOf(name), width, height)) return nullptr;
    auto* sprite = new Sprite;
    sprite->name = name;
    sprite->width = width;
    sprite->height = height;
    return sprite;
}
static AssetLoader spriteLoader(typeid(Sprite), &LoadSprite);

Sprite::Sprite(Texture texture) : width(texture.Width()), height(texture.Height()), picture(std::move(texture)) {}

Pixels Sprite::Read() const { return LoadPicture(PathOf(name)); }

const Texture& Sprite::Whole() const {
    if (picture) return picture;
    if (!whole) {
        const Pixels file = Read();
        whole = Texture(file.rgba.empty() ? Pixels{1, 1, {0, 0, 0, 0}} : Shrink(file, file.width, file.height),
            {.mipmaps = true, .multiplied = true});
    }
    return whole;
}

uint32_t Sprite::Id() const {
    static uint32_t last = 0;
    if (!id) id = ++last;
    return id;
}
