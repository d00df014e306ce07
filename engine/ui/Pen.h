#pragma once
#include "engine/render/Texture.h"
#include "engine/ui/Styles.h"
#include <memory>

struct PixelArea;
struct TextLayout;

// How a picture is drawn.
struct PictureLook {
    Color tint;
    Vector4 part{0, 0, 1, 1};                   // of the sprite: left, top, right, bottom
    float grey = 0;                             // 1: without colour
    float from = 0, to = 1;                     // the sector that is seen, clockwise from the top
    bool onlyTint = false;                      // the sprite gives the shape, the tint the colour
};

// A corner of a shape that code makes.
struct PenCorner {
    Vector2 position{0};
    Vector2 place{0};                           // in the sprite, 0 … 1 from its upper left
    Color color;
};

// Draws the parts of the interface, in pixels from the upper left corner of the rectangle they belong to, y down.
// Everything goes into one list; letters, icons and shapes of a whole screen usually leave in one drawing call.
class Pen {
public:
    Pen();
    ~Pen();

    Vector2 Size() const { return size; }       // of the rectangle
    void Plate(Vector4 area, const PlateLook& look, Color tint = {}, float press = 0);  // left, top, width, height
    // Round ends; from the top, clockwise, 0 … 1.
    void Arc(Vector2 center, float radius, float width, float from, float to, const PlateLook& look, Color tint = {});
    void Picture(const Sprite& sprite, Vector4 area, const PictureLook& look = {});
    void Text(const TextLayout& text, const TextLook& look, Color tint = {}, Vector2 offset = {0, 0});
    void Shape(const PenCorner corners[4], const Sprite* sprite = nullptr);

    // For whoever walks through the interface.
    struct Frame {  // where a rectangle lies on the display, in its pixels, y up
        Vector2 origin{0}, right{1, 0}, down{0, -1};
        float scale = 1;  // what sizes are painted for; moving things keep it
    };
    void Begin(Vector2 displaySize);
    void End();
    void Finish();  // draws what is said so far, before something else draws by itself
    void Place(const Frame& newFrame, Vector2 newSize, float newAlpha);
    void PushMask(const Frame& frame, Vector4 area, float radius, float bottomRadius);
    void PopMask();
    PixelArea MaskedArea() const;  // what the masks leave of the display
    void BeginPicture();  // what follows becomes one picture …
    void EndPicture(float alpha);  // … that fades as a whole

private:
    struct State;
    std::unique_ptr<State> state;
    Vector2 size{0};
    Frame frame;
    float alpha = 1;
};

// Fills in what follows from a button's height: radius, lip and gleam.
void CompleteButton(PlateLook& look, Vector2 size);
