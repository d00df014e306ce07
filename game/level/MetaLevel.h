#pragma once
#include "engine/scene/Component.h"
#include "game/level/LevelData.h"

struct KeyLockMaterials {
    BallTypes lockColor = BallTypes::None;
    const Material* mat = nullptr;
};
struct BallsMaterials {
    BallTypes ballType = BallTypes::None;
    const Material* mat = nullptr;
};
struct BallsColors {
    BallTypes ballType = BallTypes::None;
    Color color;
};

// The materials of one ground theme.
struct MetaLevelColor {
    LevelColor levelColor = LevelColor::Default;
    const Material* ground = nullptr;
    const Material* Wallblock1 = nullptr;
    const Material* Wallblock2 = nullptr;
    const Material* Wallblock3 = nullptr;
    const Material* Wallblock2Transparent = nullptr;            // of temporary waiting slots
    const Material* Wallblock3Transparent = nullptr;
    const Material* ConveyorCornerMaterial = nullptr;
    const Material* ConveyorShadowMaterial = nullptr;
};

// The look of everything that has a colour. Each of the two arts has one in the gameplay scene; nothing
// changes it. An unknown colour takes the first entry of its table.
class MetaLevel : public Component {
public:
    static const MetaLevel* InUse();            // of the level in play; none without one
    static const MetaLevelColor* GroundInUse(); // the ground theme of that level

    std::vector<MetaLevelColor> levelColors;    // holds a Default
    std::vector<KeyLockMaterials> keyLockMaterials;
    std::vector<BallsMaterials> ballsMaterials;
    std::vector<BallsMaterials> bucketMaterials;
    std::vector<BallsMaterials> ballsMaterials3000;             // of buckets that wait under an elevator
    std::vector<BallsColors> ballsColors;
    const Material* OutlineMask = nullptr;
    const Material* OutlineFill = nullptr;

    const Material* KeyLockMaterial(BallTypes color) const;
    const Material* BallMaterial(BallTypes color) const;
    const Material* BucketMaterial(BallTypes color) const;
    const Material* ElevatorMaterial(BallTypes color) const;    // none for an unknown colour
    const Material* HiddenMaterial() const;                     // of buckets; none without an entry
    const Color* TextColor(BallTypes color) const;              // none for an unknown colour
    const MetaLevelColor* Theme(LevelColor color) const;        // else the Default one, else none
};
