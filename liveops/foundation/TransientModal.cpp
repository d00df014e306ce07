#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "liveops/foundation/MainMenuPopupCollision.h"

namespace {
// A screen of the menu that belongs to no event, such as the languages: while it is up, nothing opens by itself.
class TransientModal : public Component {
protected:
    void OnEnable() override { MainMenuPopupCollision::PushTransientModal(object->name); }
    void OnDisable() override { MainMenuPopupCollision::PopTransientModal(); }
};
}

TYPE_TABLE(TransientModal, Component);
