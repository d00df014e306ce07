#include "game/in_no_scene/Cutouts.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"
#include "engine/ui/SpriteRenderer.h"

// In no scene: kept for screens that want it.
TYPE_TABLE(ImageCutoutCellProperty, Component, FIELD(cellID));
// In no scene: kept for screens that want it.
TYPE_TABLE(ImageSimpleDissolveProperty, Component);
// In no scene: kept for screens that want it.
TYPE_TABLE(SpriteCutoutCellProperty, Component, FIELD(cellID));

Vector4 ImageSimpleDissolveProperty::SecondChannel() const {
    const Image* image = Get<Image>();
    if (!image) return {1, 1, 0, 0};
    if (!image->sprite) return {0, 0, 1, 1};
    Vector2 from(image->part.x, image->part.y), to(image->part.z, image->part.w);
    if (image->fill == Image::Fill::Horizontal) to.x = Lerp(from.x, to.x, Clamp01(image->fillAmount));
    if (image->fill == Image::Fill::Vertical) from.y = Lerp(to.y, from.y, Clamp01(image->fillAmount));
    return {glm::min(from, to), glm::max(from, to)};
}

void SpriteCutoutCellProperty::OnStart() {
    if (auto* renderer = Get<SpriteRenderer>()) renderer->properties[PropertyName] = cellID;
}
