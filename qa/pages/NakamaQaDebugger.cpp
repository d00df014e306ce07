// The page that follows the online account from its settings to the cloud save, with a verdict on each link.
#include "app/services/cloud_save/NakamaProgressionBridge.h"
#include "app/services/cloud_save/ZubrikEconomyCoordinator.h"
#include "app/startup/InitializeManager.h"
#include "backend/core/NakamaApi.h"
#include "backend/core/NakamaSettings.h"
#include "backend/identity/AndroidStickyId.h"
#include "backend/identity/IdentityService.h"
#include "backend/storage/CloudStorageSettings.h"
#include "engine/base/EnumName.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/scene/Scenes.h"
#include "qa/pages/GamePage.h"
#include "qa/pages/NakamaQaInstructions.h"
#include "sdk/DravikServices.h"
#include "sdk/debugger/Debugger.h"
#include <algorithm>

using namespace Nakama;
using namespace VroskTemplate::NakamaIntegration;

namespace {
using Diagnostics = NakamaProgressionDiagnostics;

// ---- words

std::string Status(const char* colour, const char* word, const std::string& details) {
    // The colour wraps the verdict word alone. Empty details drop the dash as well, so Pass()
    // reads PASS and Pass("Enabled") reads PASS - Enabled once WithoutTags has taken the colour
    // off.
    return Format("<color={0}>{1}</color>", colour, word) + (details.empty() ? "" : " - " + details);
}
std::string Pass(const std::string& details = "") { return Status("#62D96B", "PASS", details); }
std::string Wait(const std::string& details = "") { return Status("#F4C95D", "WAIT", details); }
std::string Fail(const std::string& details = "") { return Status("#FF6B6B", "FAIL", details); }
// For conditions whose absence is an error, such as settings that did not load. PassOrWait is for
// those that a sign-in or a sync can still bring about.
std::string PassOrFail(bool passes) { return passes ? Pass() : Fail(); }
std::string PassOrWait(bool passes) { return passes ? Pass() : Wait(); }
std::string YesOrNo(bool isSo) { return isSo ? "Yes" : "No"; }
std::string TrueOrFalse(bool isSo) { return isSo ? "True" : "False"; }
std::string OrDash(const std::string& text) { return text.empty() ? "-" : text; }
// The local and pending levels are plain ints with no way to be absent, so a value below 1 stands
// for none: 0 gives a dash, 1 gives 1.
std::string LevelText(int level) { return level < 1 ? "-" : std::to_string(level); }
// Absence is carried by the optional here, so a loaded 0 prints as 0 where LevelText would print a
// dash.
std::string CloudText(std::optional<int> level) { return level ? std::to_string(*level) : "-"; }

// ---- settings and sign-in

Diagnostics Now() { return NakamaProgressionBridge::Get().GetDiagnostics(); }
// Looked up anew on each call. Null means that the service is not registered, a state the rows
// must handle: InitResult names it, and the Authentication rows turn it into FAIL.
std::shared_ptr<INakamaApiService> Api() { return DravikServices::TryGet<INakamaApiService>(); }

std::string Environment() {
    const auto settings = NakamaSettings::Load();
    if (!settings) return "-";
    // A custom environment takes the place of the built-in one when its name is the active one and
    // its definition is filled in. The test for an empty name keeps an unnamed entry from matching
    // when no custom environment is chosen.
    for (const NakamaCustomEnvironmentDefinition& custom : settings->customEnvironments)
        if (custom.name == settings->activeCustomEnvironmentName && !custom.name.empty() && !custom.IsEmpty())
            return custom.name + " (custom)";
    // Reached when no custom entry qualifies, also when the active name matches nothing in the
    // list.
    return EnumName(settings->environment);
}

// Missing settings and an empty host both show as a dash; the Settings loaded row tells the two
// apart.
std::string ServerHost() {
    return NakamaSettings::Load() ? OrDash(NakamaSettings::Load()->EnvironmentDefinition().host) : "-";
}

std::string StickyId() {                        // empty until it is ready
    // A missing service and an id that is still being prepared give the same empty text, so
    // callers need one test, empty(), before they use the id.
    const auto identity = DravikServices::TryGet<IIdentityService>();
    return identity && identity->IsStickyIdReady() ? identity->GetStickyId() : "";
}
// Twelve characters of the hash are enough to see whether an id is the same before and after a
// reinstall, without showing the id itself. Unlike the id, this text may go into the report.
std::string Fingerprint() { return StickyId().empty() ? Wait("Identity not ready") : Hash(StickyId()).substr(0, 12); }

// The id alone signs the account in, so it leaves the device only with the hub's debugger switch.
std::string StickyIdToCopy() {
    // Tested first because Fingerprint would answer with a coloured WAIT verdict, and this text
    // goes to the clipboard.
    if (StickyId().empty()) return "Not ready";
    // A missing InitializeManager counts as the switch being off, so the fingerprint is copied
    // instead of the id.
    return InitializeManager::instance && InitializeManager::instance->isDebuggerActive ? StickyId() : Fingerprint();
}

std::string AndroidBackup() {
    // Three states: no value means the manifest has not been read, which is WAIT and not FAIL. A
    // PASS speaks of the permission alone; it does not show that a backup was made or restored.
    const std::optional<bool> isAllowed = AndroidBackedUpGuidStorage::BackupAllowedByManifest();
    if (!isAllowed) return Wait("Not checked yet");
    return *isAllowed ? Pass("Manifest allows backup; restore not verified")
                      : Fail("Backup disabled in installed manifest");
}

std::string ResolverClass() {
    // Trimmed so that a setting made of blanks counts as not configured.
    return CloudStorageSettings::Load() ? std::string(Trim(CloudStorageSettings::Load()->conflictResolverClass)) : "";
}
std::string StorageResolver() {
    // Cuts an assembly-style name down to its class: "A.B.Merge, C" loses everything from the
    // comma, then everything up to the last dot, and leaves Merge. With no comma, find gives npos
    // and substr keeps the whole text; with no dot, npos + 1 wraps to 0 and the name stays whole.
    const std::string name = ResolverClass().substr(0, ResolverClass().find(','));
    return ResolverClass().empty() ? Fail("Not configured") : Pass(name.substr(name.rfind('.') + 1));
}

std::string InitResult() {
    if (!Api()) return "Service unavailable";
    // Asked before the last result, so that a result left by an earlier attempt cannot hide one
    // that is under way.
    if (Api()->IsInitializing()) return "Initializing";
    return Api()->LastInitResult() ? EnumName(Api()->LastInitResult()->result) : "Not started";
}
std::string UserId() { return OrDash(Api() ? Api()->UserId() : ""); }

std::string LastError() {
    // A sync error comes before an init error. Without one, a missing or successful init result
    // reads None, and a failed one falls back to the name of its result when it carries no
    // message, so a failure does not show as an empty row.
    if (!Now().lastSyncError.empty()) return Now().lastSyncError;
    const auto result = Api() ? Api()->LastInitResult() : nullptr;
    if (!result || result->IsSuccess()) return "None";
    return result->errorMessage.empty() ? EnumName(result->result) : result->errorMessage;
}

// ---- the cloud save

std::string CoinAccounting() {
    // The four amounts come from the coordinator as they are; the balance is its own figure, not a
    // sum worked out here. An account opened with 500 coins and no movement reads opening 500 +
    // earned 0 - used 0 = balance 500.
    const CoinAccountingReport report = ZubrikEconomyCoordinator::Get().GetCoinAccountingReport();
    return Format("{0} | opening {1} + earned {2} - used {3} = balance {4}", EnumName(report.status),
        report.openingBalance, report.earned, report.used, report.currentBalance);
}

std::string InitialSync() {
    const std::string result = Now().initialSyncResult;
    // The bridge reports this as text, so the match is exact: a word other than these two, or a
    // changed spelling of them, shows as WAIT.
    return result == "Succeeded" ? Pass(result) : result == "Failed" ? Fail(result) : Wait(result);
}

std::string GateTiming() {
    const Diagnostics now = Now();
    if (!now.gameplayGateStartedUtc) return Wait("Not started");
    // While the gate is still closed the current time stands in for its end, so the figure grows
    // with each refresh and settles once the gate completes. A start at 12:00:00 and an end 3.2
    // seconds later with a timeout of 8 read 3.2s / 8.0s timeout. The max below shows 0.0 if the
    // clock was set back in between.
    const TimeSpan taken = now.gameplayGateCompletedUtc.value_or(DateTime::UtcNow()) - *now.gameplayGateStartedUtc;
    return Format("{0:0.0}s / {1:0.0}s timeout", std::max(taken.TotalSeconds(), 0.0), now.gameplayGateTimeoutSeconds);
}

std::string ActiveScene() { return OrDash(std::string(Scenes::ActiveName())); }

std::string CloudObjectState() {
    // No value and false mean different things: nothing has been loaded yet, or the first synced
    // load found a stored object.
    const std::optional<bool> wasDefault = Now().cloudObjectWasDefault;
    return !wasDefault   ? Wait("Not loaded")
           : *wasDefault ? "Default on first synced load"
                         : "Persisted on first synced load";
}

// The text carries no zone mark, so the labels that show it must say UTC.
std::string LastSyncTime() { return Now().lastSyncUtc ? Now().lastSyncUtc->ToText("yyyy-MM-dd HH:mm:ss") : "Never"; }

bool IsProgressionPairValid(const Diagnostics& now) {
    // A pair is wrong when the level is still in the main range and NonLoop is behind it. With 100
    // main levels, 30/29 trails, 30/30 and 30/31 do not, and 130/100 passes because 130 lies
    // beyond the range.
    const auto trails = [](int level, int nonLoopLevel) { return level <= MainLevelCount() && nonLoopLevel < level; };
    // Without a level count, positive levels would fall outside the range and their pairs would
    // pass, so a count of 0 is answered with false. The cloud pair is judged once both of its
    // halves have loaded; until then it does not count against the result.
    return MainLevelCount() > 0 && !trails(now.localLevel, now.localNonLoopLevel) &&
           !trails(now.pendingLevel, now.pendingNonLoopLevel) &&
           !(now.cloudLevel && now.cloudNonLoopLevel && trails(*now.cloudLevel, *now.cloudNonLoopLevel));
}

bool IsProgressionConsistent(const Diagnostics& now) {
    // An empty optional equals no int, so the answer is false until both cloud values have loaded.
    // Local and pending are not compared directly: both must equal the cloud value, and so each
    // other.
    return now.cloudLevel == now.localLevel && now.cloudLevel == now.pendingLevel &&
           now.cloudNonLoopLevel == now.localNonLoopLevel && now.cloudNonLoopLevel == now.pendingNonLoopLevel;
}

std::string GetProgressionConsistency() {
    const Diagnostics now = Now();
    // The order of these tests matters. Values that have not loaded, or that are staged during
    // gameplay, are bound to differ, and would read as FAIL if the comparison came first.
    if (!now.cloudLevel || !now.cloudNonLoopLevel) return Wait("Cloud object has not loaded yet");
    if (now.cloudApplyDeferred) return Wait("Cloud values are staged until gameplay returns to Main Menu");
    return IsProgressionConsistent(now) ? Pass("Local, pending and cloud values match")
                                        : Fail("Values differ; run synchronization");
}

std::string GetProgressionPairConsistency() {
    // IsProgressionPairValid answers false for a missing level count too, so this test must come
    // first to give WAIT instead of a FAIL about the pair.
    if (MainLevelCount() < 1) return Wait("Main-level configuration is not ready");
    return IsProgressionPairValid(Now()) ? Pass("NonLoop does not trail Level in the main-level range")
                                         : Fail("NonLoop trails Level; synchronize to repair the cloud value");
}

std::string GetOverallStatus() {
    const Diagnostics now = Now();
    // A sync error outranks everything else, even when the values read earlier still match.
    if (!now.lastSyncError.empty()) return Fail("See Last error");
    // All three must hold before the progression is judged. An invalid pair is then FAIL, but
    // values that merely differ fall through to the WAIT at the end, since a cloud apply may be
    // deferred: cloud 25 against local 20 during a level is WAIT here.
    if (now.authenticated && now.storageSynced && now.cloudLevel) {
        if (!IsProgressionPairValid(now)) return Fail("Main-level Level/NonLoop pair is invalid");
        if (IsProgressionConsistent(now)) return Pass("Authentication, storage and progression are ready");
    }
    return Wait("Initialization or synchronization is pending");
}

// Builds the text a tester pastes elsewhere, so the sticky id is represented by its fingerprint
// and a fixed note. The reachability verdict is a parameter because the page object holds it, not
// the bridge.
std::string BuildQaReport(const std::string& reachability) {
    const Diagnostics now = Now();
    // Takes optionals so that one lambda serves all three pairs: the local and pending ints
    // convert on the way in. A local 0 therefore reads 0 in the report, though the page shows a
    // dash.
    const auto pair = [](std::optional<int> level, std::optional<int> nonLoop) {
        return Format("level={0}, nonLoop={1}", CloudText(level), CloudText(nonLoop));
    };
    const std::pair<const char*, std::string> lines[] = {
        {"Generated UTC", DateTime::UtcNow().ToText("yyyy-MM-dd HH:mm:ss")}, {"Environment", Environment()},
        {"Server host", ServerHost()}, {"Overall", GetOverallStatus()}, {"Init result", InitResult()},
        {"Authenticated", TrueOrFalse(now.authenticated)}, {"User ID", UserId()},
        {"Sticky ID fingerprint", Fingerprint()}, {"Raw Sticky ID", "omitted (device login identifier)"},
        {"Android backup allowed (merged manifest)", AndroidBackup()}, {"Server reachable", reachability},
        {"Storage registered", TrueOrFalse(now.storageRegistered)}, {"Storage synced", TrueOrFalse(now.storageSynced)},
        {"Economy backup confirmed", TrueOrFalse(ZubrikEconomyCoordinator::Get().HasConfirmedBackup())},
        {"Coin accounting", CoinAccounting()}, {"Initial sync result", now.initialSyncResult},
        {"Cloud writes allowed", TrueOrFalse(now.cloudWritesAllowed)},
        {"Gameplay blocked", TrueOrFalse(now.gameplayStartBlocked)},
        {"Gameplay readiness", now.gameplayReadinessStatus}, {"Gameplay gate result", now.gameplayGateResult},
        {"Gameplay gate timing", GateTiming()}, {"Active scene", ActiveScene()},
        {"Player classification", now.playerClassification}, {"Cloud object state", CloudObjectState()},
        {"Resolver", ResolverClass()}, {"Local progression", pair(now.localLevel, now.localNonLoopLevel)},
        {"Pending progression", pair(now.pendingLevel, now.pendingNonLoopLevel)},
        {"Cloud progression", pair(now.cloudLevel, now.cloudNonLoopLevel)},
        {"Cloud apply deferred", TrueOrFalse(now.cloudApplyDeferred)},
        {"Storage values match", TrueOrFalse(IsProgressionConsistent(now))},
        {"Main-level pair valid", TrueOrFalse(IsProgressionPairValid(now))}, {"Last operation", now.lastSyncStatus},
        {"Last operation UTC", LastSyncTime()}, {"Last error", LastError()}, {"Secrets", "omitted"}};
    std::string report = "ZUBRIK - SORVAN QA REPORT";
    // The verdicts come with colour tags meant for the screen, which plain text must not carry.
    // The dash is applied after they are removed, so a value left empty still shows. Each entry
    // begins with its own line break, and the report ends without one.
    for (const auto& [name, value] : lines) report += Format("\n{0}: {1}", name, OrDash(WithoutTags(value)));
    return report;
}

// ---- the page

void AddConfiguration(Screen& screen) {
    // Rows that can change are given as functions and fixed ones as text, so that a refresh can
    // read the current state again. The other sections follow the same pattern.
    screen.OpenFoldout("1. Configuration", true);
    screen.Label("Settings loaded", [] { return PassOrFail(NakamaSettings::Load() != nullptr); });
    screen.Label("Environment", &Environment);
    screen.Label("Server host", &ServerHost);
    // Missing settings end the test before the pointer is used, so this row and the two like it
    // show FAIL instead of crashing.
    screen.Label(
        "Auto authentication", [] { return PassOrFail(NakamaSettings::Load() && NakamaSettings::Load()->autoAuth); });
    screen.Label("Use Sticky ID setting",
        [] { return PassOrFail(NakamaSettings::Load() && NakamaSettings::Load()->useStickyId); });
    screen.Label("Sticky ID fingerprint", &Fingerprint);
    screen.CopyToClipboard("Sticky ID (private)", "Tap to copy", &StickyIdToCopy);
    screen.Label("Sticky ID safety", "Device login identifier; do not share the raw ID in QA reports");
    screen.Label("Android backup allowed (merged manifest)", &AndroidBackup);
    screen.Label("Cloud auto sync",
        [] { return PassOrFail(CloudStorageSettings::Load() && CloudStorageSettings::Load()->autoSyncOnAuth); });
    screen.Label("Storage resolver", &StorageResolver);
    screen.Label("Security", "Server key and auth token are intentionally hidden");
}

void AddCloudStorage(Screen& screen) {
    screen.OpenFoldout("3. Cloud Storage", true);
    screen.Label("Storage service", [] { return PassOrFail(Now().storageRegistered); });
    screen.Label("Storage synchronized", [] { return PassOrWait(Now().storageSynced); });
    screen.Label(
        "Economy backup confirmed", [] { return PassOrWait(ZubrikEconomyCoordinator::Get().HasConfirmedBackup()); });
    screen.Label("Coin accounting", &CoinAccounting);
    screen.Label("Legacy entitlement review", []() -> std::string {
        if (!ZubrikEconomyCoordinator::Get().RecoveryNeedsManualReview()) return "None";
        return "REVIEW — unverified local Starter Bundle / infinite lives were preserved, not granted to this account";
    });
    screen.Label("Reinstall safety",
        "Wait for economy backup confirmed before deleting the app; this is the last server-readback coin/booster snapshot, not a wallet guarantee.");
    screen.Label("Initial sync result", &InitialSync);
    // Blocked writes are WAIT because this is the expected state until a sync has succeeded.
    screen.Label("Cloud writes",
        [] { return Now().cloudWritesAllowed ? Pass("Enabled") : Wait("Blocked until successful sync"); });
    // The flag says blocked, so true is the WAIT side here, the reverse of the row above.
    screen.Label(
        "Gameplay gate", [] { return Now().gameplayStartBlocked ? Wait("Play blocked") : Pass("Play enabled"); });
    screen.Label("Gameplay readiness", [] { return Now().gameplayReadinessStatus; });
    screen.Label("Gate result", [] { return Now().gameplayGateResult; });
    screen.Label("Gate timing", &GateTiming);
    screen.Label("Active scene", &ActiveScene);
    // There is no separate flag for a loaded object; the presence of its level stands for it.
    screen.Label("Progression object loaded", [] { return PassOrWait(Now().cloudLevel.has_value()); });
    screen.Label("Player classification", [] { return Now().playerClassification; });
    screen.Label("Cloud object state", &CloudObjectState);
    screen.Label("Object key", ZubrikProgressionStorage::Key);
    screen.Label("Schema version", std::to_string(ZubrikProgressionStorage::SchemaVersionValue));
}

void AddProgression(Screen& screen) {
    screen.OpenFoldout("4. Progression Merge", true);
    screen.Label("Merge rule", "Highest local/cloud value wins; main-level NonLoop lag is repaired");
    // FAIL until RegisterLocalProgression has been called on the bridge. A reset attempted before
    // that fails as well.
    screen.Label("Local progression bridge", [] { return PassOrFail(Now().localProgressionRegistered); });
    screen.Label("Local Level", [] { return LevelText(Now().localLevel); });
    screen.Label("Local NonLoop", [] { return LevelText(Now().localNonLoopLevel); });
    screen.Label("Pending Level", [] { return LevelText(Now().pendingLevel); });
    screen.Label("Pending NonLoop", [] { return LevelText(Now().pendingNonLoopLevel); });
    screen.Label("Cloud Level", [] { return CloudText(Now().cloudLevel); });
    screen.Label("Cloud NonLoop", [] { return CloudText(Now().cloudNonLoopLevel); });
    screen.Label("Apply deferred", [] { return YesOrNo(Now().cloudApplyDeferred); });
    screen.Label("Storage values match", &GetProgressionConsistency);
    screen.Label("Main-level pair valid", &GetProgressionPairConsistency);
    screen.Label("Sync in progress", [] { return YesOrNo(Now().syncInProgress); });
    screen.Label("Save in progress", [] { return YesOrNo(Now().flushInProgress); });
    screen.Label("Last operation", [] { return Now().lastSyncStatus; });
    screen.Label("Last success/failure (UTC)", &LastSyncTime);
}

// Owns what the bridge does not know: the last reachability verdict and the state of the reset.
// The button handlers start coroutines that write these strings through Show, and the labels read
// them back through the captured this, so the page must outlive both its widgets and the running
// tasks.
class NakamaQaDebugger : public GamePage {
public:
    // The tests open the page by this title, so the two must change together.
    NakamaQaDebugger() : GamePage("Sorvan QA", 101, "zubrik") {}

private:
    // The section numbers are written into the foldout titles, so the order of the calls must
    // follow them; SetupQaInstructions continues with 6 to 8. The rows and buttons added before
    // the first foldout belong to no section.
    void Build() override {
        screen->Label("Overall", &GetOverallStatus);
        screen->Label("Last error", &LastError);
        screen->Button("Refresh values", [this] { screen->RefreshWidgets(); });
        // Forget leaves nobody waiting for the task, so the coroutine has to turn its own
        // exceptions into something visible.
        screen->Button("Run server connection check", [this] { RunReachabilityCheck().Forget(); });
        screen->Button("Synchronize progression now", [this] { Synchronize().Forget(); });
        // Captures this so that the report takes the reachability verdict held at the moment of
        // the tap.
        screen->CopyToClipboard("Copy QA report", "Tap to copy", [this] { return BuildQaReport(reachabilityStatus); });
        screen->CopyToClipboard("Copy QA guidance (TR)", "Tap to copy", &BuildTurkishQaGuidance);
        screen->CopyToClipboard("Copy QA guidance (EN)", "Tap to copy", &BuildEnglishQaGuidance);
        AddConfiguration(*screen);
        AddAuthentication();
        AddCloudStorage(*screen);
        AddProgression(*screen);
        AddReset();
        SetupQaInstructions(*screen);
    }

