/*
 * Lends out effect objects from one pool per path. PlayFX makes the manager if there is none,
 * SpawnInternal takes an idle object or creates one, and DespawnLater brings it back after the
 * delay.
 */
#include "game/level/FXPoolManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Particles.h"
#include "engine/scene/Assets.h"
#include "engine/scene/ObjectFiles.h"

TYPE_TABLE(FXPoolManager, Component);

PerRun<Ref<FXPoolManager>> FXPoolManager::Instance;

void FXPoolManager::OnWake() {
    if (Instance) return object->Destroy();
    Instance = this;
    object->KeepAcrossScenes();
}

void FXPoolManager::OnDestroy() {
    // A second manager destroys itself in OnWake; its end must not clear the reference to the
    // first.
    if (Instance == this) Instance = nullptr;
}

Object* FXPoolManager::PlayFX(
    std::string_view resourcePath, Vector3 position, Quaternion rotation, Object* parent, float autoDespawnDelay) {
    // Counts on OnWake having run by the time AddComponent returns, as Instance is used right
    // after.
    if (!Instance) Object::Create("[FXPoolManager]")->AddComponent<FXPoolManager>();
    return resourcePath.empty() ? nullptr
                                : Instance->SpawnInternal(resourcePath, position, rotation, parent, autoDespawnDelay);
}

FXPoolManager::Pool* FXPoolManager::FindPool(std::string_view path) {
    for (Pool& pool : _pools)
        if (pool.path == path) return &pool;
    const Template* effect = ObjectFiles::HasTemplate(path) ? LoadAsset<Template>(path) : nullptr;
    if (!effect) return nullptr;
    _pools.push_back({std::string(path), effect, Vector3(1), {}});
    // Points into the vector, so a new pool may leave it dangling. Don't keep it over a wait:
    // DespawnLater holds the path and searches again.
    return &_pools.back();
}

Object* FXPoolManager::SpawnInternal(
    std::string_view path, Vector3 position, Quaternion rotation, Object* parent, float delay) {
    Pool* pool = FindPool(path);
    if (!pool) {
        LogWarning("[FXPoolManager] Prefab not found at path: {0}", path);
        return nullptr;
    }
    Object* instance = nullptr;
    // Entries whose object has gone are dropped on the way to the first live one.
    while (!instance && !pool->idle.empty()) {
        instance = pool->idle.front();
        pool->idle.erase(pool->idle.begin());
    }
    if (!instance) {
        instance = pool->effect->Create();
        pool->scale = instance->LocalScale();
    }
    instance->SetParent(parent);
    instance->SetPose(position, rotation);
    // Undoes any scaling since the last use.
    instance->SetLocalScale(pool->scale);
    instance->SetActive(true);
    Particles::RestartAll(instance);
    DespawnLater(pool->path, instance, delay);
    return instance;
}

Routine FXPoolManager::DespawnLater(std::string path, Ref<Object> instance, float delay) {
    co_await Seconds(delay);
    Pool* pool = FindPool(path);
    if (!instance || !instance->IsActive() || !pool) co_return;
    instance->SetActive(false);
    // Under the manager, which is kept across scenes, an idle effect outlives the scene it played
    // in.
    instance->SetParent(object);
    pool->idle.push_back(instance);
}

void FXPoolManager::ClearPools() {
    for (Pool& pool : _pools)                   // which stay: effects that still play come back to them
        for (Object* instance : std::exchange(pool.idle, {}))
            if (instance) instance->Destroy();
}
