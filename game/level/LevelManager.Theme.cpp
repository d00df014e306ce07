// How LevelManager gives the scene the colours of its level.
#include "game/level/LevelManager.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/render/Ground.h"
#include "engine/render/MeshRenderer.h"
#include "game/level/MetaLevel.h"
#include "game/level/WallPartManager.h"

// Returns the theme that ConstructLevel hands on to the belt; null leaves the belt in its own
// materials. wallPartManager must have been looked up before: without it the default theme is
// returned and nothing here is coloured.
const MetaLevelColor* LevelManager::SetLevelColor(const LevelData& levelData) {
    const MetaLevel* themes = metaLevel();
    if (!themes) return nullptr;
    if (!wallPartManager) return themes->Theme(LevelColor::Default);
    const MetaLevelColor* theme = themes->Theme(levelData.groundColor);
    if (!theme) return nullptr;
    LogInfo("Ground Color: {0}, Meta Found: {1}", EnumName(levelData.groundColor), EnumName(theme->levelColor));
    if (ground && theme->ground) {
        ground->nearColor = theme->ground->color;
        ground->farColor = theme->ground->shade;
    }
    if (itemAreaRenderer && theme->Wallblock3) itemAreaRenderer->SetSharedMaterial(theme->Wallblock3);
    // Only stored here. ConstructLevel asks for the walls later, so they find it set.
    wallPartManager->wallMaterial = theme->Wallblock1;
    return theme;
}
