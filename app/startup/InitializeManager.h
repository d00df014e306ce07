#pragma once
#include "app/startup/remote/BoosterRecords.h"
#include "app/startup/remote/EventRecords.h"
#include "app/startup/remote/LevelListRecords.h"
#include "app/startup/remote/RemoteRecords.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include "sdk/ads/AdEvents.h"

class JsonValue;
struct BoosterIconsData;
struct DifficultyOrder;
namespace CollectionBar {
struct CollectionBarConfig;
}
struct DravikInitCallbackResult;
struct LevelConfig;
struct LevelData;
class StartPicture;
struct CoreStreakConfig;
struct DailyBonusConfig;
struct OfferPopupConfig;
namespace GlimraJourney {
struct GlimraJourneyConfig;
}
namespace GlimraPass {
struct PassConfig;
struct PassRewardTable;
}
namespace GlimraRace {
struct GlimraRaceConfig;
}
namespace GlimraRush {
struct GlimraRushConfig;
}
namespace WeeklyObjectives {
struct WeeklyObjectivesConfig;
}

// Boots the game, and from then on holds the remote configuration, for all parts of the game.
// One for the run, from the scene "Initializer" on; a scene that finds none loads that one first.
//
// A start: local levels → wait for the SDK → its records applied in one fixed order → "MainMenu". Whatever
// fails on the way, the menu opens with what there is; two watchdogs tell the player when it takes too long.
class InitializeManager : public Component {
public:
    static PerRun<Ref<InitializeManager>> instance;
    static PerRun<Event<>> OnAfterRemoteBaseEconomyApplied;
    static constexpr float StartupTimeoutSeconds = 30;
    static constexpr const char* NonAbConfigCachePrefix = "OmbrelNonAbConfig_v1_";      // of preferences

    // ---- settings, at their defaults until the start-up has applied what the service sent
    GrivletConfig config;
    RemoteValues remoteValues;
    AdFrequencyConfiguration adFrequencyConfiguration;
    RemoteInterstitialLose remoteInterstitialLose;
    RemoteInGameSetting remoteInGameSetting;
    RemoteFeatureBooster220 remoteFeatureBooster;
    std::unique_ptr<RemoteBoosterConfig> remoteBoosterConfig;   // none until then
    BoosterValues boosterValues;
    RemoteInGameHighlight remoteInGameHighlight;
    RemoteConveyor remoteConveyor;
    RemoteConveyorOffer remoteConveyorOffer;
    BaseEconomy218 baseEconomy;
    RemoteLevelRewards218 levelRewards;
    RemoteShop remoteShop;
    RemoteLevels remoteLevels;
    RemoteLevelsList remoteLevelsList;          // the list in use
    RemoteLevelsList remoteLevelsListB;         // these three are left from older tests, and never fetched
    RemoteLevelsDifficulty_220 remoteLevelsD, remoteLevelsB;
    RemoteRandomLevels remoteRandomLevel;
    RandomLevel randomLevel;
    RemoteDifficultyOrder remoteDifficultyOrder;
    RemoteGameArt remoteGameArt;
    RemotePolishUI remotePolishUI;
    RemoteNewAddSlot remoteNewAddSlot;
    RemoteNewAddSlotConfig remoteNewAddSlotConfig;
    RemoteRemoveBlocker removeBlocker;
    NewEGPFlow228 newEGPFlow228;

