#pragma once
#include "game/fwd.h"

// Sends the targets of send boxes into slots, at once or as soon as a slot is free. One for the run;
// the level root resets it with each level.
class SendBoxDispatcher {
public:
    static void RegisterPrefabs(const Template* marker, const Template* spring, float springYOffset, float springYaw);
    static void SetupDesignatedTargets();       // once the buckets and send boxes of the level stand
    static void Trigger(Bucket* sender, int id, float launchDelay);
    static void SendPending();  // of the targets that wait, the first that finds a slot takes it
    static void Reset();
};
