#pragma once
#include "engine/render/Shader.h"
#include "engine/render/Texture.h"

#include <glm/vec4.hpp>
#include <initializer_list>
#include <string>
#include <vector>

enum class Blend { None, Alpha, Premultiplied, Add };

// A rectangle of the target in pixels, from its top left corner.
struct PixelArea {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
};

// How drawn pixels meet those already there.
struct DrawState {
    Blend blend = Blend::Premultiplied;
    bool testsDepth = false;
    bool writesDepth = false;
    bool isInvisible = false;   // changes nothing but depth
    bool clips = false;
    PixelArea clip;             // used when clips is set

    // Masks of any shape, nested: draw the shape with drawsMask at the level around it (0 outside all masks), its
    // content at mask + 1, then the shape again with erasesMask. The shape itself stays invisible.
    int mask = 0;
    bool drawsMask = false;
    bool erasesMask = false;
};

// One value of a vertex, in the order of the vertex struct. Byte values arrive as 0 … 1.
struct VertexField {
    const char* name;
    int count;
    enum Type { Float, Byte } type = Float;
};

class VertexLayout {
public:
    VertexLayout(std::initializer_list<VertexField> newFields);

    std::vector<VertexField> fields;
    int stride = 0;             // bytes from one vertex to the next
};

// The drawing device: OpenGL ES 3 in the player's window, or offscreen with the same picture when there is no
// display. There is one per process; it holds nothing of the game. It opens when a window is asked for or when
// something is first drawn into a texture, so a run that draws nothing never touches the graphics driver:
// Begin then says false, and every drawing call outside Begin and End does nothing.
class Gpu {
public:
    static Gpu& Get();

    // Of this shape, as large as suits the display. It appears with the first picture. False: no display.
    bool OpenWindow(const std::string& title, int width, int height, const Pixels& icon);

    bool Begin();                               // into the window
    bool Begin(const RenderTexture& target);    // opens the device offscreen when there is none
    void Clear(const glm::vec4& color);         // colour, depth and masks
    void ClearDepth();
    void DrawWithin(const PixelArea& area);     // squeezes what follows into a part of the target
    void End();                                 // back to the target before
    void Show();                                // what was drawn into the window reaches the player

    bool IsSlow();              // there is no graphics card: the processor draws
    void* NewFunction(const char* name) const;  // of OpenGL ES 3.2; none when the driver is older
    const RenderTexture& Target() const;        // none: the window
    bool IsDrawing() const;     // between Begin and End
    int Width() const;          // of the target, in pixels
    int Height() const;

    // Quads of four vertices each: top left, top right, bottom right, bottom left. They are copied.
    void DrawQuads(
        Shader& shader, const VertexLayout& layout, const void* vertices, int quads, const DrawState& state = {});
    void Apply(const DrawState& state);         // for code that draws by itself

    const PixelArea* limit = nullptr;           // for whoever draws with no clip of its own, or clears
    int drawCalls = 0;          // since the process started
    double pictureSeconds = 1.0 / 60;           // how long the display shows each picture

private:
    Gpu() = default;
    bool Open(const std::string& title, int width, int height, bool offscreen);
    void Clip(const PixelArea* area) const;     // none: the whole target

    struct Device;
    Device* device = nullptr;
};
