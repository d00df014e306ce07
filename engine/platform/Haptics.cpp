#include "engine/platform/Haptics.h"

#include "engine/base/PerRun.h"

static PerRun<std::vector<Haptic>> played;
void Haptics::Play(Haptic haptic) { played->push_back(haptic); }
const std::vector<Haptic>& Haptics::Played() { return *played; }
