#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// Plays short particle effects by path and uses their objects again. Made by the first PlayFX;
// it and its idle effects live for the whole run.
class FXPoolManager : public Component {
public:
    static PerRun<Ref<FXPoolManager>> Instance;

    // The effect that now plays, or none when the path leads nowhere. It comes back after the delay, in seconds
    // of game time. Without a parent it stands in the scene.
    static Object* PlayFX(std::string_view resourcePath, Vector3 position, Quaternion rotation = Quaternion(1, 0, 0, 0),
        Object* parent = nullptr, float autoDespawnDelay = 2.5f);
    void ClearPools();

protected:
    void OnWake() override;
    void OnDestroy() override;

private:
    struct Pool {
        std::string path;
        const Template* effect = nullptr;
        Vector3 scale{1};                       // that the template gives it
        std::vector<Ref<Object>> idle;          // first in, first out; one may have gone with its scene
    };
    Pool* FindPool(std::string_view path);
    Object* SpawnInternal(std::string_view path, Vector3 position, Quaternion rotation, Object* parent, float delay);
    Routine DespawnLater(std::string path, Ref<Object> instance, float delay);

    std::vector<Pool> _pools;
};
