#include "game/flow/Cutouts.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Image.h"

// In no scene: kept for screens that want it.
TYPE_TABLE(ImageCutoutCellProperty, Component, FIELD(cellID));
// In no scene: kept for screens that want it.
TYPE_TABLE(ImageSimpleDissolveProperty, Component);
// In no scene: kept for screens that want it.
TYPE_TABLE(SpriteCutoutCellProperty, Component, FIELD(cellID));

Vector4 ImageSimpleDissolveProperty::SecondChannel() const {
    const Image* image = Get<Image>();
    if (!image) return {1, 1, 0, 0};
    const Vector2 from(image->part.x, image->part.y), to(image->part.z, image->part.w);
    return {glm::min(from, to), glm::max(from, to)};
}
