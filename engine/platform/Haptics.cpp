/*
 * Records haptics per run; the switch is stored as "off", so its initial false lets them play.
 */
#include "engine/platform/Haptics.h"

#include "engine/base/PerRun.h"

static PerRun<std::vector<Haptic>> played;
static PerRun<bool> isOff;
void Haptics::Play(Haptic haptic) {
    if (!*isOff) played->push_back(haptic);
}
void Haptics::SetEnabled(bool enabled) { *isOff = !enabled; }
const std::vector<Haptic>& Haptics::Played() { return *played; }
