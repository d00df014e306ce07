#include "liveops/offers/endless/EndlessOfferMeshGraphic.h"
#include "engine/base/TypeTable.h"
#include "engine/ui/Sprite.h"

TYPE_TABLE(EndlessOfferMeshGraphic, Graphic, FIELD(sprite));

void EndlessOfferMeshGraphic::Draw(Pen& pen) {
    mesh.clear();
    BuildMesh(pen.Size(), mesh);
    for (PenCorner& corner : mesh) {
        corner.position = pen.Size() / 2.0f + Vector2(corner.position.x, -corner.position.y);
        corner.place.y = 1 - corner.place.y;
    }
    for (size_t first = 0; first + 4 <= mesh.size(); first += 4) pen.Shape(&mesh[first], sprite);
}
