#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

namespace GlimraPass {
// The player's tokens and tiers in the running season. One for the run.
class PassProgression : public Component {
public:
    static PerRun<Ref<PassProgression>> instance;

    void AddTokens(int amount);
    static void QueueDeferredTokensFromFirstUnlockWin(int amount);  // held back until the pass opens for the first time
};
}