    // A member, unlike the other two sections, because its last row reads reachabilityStatus.
    void AddAuthentication() {
        screen->OpenFoldout("2. Authentication", true);
        screen->Label("Sorvan service", [] { return PassOrFail(Api() != nullptr); });
        // Without a service there is nothing to wait for, hence FAIL; a service that has not
        // finished yet is WAIT.
        screen->Label("Initialization finished", [] { return Api() ? PassOrWait(Api()->IsInitFinished()) : Fail(); });
        screen->Label("Authenticated", [] { return Api() ? PassOrWait(Api()->IsUserAuthenticated()) : Fail(); });
        screen->Label("Init result", &InitResult);
        screen->CopyToClipboard("User ID", &UserId);
        screen->Label("Server reachable", [this] { return reachabilityStatus; });
    }

    void AddReset() {
        screen->OpenFoldout("5. Development QA Reset");
        screen->Label(
            "Scope", "Current authenticated DEV user only; resets Local + Pending + Cloud progression to Level 1.");
        screen->Label("Preserved", "Coins, purchases, account links and LiveOps state are not deleted.");
        screen->Label("Required scene", "Main Menu");
        screen->Label("Status", [this] { return resetStatus; });
        screen->ButtonWithInput("<color=red>Reset Progression to Level 1</color>", "Type WIPE_STAGES_9",
            [this](const std::string& typed) { ResetProgressionToLevelOne(typed).Forget(); });
    }

