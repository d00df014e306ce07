#include "engine/base/TypeTable.h"
#include "engine/render/MeshRenderer.h"
#include "game/end_of_level/PictureStage.h"

namespace {

// Turns all meshes below its object into holes: the painter draws them first and only into the depth, so that one
// looks through the board and the ground there.
class HoleSetup : public Component {
public:
    void SetupHole() {
        PictureStage::PutOnLayer(object, holeLayer);
        for (MeshRenderer* mesh : object->GetAllInChildren<MeshRenderer>(true)) mesh->isHole = true;
    }

    int holeLayer = 8;

protected:
    void OnStart() override { SetupHole(); }
};

}

// In no scene: the elevators have a floor of their own.
TYPE_TABLE(HoleSetup, Component, FIELD(holeLayer), METHOD(SetupHole));
