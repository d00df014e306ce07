#pragma once

class LightBlocker;

// The traffic lights of each group: they turn green together, once all of them are yellow.
// Lights come and go by themselves; a group ends with its last light.
class LightGroupCoordinator {
public:
    static void Register(LightBlocker* light, int groupId);
    static void Unregister(LightBlocker* light, int groupId);
    static void NotifyMemberTurnedYellow(int groupId);
};
