// The bodies of the typed look-ups of Object.h.
#pragma once
#include "engine/scene/Object.h"

class Component;
namespace scene {
// Steps through all objects of all loaded scenes in order of the tree; false from visit ends it.
void VisitObjects(bool includeInactive, bool (*visit)(Object* object, void* context), void* context);

// A dynamic_cast that asks once for each class: look-ups make thousands in a frame, and most don't fit, which takes
// longest to find out. Components of one class have the same table of virtual functions at their beginning.
template <class T> T* Cast(Component* component) {
    struct Answer {
        const void* table = nullptr;
        ptrdiff_t offset = 0;                   // of the T within the component
        bool fits = false;
    };
    static Answer answers[32];                  // by table; two that share a place only take turns
    const void* const table = *reinterpret_cast<const void* const*>(component);
    const auto number = reinterpret_cast<uintptr_t>(table);
    Answer& answer = answers[(number >> 5 ^ number >> 10) % 32];
    if (answer.table != table) {
        T* const found = dynamic_cast<T*>(component);
        answer = {
            table, found ? reinterpret_cast<char*>(found) - reinterpret_cast<char*>(component) : 0, found != nullptr};
    }
    return answer.fits ? reinterpret_cast<T*>(reinterpret_cast<char*>(component) + answer.offset) : nullptr;
}
}

template <class T> T* Object::Get() const {
    for (Component* component : components)
        if (T* found = scene::Cast<T>(component)) return found;
    return nullptr;
}

template <class T, class Visit> bool Object::VisitChildren(bool includeInactive, Visit&& visit) const {
    if (!includeInactive && !isActive) return true;
    for (size_t i = 0; i < components.size(); i++)
        if (T* found = scene::Cast<T>(components[i]))
            if (!visit(found)) return false;
    for (size_t i = 0; i < children.size(); i++)
        if (!children[i]->VisitChildren<T>(includeInactive, visit)) return false;
    return true;
}

template <class T> T* Object::GetInChildren(bool includeInactive) const {
    T* first = nullptr;
    VisitChildren<T>(includeInactive, [&](T* found) {
        first = found;
        return false;
    });
    return first;
}

template <class T> T* Object::GetInParents(bool includeInactive) const {
    for (const Object* at = this; at; at = at->parent)
        if (includeInactive || at->isActive)
            if (T* found = at->Get<T>()) return found;
    return nullptr;
}

template <class T> std::vector<T*> Object::GetAll() const {
    std::vector<T*> all;
    for (Component* component : components)
        if (T* found = scene::Cast<T>(component)) all.push_back(found);
    return all;
}

template <class T> std::vector<T*> Object::GetAllInChildren(bool includeInactive) const {
    std::vector<T*> all;
    VisitChildren<T>(includeInactive, [&](T* found) {
        all.push_back(found);
        return true;
    });
    return all;
}

template <class T> std::vector<T*> FindAll(bool includeInactive) {
    std::vector<T*> all;
    scene::VisitObjects(
        includeInactive,
        [](Object* object, void* context) {
            for (Component* component : object->Components())
                if (T* found = scene::Cast<T>(component)) static_cast<std::vector<T*>*>(context)->push_back(found);
            return true;
        },
        &all);
    return all;
}

template <class T> T* FindFirst(bool includeInactive) {
    T* first = nullptr;
    scene::VisitObjects(
        includeInactive, [](Object* object, void* context) { return !(*static_cast<T**>(context) = object->Get<T>()); },
        &first);
    return first;
}
