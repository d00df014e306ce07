#pragma once
#include "engine/scene/Component.h"

// The component that an object always has, by its template or scene file. Where a damaged one lacks it, this throws
// MissingReference; Get gives none.
template <class T> T& Need(const Object* object) {
    if (T* found = object ? object->Get<T>() : nullptr) return *found;
    ThrowMissingReference(TypeNameOf<T>());
}
template <class T> T& Need(const Component* component) { return Need<T>(component ? component->object : nullptr); }
