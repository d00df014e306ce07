/*
 * Keeps the tree of objects with their poses and finds objects in it; waking, switching and ending
 * are handed to SceneRuntime. Objects without a parent stand in their scene's list, the others in
 * their parent's, and Siblings picks the list from the parent link, so the order of unlinking and
 * linking matters. A change of pose marks the object and those below it as dirty, and ToWorld
 * works the matrix out again when somebody asks, parents first.
 */
#include "engine/scene/Object.h"

#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Component.h"
#include "engine/scene/SceneRuntime.h"
#include "engine/scene/Scenes.h"
#include <algorithm>
#include <glm/gtc/quaternion.hpp>
#include <glm/matrix.hpp>

RECORD_TABLE(Object, METHOD(SetActive), METHOD(Destroy));

// ---- life

Object* Object::Create(std::string name, Object* parent) {
    auto* object = new Object;
    object->name = std::move(name);
    object->parent = parent;
    object->scene = parent ? parent->scene : SceneRuntime::Active();
    // A child made while its parent ends counts as ending too, so SetParent can't carry it away.
    object->isEnding = parent && parent->isEnding;
    object->Siblings().push_back(object);
    SceneRuntime::UpdateActivity(object);
    return object;
}

void Object::Destroy() { SceneRuntime::DestroyLater(this); }

void Object::DestroyNow() {
    Object* const self = this;
    SceneRuntime::End({&self, 1});
}

bool Object::IsBeingDestroyed() const {
    for (const Object* at = this; at; at = at->parent)
        if (at->isBeingDestroyed || at->isEnding) return true;
    return false;
}

void Object::KeepAcrossScenes() {
    if (parent) return LogLine(LogLevel::Warning, this, "Only an object without a parent can outlive its scene");
    MoveToScene(SceneRuntime::Kept());
}

void Object::MoveToScene(Scene* newScene) {
    if (scene == newScene) return;
    // Objects with a parent aren't in a scene's list. SetParent links the new parent before it
    // calls this, so the lists stay as they are and just the scene pointers change, down the
    // branch.
    if (!parent) {
        std::erase(scene->roots, this);
        newScene->roots.push_back(this);
    }
    scene = newScene;
    for (Object* child : children) child->MoveToScene(newScene);
}

void Object::SetActive(bool active) {
    if (isActiveSelf == active) return;
    isActiveSelf = active;
    SceneRuntime::UpdateActivity(this);
}

void Object::Attach(Component* component) { SceneRuntime::Join(this, component); }

// ---- the tree

std::vector<Object*>& Object::Siblings() const { return parent ? parent->children : scene->roots; }

void Object::SetParent(Object* newParent, bool keepWorldPose) {
    if (newParent == parent || isEnding) return;
    if (newParent && (newParent->isEnding || newParent->IsChildOf(this)))
        return LogLine(LogLevel::Warning, this, "Can't become a child of {0}", newParent->Path());
    // Read under the old parent; once the link changes, these would give other values.
    const Vector3 position = Position(), scale = Scale();
    const Quaternion rotation = Rotation();

    std::erase(Siblings(), this);
    parent = newParent;
    Siblings().push_back(this);
    if (newParent) MoveToScene(newParent->scene);
    if (keepWorldPose) {
        const Vector3 outer = parent ? parent->Scale() : Vector3(1);
        // World scale 2 under a parent of 4 becomes 0.5. On an axis where the parent's scale is 0
        // no local value could restore it, so the world scale is taken as it is.
        for (int axis = 0; axis < 3; axis++) localScale[axis] = outer[axis] ? scale[axis] / outer[axis] : scale[axis];
        SetPose(position, rotation);
    }
    // Needed without keepWorldPose, too: the matrix still belongs to the old parent.
    PoseChanged();
    SceneRuntime::UpdateActivity(this);
}

int Object::SiblingIndex() const {
    const auto& siblings = Siblings();
    return int(std::find(siblings.begin(), siblings.end(), this) - siblings.begin());
}

void Object::SetSiblingIndex(int index) {
    auto& siblings = Siblings();
    const auto from = siblings.begin() + SiblingIndex();
    const auto to = siblings.begin() + Clamp(index, 0, int(siblings.size()) - 1);
    // The siblings between move by one and keep their order: in A B C D, moving B to 3 gives A C D
    // B, and moving D to 1 gives A D B C.
    if (from < to) std::rotate(from, from + 1, to + 1);
    else std::rotate(to, from, from + 1);
}
void Object::SetAsLastSibling() { SetSiblingIndex(int(Siblings().size()) - 1); }

bool Object::IsChildOf(const Object* ancestor) const {
    for (const Object* at = this; at; at = at->parent)
        if (at == ancestor) return true;
    return false;
}

Object* Object::Find(std::string_view path) const {
    const size_t slash = path.find('/');
    const std::string_view first = path.substr(0, slash);
    for (Object* child : children) {
        if (child->name != first) continue;
        if (slash == path.npos) return child;
        // With two children named Panel, a miss under the first goes on to the second.
        if (Object* found = child->Find(path.substr(slash + 1))) return found;
    }
    return nullptr;
}

std::string Object::Path() const { return parent ? parent->Path() + "/" + name : name; }

// ---- pose

void Object::MarkPoseDirty() {
    isPoseDirty = true;
    poseVersion++;
    // A dirty child can be passed over, as what lies below it is dirty already. Its version may
    // stay too: PoseVersion works the matrix out before it answers, so the next change counts up
    // again.
    for (Object* child : children)
        if (!child->isPoseDirty) child->MarkPoseDirty();
}

