// Shared textures into which letters and icons are packed as they are needed, so that a whole screen draws in one go.
// Only Pen and Sprite use it.
#pragma once
#include "engine/render/Texture.h"
#include <optional>
#include <unordered_map>

// A place in a sheet, in pixels.
struct SheetCell {
    int x = 0, y = 0, width = 0, height = 0;
    int plane = 0;                              // of a sheet with one byte a pixel: which of the four
};

// One texture and its free space: rows of cells of similar height. With four planes, each colour channel is a sheet
// of its own.
class Sheet {
public:
    Sheet(int size, int planes) : size(size), planes(planes) {}

    std::optional<SheetCell> Take(int width, int height);           // none when it is full
    void Write(const SheetCell& cell, const uint8_t* pixels);       // one byte a pixel with planes, else four
    const Texture& Ready();                     // with all that was written
    void Clear();
    int Size() const { return size; }

private:
    struct Row {
        int plane, y, height, used;
    };
    int size, planes;
    std::vector<Row> rows;
    std::vector<int> heights;                   // used by rows, for each plane
    std::vector<uint8_t> pixels;
    int dirtyTop = 0, dirtyBottom = 0;
    Texture texture;
};

// A picture made smaller so that every old pixel counts; colours become multiplied by their alpha.
Pixels Shrink(const Pixels& source, int width, int height);
