#pragma once
#include <string>

// Paths of templates that the game asks for by name.
class ResourcePaths {
public:
    static constexpr const char* WAITING_AREA = "Prefabs/WaitingArea";
    static constexpr const char* WAITING_AREA_TEMP = "Prefabs/WaitingAreaTemp";
    static constexpr const char* STASH_BOOSTER = "Prefabs/StashBooster";
    static constexpr const char* MANIA_BOOSTER = "Prefabs/ManiaBooster";
    static constexpr const char* PICKER_BOOSTER = "Prefabs/PickerBooster";

    static std::string WaitingAreaAB();         // in the folder of the art in use
    static std::string WaitingAreaTempAB();
};
