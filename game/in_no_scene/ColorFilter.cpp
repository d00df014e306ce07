#include "game/in_no_scene/ColorFilter.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"

// In no scene: the shipped pictures have their colours in the scene files.
TYPE_TABLE(ColorFilter, Component, FIELD(targetRawImage), FIELD(filterColor));

void ColorFilter::ApplyColorFilter(Color filter) {
    if (!targetRawImage) return;
    Color& color = targetRawImage->color;
    color = {color.r * filter.r, color.g * filter.g, color.b * filter.b, color.a};
}
