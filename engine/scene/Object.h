#pragma once
#include "engine/base/Math.h"
#include "engine/base/Ref.h"
#include "engine/fwd.h"

// A thing in a scene: a name, a pose, children, and components that make it do something.
// Made by Create, a template or a scene file; goes with its parent or its scene.
class Object final : public Living {
public:
    static Object* Create(std::string name = "Object", Object* parent = nullptr);
    void Destroy();                             // at the frame's end; until then it stays findable and a child
    void DestroyNow();                          // its life ends inside this call, its memory goes with the frame
    void KeepAcrossScenes();                    // only for objects without a parent
    bool IsBeingDestroyed() const;              // itself or with a parent

    std::string name;
    std::string tag;
    int layer = 0;

    // Three questions: switched on itself; on with all its parents; a component's own switch.
    void SetActive(bool active);
    bool IsActiveSelf() const { return isActiveSelf; }
    bool IsActive() const { return isActive; }

    Object* Parent() const { return parent; }
    void SetParent(Object* newParent, bool keepWorldPose = true);
    int ChildCount() const { return int(children.size()); }
    Object* Child(int index) const { return children[size_t(index)]; }
    const std::vector<Object*>& Children() const { return children; }
    int SiblingIndex() const;
    void SetSiblingIndex(int index);
    void SetAsFirstSibling() { SetSiblingIndex(0); }
    void SetAsLastSibling();
    bool IsChildOf(const Object* ancestor) const;           // true for itself
    Object* Find(std::string_view path) const;  // "Panel/Button": names of children, inactive too; none when missing
    std::string Path() const;  // from the scene's root, for log lines

    // Pose. Positions are in units, rotations turn about z, x, y in this order.
    Vector3 LocalPosition() const { return localPosition; }
    Quaternion LocalRotation() const { return localRotation; }
    Vector3 LocalScale() const { return localScale; }
    void SetLocalPosition(Vector3 position) {
        localPosition = position;
        PoseChanged();
    }
    void SetLocalRotation(Quaternion rotation) {
        localRotation = rotation;
        PoseChanged();
    }
    void SetLocalScale(Vector3 scale) {
        localScale = scale;
        PoseChanged();
    }
    void SetLocalScale(float scale) { SetLocalScale(Vector3(scale)); }
    Vector3 LocalEuler() const;
    void SetLocalEuler(Vector3 degrees);
    Vector3 Position() const;
    Quaternion Rotation() const;
    Vector3 Scale() const;  // of the world, without shear
    void SetPosition(Vector3 position);
    void SetRotation(Quaternion rotation);
    void SetPose(Vector3 position, Quaternion rotation);
    Vector3 Right() const { return Rotation() * Vector3(1, 0, 0); }
    Vector3 Up() const { return Rotation() * Vector3(0, 1, 0); }
    Vector3 Forward() const { return Rotation() * Vector3(0, 0, 1); }
    const Matrix& ToWorld() const;
    Vector3 PointToWorld(Vector3 local) const;
    Vector3 PointToLocal(Vector3 world) const;
    // Differs after each change of the world pose.
    uint32_t PoseVersion() const {
        if (isPoseDirty) ToWorld();
        return poseVersion;
    }
    // The same for all objects together; who keeps many poses looks here first.
    static uint32_t PoseChanges() { return poseChanges; }

    // Components. T may be an interface. The All… forms give them in order of the tree.
    template <class T> T* AddComponent() {
        auto* component = new T();
        Attach(component);
        return component;
    }
    template <class T> T* Get() const;  // the first one, or none
    template <class T> T* GetInChildren(bool includeInactive = false) const;  // itself first
    template <class T> T* GetInParents(bool includeInactive = false) const;  // itself first, then the nearest
    template <class T> std::vector<T*> GetAll() const;
    template <class T> std::vector<T*> GetAllInChildren(bool includeInactive = false) const;
    const std::vector<Component*>& Components() const { return components; }

private:
    friend class Component;
    friend class Scene;
    friend class SceneRuntime;  // wakes, starts, steps and removes; see SceneRuntime.h
    Object() = default;
    ~Object() override = default;
    void Attach(Component* component);
    void MoveToScene(Scene* newScene);
    std::vector<Object*>& Siblings() const;
    void PoseChanged() {
        poseChanges++;
        if (isPoseDirty) poseVersion++;
        else MarkPoseDirty();
    }
    void MarkPoseDirty();  // with all children: below a dirty object all are dirty
    template <class T, class Visit> bool VisitChildren(bool includeInactive, Visit&& visit) const;

    Object* parent = nullptr;
    std::vector<Object*> children;
    std::vector<Component*> components;
    Scene* scene = nullptr;
    Vector3 localPosition{0}, localScale{1};
    Quaternion localRotation{1, 0, 0, 0};
    mutable Matrix toWorld{1};
    mutable bool isPoseDirty = true;
    uint32_t poseVersion = 1;
    inline static uint32_t poseChanges = 0;
    bool isActiveSelf = true, isActive = false;
    bool isBeingDestroyed = false;  // asked for
    bool isEnding = false;  // its components are being told, or its life is over
};

// Look-ups over all loaded scenes, in order of the tree; includeInactive finds switched-off ones too.
Object* FindObject(std::string_view name);  // active ones only; a path may start with "/"
Object* FindObjectWithTag(std::string_view tag);
template <class T> T* FindFirst(bool includeInactive = false);
template <class T> std::vector<T*> FindAll(bool includeInactive = false);

#include "engine/scene/ObjectTemplates.h"
