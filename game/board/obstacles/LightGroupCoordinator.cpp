/*
 * Keeps the lights of each group together and turns them green once all of them are yellow. The
 * lights of a group must be registered before the first one reports yellow, or it would pass for
 * the whole group.
 */
#include "game/board/obstacles/LightGroupCoordinator.h"
#include "engine/base/PerRun.h"
#include "game/board/obstacles/LightBlocker.h"
#include <algorithm>
#include <map>
#include <vector>

namespace {
struct LightGroup {
    std::vector<Ref<LightBlocker>> lights;      // in the order of their registration
    bool isResolving = false;                   // turns green, or has
};
}
static PerRun<std::map<int, LightGroup>> groups;

void LightGroupCoordinator::Register(LightBlocker* light, int groupId) {
    auto& lights = (*groups)[groupId].lights;
    if (std::none_of(lights.begin(), lights.end(), [=](LightBlocker* each) { return each == light; }))
        lights.push_back(light);
}

void LightGroupCoordinator::Unregister(LightBlocker* light, int groupId) {
    const auto group = groups->find(groupId);
    if (group == groups->end()) return;
    std::erase_if(group->second.lights, [=](LightBlocker* each) { return !each || each == light; });
    // Dropping an empty group also drops isResolving, so its id can start afresh.
    if (group->second.lights.empty()) groups->erase(group);
}

void LightGroupCoordinator::NotifyMemberTurnedYellow(int groupId) {
    const auto group = groups->find(groupId);
    if (group == groups->end() || group->second.isResolving) return;
    // A copy, because a light that leaves during the loop below changes the group's own list.
    const std::vector<Ref<LightBlocker>> lights = group->second.lights;
    const auto isYellow = [](const LightBlocker* light) {
        return light && light->Phase == LightBlocker::LightBlockPhase::WatchClearYellow;
    };
    // A light that no longer exists counts as not yellow and holds the group back until Unregister
    // sweeps it out.
    if (!std::all_of(lights.begin(), lights.end(), isYellow)) return;
    group->second.isResolving = true;
    for (LightBlocker* light : lights)
        if (light) light->BeginGreenResolve();
}
