// Ties the device to the run of the game: whether it reaches the outside world, where it
// saves, and saving at pause and at the end.
#include "engine/platform/Device.h"
#include "engine/platform/Files.h"
#include "engine/platform/Http.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/SaveOrLog.h"
#include "engine/scene/Run.h"

static void SaveAll() {
    const SavesTogether saves;                  // the backup never knows more than the preferences
    SaveOrLog(Preferences::File());
    SaveOrLog(Preferences::Backup());
}

namespace {
// Ends after all components and before the preferences, which are older.
struct SavingAtEnd {
    ~SavingAtEnd() {
        if (!Run::Current()->WasKilled()) SaveAll();
    }
};
}
static constinit PerRun<SavingAtEnd> savingAtEnd;

static StartupHook openDevice(StartupPhase::Earliest, -1000, "device", [] {
    const RunOptions& options = Run::Current()->Options();
    Device::SetHasPlayer(!options.isHeadless);
    Http::SetTransport(options.isHeadless ? HttpTransport(&Http::Offline) : nullptr);
    Files::SetSaveFolder(options.saveFolder.empty() && !options.isHeadless ? Files::UserFolder() : options.saveFolder);
    Preferences::File();
    Preferences::Backup();
    savingAtEnd.Get();
    Run::pauseChanged->Add(+[](bool isPaused) {
        if (isPaused) SaveAll();
    });
    Run::quitting->Add(&SaveAll);               // while what waits for it can still be told
});
static StartupHook checkSave(StartupPhase::Earliest, -950, "save", &Preferences::CheckSaveIsInReach);