const Matrix& Object::ToWorld() const {
    if (!isPoseDirty) return toWorld;
    const glm::mat3 turn = glm::mat3_cast(localRotation);
    if (!parent)
        toWorld = Matrix(Vector4(turn[0] * localScale.x, 0), Vector4(turn[1] * localScale.y, 0),
            Vector4(turn[2] * localScale.z, 0), Vector4(localPosition, 1));
    else {                                      // a product that knows that the last row is 0 0 0 1
        // Making the parent clean first keeps a clean object from standing below a dirty one.
        const Matrix& outer = parent->ToWorld();
        for (int axis = 0; axis < 4; axis++) {
            const Vector3 inner = axis < 3 ? turn[axis] * localScale[axis] : localPosition;
            toWorld[axis] = outer[0] * inner.x + outer[1] * inner.y + outer[2] * inner.z;
        }
        // Only the fourth column is a point; the three axes are directions and don't take the
        // parent's position.
        toWorld[3] += outer[3];
    }
    isPoseDirty = false;
    return toWorld;
}

Vector3 Object::Position() const { return parent ? Vector3(ToWorld()[3]) : localPosition; }

Quaternion Object::Rotation() const {
    Quaternion rotation = localRotation;
    for (const Object* at = parent; at; at = at->parent)
        if (at->localRotation.w != 1) rotation = at->localRotation * rotation;
    return rotation;
}

Vector3 Object::Scale() const {
    if (!parent) return localScale;
    // Turning the world axes back leaves the scale on the diagonal; what stands beside it is shear
    // and is dropped.
    const glm::mat3 straight = glm::mat3_cast(glm::conjugate(Rotation())) * glm::mat3(ToWorld());
    return {straight[0][0], straight[1][1], straight[2][2]};
}

void Object::SetPosition(Vector3 position) { SetLocalPosition(parent ? parent->PointToLocal(position) : position); }
void Object::SetRotation(Quaternion rotation) {
    SetLocalRotation(parent ? glm::conjugate(parent->Rotation()) * rotation : rotation);
}
void Object::SetPose(Vector3 position, Quaternion rotation) {
    SetPosition(position);
    SetRotation(rotation);
}
Vector3 Object::LocalEuler() const { return EulerAngles(localRotation); }
void Object::SetLocalEuler(Vector3 degrees) { SetLocalRotation(Euler(degrees)); }
Vector3 Object::PointToWorld(Vector3 local) const {
    const Matrix& world = ToWorld();
    return Vector3(world[0]) * local.x + Vector3(world[1]) * local.y + Vector3(world[2]) * local.z + Vector3(world[3]);
}
Vector3 Object::PointToLocal(Vector3 world) const {
    // Undoes ToWorld step by step from the root down: position, turn, scale. For a root at (1, 0,
    // 0) with no turn and scale 2, the world's (5, 0, 0) becomes (2, 0, 0). A scale of 0 can't be
    // undone and gives 0.
    Vector3 local = (parent ? parent->PointToLocal(world) : world) - localPosition;
    if (localRotation.w != 1) local = glm::conjugate(localRotation) * local;
    for (int axis = 0; axis < 3; axis++)
        if (localScale[axis] != 1) local[axis] = localScale[axis] ? local[axis] / localScale[axis] : 0;
    return local;
}

// ---- looking up

static bool Visit(
    const std::vector<Object*>& objects, bool includeInactive, bool (*visit)(Object*, void*), void* context) {
    for (size_t i = 0; i < objects.size(); i++) {
        Object* object = objects[i];
        // IsActive includes the parents, so the whole branch can be left out.
        if (!includeInactive && !object->IsActive()) continue;
        if (!visit(object, context) || !Visit(object->Children(), includeInactive, visit, context)) return false;
    }
    return true;
}
void scene::VisitObjects(bool includeInactive, bool (*visit)(Object* object, void* context), void* context) {
    // Kept objects come first, so one of them wins over an equal name in the active scene.
    if (Visit(SceneRuntime::Kept()->Roots(), includeInactive, visit, context))
        Visit(SceneRuntime::Active()->Roots(), includeInactive, visit, context);
}

template <class Fits> static Object* FindActive(Fits fits) {
    struct Search {
        Fits* fits;
        Object* found;
    } search{&fits, nullptr};
    scene::VisitObjects(
        false,
        [](Object* object, void* context) {
            auto* search = static_cast<Search*>(context);
            search->found = (*search->fits)(object);
            return !search->found;
        },
        &search);
    return search.found;
}

Object* FindObject(std::string_view name) {
    const bool fromRoot = name.starts_with('/');
    if (fromRoot) name.remove_prefix(1);
    const size_t slash = name.find('/');
    return FindActive([&](Object* object) -> Object* {
        if ((fromRoot && object->Parent()) || object->name != name.substr(0, slash)) return nullptr;
        if (slash == name.npos) return object;
        Object* below = object->Find(name.substr(slash + 1));
        // Find sees inactive objects, too. None here lets the search go on to the next object with
        // the first name.
        return below && below->IsActive() ? below : nullptr;
    });
}

Object* FindObjectWithTag(std::string_view tag) {
    return FindActive([&](Object* object) { return object->tag == tag ? object : nullptr; });
}
