#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// A picture in memory: four bytes per pixel, rows from the top.
struct Pixels {
    int width = 0;
    int height = 0;
    std::vector<std::uint8_t> rgba;
};

Pixels LoadPicture(const std::string& path);  // PNG or JPEG; empty and logged when it can't be read
bool SavePicture(const std::string& path, const Pixels& pixels);  // PNG

struct TextureStyle {
    bool mipmaps = false;
    bool repeats = false;
    bool sharp = false;  // nearest pixel instead of a soft mix
    bool multiplied = false;  // its colours are already multiplied by their alpha
    bool grey = false;  // a RenderTexture of one number a pixel, read as red
    bool plain = false;  // a RenderTexture without smoothing, depth and masks
    bool rough = false;  // a RenderTexture without smoothing
    bool laid = false;  // a RenderTexture that is only laid over others, never read
};

// A picture that shaders can read; v is 0 at its top. Copies share one picture, which goes with the last copy.
// It can be made at any time, also without a device: the pixels go up when something first draws with it.
class Texture {
public:
    Texture() = default;
    explicit Texture(Pixels pixels, TextureStyle style = {});
    Texture(int width, int height, TextureStyle style = {});  // transparent

    void Update(int x, int y, int width, int height, const std::uint8_t* rgba);  // a part of it

    int Width() const;
    int Height() const;
    explicit operator bool() const { return state != nullptr; }
    bool operator==(const Texture&) const = default;

    struct State;
    State* Get() const { return state.get(); }

protected:
    std::shared_ptr<State> state;
};

const Texture& WhitePicture();  // where there is none

// A texture that can be drawn into, smoothed by four samples, with a depth and a mask buffer of its own.
// What is drawn over nothing leaves colours multiplied by their alpha: show it with Blend::Premultiplied.
class RenderTexture : public Texture {
public:
    RenderTexture() = default;
    RenderTexture(int width, int height, TextureStyle style = {});

    Pixels Read() const;  // empty without a device
    void Lay() const;  // over the whole present target, which has its size
    bool CopyTo(const RenderTexture& other) const;  // with depth and masks; false: the device can't
};