    // The live events' own records are held by pointer, so that their headers stay out of this one.
    RemoteEnableQuest enableQuest;
    RemoteQuest remoteQuest;
    std::unique_ptr<DailyBonusConfig> dailyBonus;               // none until then
    const std::unique_ptr<CoreStreakConfig> remoteCoreStreak;
    RemotePassv225 remotePassv225;
    const std::unique_ptr<GlimraPass::PassConfig> passConfig;
    const std::unique_ptr<GlimraPass::PassRewardTable> passRewardTable;
    const std::unique_ptr<GlimraRace::GlimraRaceConfig> glimraRace;
    RemoteGlimraRushAB glimraRushAB;
    RemoteGlimraRushConfig remoteGlimraRushConfig;
    const std::unique_ptr<GlimraRush::GlimraRushConfig> glimraRush;
    RemoteWeeklyObjectivesStatus weeklyObjectivesStatus;
    RemoteWeeklyObjectivesConfig remoteWeeklyObjectives;
    const std::shared_ptr<WeeklyObjectives::WeeklyObjectivesConfig> weeklyObjectives;
    RemoteCollectionBarStatus collectionBarStatus;
    RemoteCollectionBarConfig remoteCollectionBar;
    const std::unique_ptr<CollectionBar::CollectionBarConfig> collectionBar;
    RemoteGlimraJourneyStatus glimraJourneyStatus;
    RemoteGlimraJourneyConfig remoteGlimraJourney;
    const std::unique_ptr<GlimraJourney::GlimraJourneyConfig> glimraJourney;
    RemoteLiveOpsRotation remoteLiveOpsRotation;
    LiveOpsRotationConfig liveOpsRotation;
    const std::unique_ptr<OfferPopupConfig> offerPopupConfig;
    RemoteOfferPopupConfig remoteOfferPopupConfig;
    RemoteOfferIapRewards remoteOfferIapRewards;
    std::string debugLastOfferIapRewardSource;

    bool IsBoosterRewardedConfigReady() const { return isBoosterRewardedConfigReady; }
    bool IsWeeklyConfigReady() const { return isWeeklyConfigReady; }

    // Whether the text in such a record can be used.
    static bool HasRushConfig(const RemoteGlimraRushConfig& record);
    static bool HasWeeklyConfig(const RemoteWeeklyObjectivesConfig& record);
    static bool HasCollectionBarConfig(const RemoteCollectionBarConfig& record);
    static bool HasLegacyGlimraJourneyBoosters(const GlimraJourney::GlimraJourneyConfig& config);

    // ---- levels
    const LevelConfig* LoadedConfig() const;    // the catalogue in use; none only without any
    bool IsLevelsLocal() const { return loadedLocally; }
    void EnsureRemoteLevelsListReady();         // an empty list is filled from the catalogues
    void FillLevelLocallyA() { FillLevelsFrom(levelConfigA); }
    void FillLevelLocallyB() { FillLevelsFrom(levelConfigB); }
    void FillLevelLocally(int configId);        // place in levelConfigs
    // Number from 1; past the list the same number always draws the same level. Nothing in the game asks here: what is
    // played is chosen in GameManager.LevelChoice.cpp.
    const LevelData* GetLevelData(int level);
    LevelData* GetOrCreateDefaultLevelDataAsset() const { return defaultLevelDataGamePlay.get(); }
    void FromToRandomLevelJson(const std::string& json);
    std::string ReturnJson() const;  // of the random levels
    void RemoveLevelFromCash(int) {}  // there is no such cache …
    void SaveCashRandomLevelFirstTime() {}  // … and nothing to put into it

    // Whether holding the screen speeds up the belts, and why.
    bool IsConveyorHoldFeatureActive() const;
    bool ResolveChangeConveyorSpeedOnTapEnabled(std::string& diagnosticDetail) const;

    static void ApplyLogFilter();  // in players' runs; once is enough
    void CallFaderMainMenu();  // covers the way to the main menu
    static bool IsMenuStillCovered();  // so that what comes up there would hardly be seen coming
    double ElapsedStartupSeconds() const;
    void ShowStartupError(const std::string& message);
    void CopyStartupReport();  // to the clipboard
    bool LogAutoOfferPopupDiagnostics() const { return logAutoOfferPopupDiagnostics; }

