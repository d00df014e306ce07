#pragma once
#include "engine/render/Texture.h"
#include <string>

// What a player sees, from back to front: one static object in the .cpp of each part that draws. The scene's cameras
// have order 0, the interface 100. They draw into the Gpu's present target, which is as large as the Display.
struct PictureLayer {
    PictureLayer(int order, const char* name, void (*draw)()) : order(order), name(name), draw(draw), next(first) {
        first = this;
    }
    int order;
    const char* name;
    void (*draw)();
    PictureLayer* next;
    static PictureLayer* first;
};

// The whole picture of the present moment, as large as the Display; also in a run that draws nothing by itself.
Pixels Photograph();
bool Photograph(const std::string& pngPath);
