#pragma once
#include "app/startup/BoosterRecords.h"
#include "app/startup/LevelListRecords.h"
#include "app/startup/RemoteRecords.h"
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

struct BoosterIconsData;
struct DifficultyOrder;
struct LevelConfig;
struct LevelData;

// Boots the game, and from then on holds every setting that came from afar, for all parts of the game.
// One for the run, from the scene "Initializer" on; a scene that finds none loads that one first.
class InitializeManager : public Component {
public:
    static PerRun<Ref<InitializeManager>> instance;
    static PerRun<Event<>> OnAfterRemoteBaseEconomyApplied;

    // ---- settings, at their defaults until the start-up has applied what the service sent
    GrivletConfig config;
    RemoteValues remoteValues;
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
    RemoteLevelsList remoteLevelsList;
    RemoteRandomLevels remoteRandomLevel;
    RandomLevel randomLevel;
    RemoteDifficultyOrder remoteDifficultyOrder;
    RemoteGameArt remoteGameArt;
    RemotePolishUI remotePolishUI;
    RemoteNewAddSlot remoteNewAddSlot;
    RemoteNewAddSlotConfig remoteNewAddSlotConfig;
    RemotePassv225 remotePassv225;
    RemoteOfferPopupConfig remoteOfferPopupConfig;
    RemoteOfferIapRewards remoteOfferIapRewards;
    RemoteRemoveBlocker removeBlocker;
    NewEGPFlow228 newEGPFlow228;

    // ---- levels
    const LevelConfig* LoadedConfig() const;    // the catalogue in use
    bool IsLevelsLocal() const;
    void EnsureRemoteLevelsListReady();
    void FillLevelLocally(int configId);
    void RemoveLevelFromCash(int) {}            // there is no such cache

    bool IsConveyorHoldFeatureActive() const;
    bool ResolveChangeConveyorSpeedOnTapEnabled(std::string& diagnosticDetail) const;
    void CallFaderMainMenu();                   // covers the way to the main menu

    // ---- set in the scene file
    bool isDebuggerActive = false;              // testers' switches count, and every log line passes
    std::vector<const LevelConfig*> levelConfigs;
    const LevelConfig* levelConfigA = nullptr;
    const LevelConfig* levelConfigB = nullptr;
    std::unique_ptr<LevelData> defaultLevelDataGamePlay;        // levels that come as text are written into this one
    const LevelData* debugLevelData = nullptr;  // always played when set
    const DifficultyOrder* difficultyOrder = nullptr;
    const BoosterIconsData* boosterIcons = nullptr;

    InitializeManager();
    ~InitializeManager() override;

protected:
    friend struct TypeTableOf<InitializeManager>;
    void OnWake() override;
    void OnStart() override;
    void OnDestroy() override;
};
