/*
 * Finds a page's icon by its key and tints it from a fixed table.
 */
#include "qa/pages/CustomDebuggerIcons.h"
#include "engine/scene/Assets.h"
#include "engine/ui/Sprite.h"
#include "sdk/debugger/Screen.h"

namespace {
struct Tint {
    const char* iconKey;
    float red, green, blue;
};
// The keys have to match those the pages pass to their constructors, such as "collection_bar".
constexpr Tint DefaultTints[] = {
    {"glimra_journey", 0.35f, 0.75f, 1},
    {"glimra_rush", 1, 0.45f, 0.35f},
    {"collection_bar", 1, 0.72f, 0.25f},
    {"glimra_pass", 0.95f, 0.8f, 0.25f},
    {"glimra_race", 0.55f, 0.75f, 1},
    {"weekly_objectives", 0.45f, 0.9f, 0.55f},
    {"offer_popups", 0.85f, 0.55f, 1},
    {"zubrik", 0.4f, 0.85f, 1},
    {"qa_bug_tests", 1, 0.4f, 0.4f},
};
}

void CustomDebuggerIcons::Apply(Screen& screen, const std::string& iconKey) {
    // A page without a key keeps the image and colour it has.
    if (iconKey.empty()) return;
    screen.image = Load(iconKey);
    // A key that is missing from the table still gets its icon, and the colour stays as it was.
    for (const Tint& tint : DefaultTints)
        if (iconKey == tint.iconKey) screen.imageColor = {tint.red, tint.green, tint.blue, 1};
}

const Sprite* CustomDebuggerIcons::Load(const std::string& iconKey) {
    return LoadAsset<Sprite>("DebuggerIcons/" + iconKey);
}
