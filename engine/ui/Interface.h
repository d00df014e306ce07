// Walks through everything the interface shows, in the order it is drawn. Only this folder includes it.
#pragma once
#include "engine/ui/Canvas.h"
#include "engine/ui/RectTransform.h"

class Graphic;

// An object on the way from the root of its canvas, with what its parents do to it.
struct InterfacePlace {
    Object* object = nullptr;
    RectTransform* rect = nullptr;              // its own, or the nearest above
    float alpha = 1;
    bool takesTouches = true;                   // no group above lets them through
    bool isInteractable = true;

    static InterfacePlace Root(const Canvas* canvas);       // with all that lies above a nested one
    InterfacePlace Enter(Object* child) const;
    bool StopsTouch(Vector2 position) const;    // something on it that can be touched lies there
};

// All elements that a touch there would meet, the topmost first; with a target, only those drawn over it.
std::vector<Object*> ElementsUnder(Vector2 position, bool onlyFirst, const Object* target = nullptr);
std::vector<Object*> PlatesOver(Vector2 position, const Object* target);        // drawn there above it
float AlphaOf(const Object* object);            // of all groups above
bool IsInteractable(const Object* object);
