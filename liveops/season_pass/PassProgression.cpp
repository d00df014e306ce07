#include "liveops/season_pass/PassProgression.h"

namespace GlimraPass {
PerRun<Ref<PassProgression>> PassProgression::instance;

void PassProgression::AddTokens(int) {}  // unbuilt
void PassProgression::QueueDeferredTokensFromFirstUnlockWin(int) {}  // unbuilt
}
