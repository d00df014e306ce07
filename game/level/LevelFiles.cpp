// Levels as files: content/levels/NAME.json. The default record, which nobody plays, lies with the settings.
#include "engine/base/Content.h"
#include "engine/base/Exceptions.h"
#include "engine/base/Json.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "game/level/LevelData.h"

static const void* LoadLevel(std::string_view name) {
    std::string file = "levels/" + std::string(name) + ".json", text;
    // The name of the file is reassigned within the condition, so that the messages below name the
    // file that was really read.
    if (!Content::Read(file, text) && !Content::Read(file = "settings/" + std::string(name) + ".json", text))
        return nullptr;
    auto* level = new LevelData{.name = std::string(name)};     // kept for the process
    const JsonReading reading{.onProblem = [&](std::string_view where, std::string_view problem) {
        LogError("{0}: {1}: {2}", file, where, problem);
    }};
    // Text that can't be parsed is logged, and the level is still returned, with its name and
    // default fields. Only a file that is found in neither folder gives null.
    try {
        ReadJson(JsonValue::ParseContent(text), *FindType(typeid(LevelData)), level, reading);
    } catch (const FormatException& error) {
        LogError("{0}: {1}", file, error.Message());
    }
    return level;
}
// Constructing this static object registers LoadLevel as the loader for LevelData.
static AssetLoader levels(typeid(LevelData), &LoadLevel);