    // ---- set in the scene file
    bool isDebuggerActive = false;  // testers' switches count, and every log line passes
    bool logOfferRemoteDiagnostics = false, logAutoOfferPopupDiagnostics = false;
    std::vector<const LevelConfig*> levelConfigs;
    const LevelConfig* levelConfigA = nullptr;
    const LevelConfig* levelConfigB = nullptr;
    std::unique_ptr<LevelData> defaultLevelDataGamePlay;  // levels that come as text are written into this one
    const LevelData* debugLevelData = nullptr;  // always played when set
    const DifficultyOrder* difficultyOrder = nullptr;
    const BoosterIconsData* boosterIcons = nullptr;
    Ref<StartPicture> startPicture;
    Ref<Object> startupErrorPanel;
    Ref<Label> startupErrorStatusText;
    Ref<Button> copyStartupReportButton;
    Ref<Canvas> canvasUI;  // what covers the way …
    Ref<CanvasGroup> canvasGroup;  // … and how much

    InitializeManager();
    ~InitializeManager() override;

protected:
    friend struct TypeTableOf<InitializeManager>;
    int ExecutionOrder() const override { return -100; }
    void OnWake() override;
    void OnStart() override;
    void OnPause(bool paused) override;
    void OnDestroy() override;

private:
    // The start itself: InitializeManager.cpp.
    Routine WaitForSave();
    Routine MoveToMainMenu();
    Routine WatchStartupTimeout();
    Routine WatchMainMenuArrival();
    Routine FadeToMainMenu();
    Routine PrepareLevels();
    void OnDravikInitialize(const DravikInitCallbackResult& result);
    void OnPrivacyOpened();
    void OnPrivacyClosed();
    void OnSceneLoaded(Scene* scene);
    void StopWatchingPrivacy();
    void LoadMainMenuSafely();
    void Record(const std::string& stage, const std::string& outcome) const;

    // Remote records: InitializeManager.RemoteConfig.cpp.
    enum class NonAbConfigSource : int32_t { SdkSnapshot, Saved, LocalFallback };
    template <class T, class Usable>
    T LoadNonAbConfig(Usable isUsable, const T& fallback, NonAbConfigSource* source = nullptr);
    void HandleDravikInitialize(const DravikInitCallbackResult& result);
    void ApplyRemoteRecords(const std::string& cachedQuest);
    void LoadAdConfiguration();
    void LoadQuest(const std::string& cachedQuest);
    void SafeInitQuest(const std::string& questJson);
    void LoadBoosters();
    void LoadPass();
    void LoadRush();
    void LoadWeeklyObjectives();
    void LoadCollectionBar();
    void LoadJourney();
    void LoadRotation();
    void ApplyServerTimeSourceAfterMavrinLoad();
    void LoadRandomLevels();
    void EnsureFeatureLevelsPopulated();

    // Offers: InitializeManager.Offers.cpp.
    OfferPopupConfig LoadOfferPopupConfigFromRemote();
    void LoadOfferRewards();

    // Levels: InitializeManager.LevelList.cpp.
    void ChooseLevelSource();
    void FillLevelsFrom(const LevelConfig* catalogue);
    bool TryFillLevelsFrom(const LevelConfig* catalogue);
    int FindLevelConfig(const std::string& name) const;  // its place, or −1

    bool isBoosterRewardedConfigReady = false, isWeeklyConfigReady = false;
    bool nonAbConfigCacheDirty = false;
    // Place of the catalogue that the remote record names; looked up when first needed.
    mutable int currentConfigID = -1;
    const LevelConfig* loadedLocalConfig = nullptr;
    bool loadedLocally = false;

    double startupBeganRealtime = 0;
    double remoteReadyElapsed = 0;  // seconds until the SDK called back; 0: not yet
    bool startupTimedOut = false, startupCallbackStarted = false, startupSceneArrived = false;
    bool startupFailedBeforeCallback = false, startupFailedAfterCallback = false;
    bool startupPrivacyOpen = false, startupAppPaused = false;
    bool skipStartupWaitTick = false;  // the first one after a pause measures the pause
};
