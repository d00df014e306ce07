/*
 * Builds template paths from the art folder in use; without a LevelManager the result is
 * "Prefabs/WaitingArea" or its Temp counterpart.
 */
#include "game/level/ResourcePaths.h"
#include "game/level/LevelManager.h"

static std::string InArtFolder(const char* name) {
    return (LevelManager::instance ? LevelManager::instance->PrefabFolderPath() : std::string("Prefabs/")) + name;
}
std::string ResourcePaths::WaitingAreaAB() { return InArtFolder("WaitingArea"); }
std::string ResourcePaths::WaitingAreaTempAB() { return InArtFolder("WaitingAreaTemp"); }