    // Stores the text before the refresh, because the labels read the string while they are
    // redrawn; the other way round they would show the previous state. It returns void, which lets
    // the coroutines leave with co_return Show(...).
    void Show(std::string& status, std::string text) {
        status = std::move(text);
        screen->RefreshWidgets();
    }

    Task<void> RunReachabilityCheck() {
        if (!Api()) co_return Show(reachabilityStatus, Fail("Service unavailable"));
        // Replaces an older verdict at once, so that a PASS from an earlier check is not taken for
        // the new one. Both the normal path and the catch below overwrite it.
        Show(reachabilityStatus, Wait("Checking..."));
        try {
            auto checking = Api()->IsServerReachableAsync();
            const bool isReachable = co_await checking;
            Show(reachabilityStatus, isReachable ? Pass() : Fail("Unreachable"));
        } catch (const std::exception& error) {
            Show(reachabilityStatus, Fail(error.what()));
        }
    }

    Task<void> Synchronize() {
        try {
            auto synchronizing = NakamaProgressionBridge::Get().SynchronizeForQaAsync();
            co_await synchronizing;
        } catch (const std::exception& error) {
            // A failed sync is logged and goes no further; the rows take their error text from the
            // bridge's diagnostics.
            LogWarning("[NakamaProgression] Progression synchronization deferred: {0}", error.what());
        }
        // Outside the try, so the rows are redrawn after a failure too.
        screen->RefreshWidgets();
    }

