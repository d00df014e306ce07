/*
 * Gives scenes and preference keys one spelling each, so that the code that writes a key and the
 * code that reads it can't drift apart. Stored values are found by these texts: changing one, even
 * to mend its spelling, loses what players have saved under it.
 */
#pragma once

// Names of scenes and of preferences that several parts of the game share.
class ConstString {
public:
    static constexpr const char* INITIALIZER_SCENE = "Initializer";
    static constexpr const char* MAINMENU_SCENE = "MainMenu";
    static constexpr const char* GAME_SCENE = "SampleScene";
    // Names the same scene as GAME_SCENE, so the two have to change together.
    static constexpr const char* SAMPLE_SCENE = "SampleScene";
    static constexpr const char* DEFUALT_GIVEN = "DefualtGiven";
    static constexpr const char* CASHRANDOMLEVELS = "CashRandomLevels";
    static constexpr const char* Language = "Language";
    static constexpr const char* LanguageDevicePhone = "LanguageDevicePhone";
    // Works the other way round from its name: ChooseLevelSource loads locally when this is 0.
    static constexpr const char* DEBUG_LOAD_LEVEL_LOCAL = "DEBUG_LoadLevelsLocally";
    static constexpr const char* DEBUG_USE_NEW_ART = "DEBUG_UseNewArt";
    static constexpr const char* BOOSTER_EXTRA_SLOT = "ExtraSlotCount";
    static constexpr const char* BOOSTER_MOVE_BUCKET = "MoveBlockedBucketCount";
    static constexpr const char* BOOSTER_FILL_BUCKET = "FillABucketCount";
    static constexpr const char* BOOSTER_SHUFFLE = "ShuffleBoosterCount";
    static constexpr const char* BOOSTER_STASH = "StashBoosterCount";
    static constexpr const char* BOOSTER_MANIA = "ManiaBoosterCount";
    static constexpr const char* BOOSTER_4 = "BoosterCount4";
};
