// What is active and can be seen, by kind: cameras walk through these flat lists. Only this folder's components use it.
#pragma once
#include "engine/base/PerRun.h"

#include <algorithm>
#include <vector>

class Camera;

struct SceneDrawing {
    template <class T> static inline PerRun<std::vector<T*>> shown;

    template <class T> static void Add(T* component) { shown<T>->push_back(component); }
    template <class T> static void Remove(T* component) {
        std::vector<T*>& all = *shown<T>;
        if (const auto found = std::find(all.begin(), all.end(), component); found != all.end()) {
            *found = all.back();
            all.pop_back();
        }
    }

    static void Draw(const Camera& camera);  // into the present target
};