    // The text is taken by value so that the coroutine holds its own copy and does not depend on
    // the button's reference.
    Task<void> ResetProgressionToLevelOne(std::string typed) {
        // A second press during a running reset is dropped without touching the status, which
        // still describes the first one.
        if (isResetting) co_return;
        // Blanks around the phrase are forgiven but its case is not: " WIPE_STAGES_9 " passes and
        // "wipe_stages_9" is blocked. A blocked try leaves isResetting false, so the tester can
        // type again.
        if (Trim(typed) != "WIPE_STAGES_9") co_return Show(resetStatus, "BLOCKED - enter WIPE_STAGES_9 exactly");
        // Set before the first suspension, so no other press can get between the test and the
        // flag.
        isResetting = true;
        Show(resetStatus, "WAIT - resetting local and cloud progression");
        auto resetting = NakamaProgressionBridge::Get().ResetProgressionToLevelOneForQaAsync();     // never fails
        const bool isReset = co_await resetting;
        // Relies on the awaited reset reporting failure through its result. If it came to throw,
        // this line would be skipped and later presses would be ignored, so such a change needs a
        // catch here.
        isResetting = false;
        Show(resetStatus, isReset ? "PASS - Local/Pending/Cloud reset to Level 1" : "FAIL - " + Now().lastSyncError);
        Debugger::DisplayPopup(isReset ? "Progression reset complete" : "Progression reset failed", resetStatus);
    }

    // Shown by a row and copied into the report, which removes the colour tags it may contain.
    std::string reachabilityStatus = "Not checked";
    std::string resetStatus = "Ready - type WIPE_STAGES_9 to enable the destructive QA reset";
    bool isResetting = false;
};
// The class is local to this file, so the page is reached through this static object and its
// title, not by naming the type elsewhere.
DebuggerPage<NakamaQaDebugger> page;
}
