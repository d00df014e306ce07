/*
 * Keeps the player's flags for the faster belt in the preferences, where 1 means yes and any other
 * value no, and saves on every write. The tutorial's getters and setters first carry the older
 * single flag over into the two steps, so callers needn't ask for that.
 */
#include "liveops/offers/conveyor_speed/ConveyorSpeedOfferProduct.h"
#include "engine/base/PerRun.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"

static PerRun<bool> _speedUpTutorialPrefsMigrated;

static bool IsSet(const char* key) { return Preferences::GetInt(key) == 1; }

static void Set(const char* key, bool value) {
    Preferences::SetInt(key, value);
    SaveOrLog();
}

bool ConveyorSpeedOfferProduct::IsPurchased() { return IsSet(PlayerPrefsKey); }
bool ConveyorSpeedOfferProduct::SpeedBoostOn() { return IsSet(SpeedBoostOnKey); }
void ConveyorSpeedOfferProduct::SetSpeedBoostOn(bool isOn) { Set(SpeedBoostOnKey, isOn); }

void ConveyorSpeedOfferProduct::EnsureSpeedUpTutorialPrefsMigrated() {
    // Marked as done before anything is written, so the older flag is looked at once a run.
    if (std::exchange(*_speedUpTutorialPrefsMigrated, true) || !IsSet(SpeedUpTutorialDoneKey)) return;
    Set(SpeedUpTutorialOnPhaseDoneKey, true);
    Set(SpeedUpTutorialOffPhaseDoneKey, true);
}

bool ConveyorSpeedOfferProduct::SpeedUpTutorialOnPhaseDone() {
    EnsureSpeedUpTutorialPrefsMigrated();
    return IsSet(SpeedUpTutorialOnPhaseDoneKey);
}

bool ConveyorSpeedOfferProduct::SpeedUpTutorialOffPhaseDone() {
    EnsureSpeedUpTutorialPrefsMigrated();
    return IsSet(SpeedUpTutorialOffPhaseDoneKey);
}

void ConveyorSpeedOfferProduct::SetSpeedUpTutorialOnPhaseDone(bool isDone) {
    // Before the write, or a later migration could overwrite a step that was just set to false.
    EnsureSpeedUpTutorialPrefsMigrated();
    Set(SpeedUpTutorialOnPhaseDoneKey, isDone);
}

void ConveyorSpeedOfferProduct::SetSpeedUpTutorialOffPhaseDone(bool isDone) {
    EnsureSpeedUpTutorialPrefsMigrated();
    Set(SpeedUpTutorialOffPhaseDoneKey, isDone);
}
