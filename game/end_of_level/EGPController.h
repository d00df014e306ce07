#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "game/flow/coins/AwaitedPurchase.h"

class EndPanel;
class EGPCoinBuyPopup;
class LifePanelInGame;

enum class EGPPopupId : int32_t {
    OutofSpace_AddSlotPrompt,
    OutOfSpace_FreeSpaceOfferPopup,
    OutOfSpace_LastLifePopup,
    LevelFailedPopup,
    LevelFailedZeroHealthPopup,
    CoinBuyPopup,
    BlockerFailPopup,
    GlimraRacePopup,
    LevelFailedGlimraJourney,
    CoreStreakPopup
};

// Shows and hides one popup after a loss, in unscaled time. Its buttons belong to a component beside it.
class EGPPopupView : public Component {
public:
    void Open();
    void Close();  // it counts as open until it has faded
    void ForceHide();
    bool IsClosing() const;

    Ref<CanvasGroup> canvasGroup;  // of the card: the dim stays from one popup to the next
    float fadeDuration = 0.2f;
    bool useAndroidOpenDelay = false;
    float androidOpenDelaySeconds = 0;

private:
    void SetInteractive(bool isInteractive);
    void StartFade(float targetAlpha, bool deactivateOnEnd, float startDelay);
};

struct EGPPopupBinding {
    EGPPopupId id = EGPPopupId::OutofSpace_AddSlotPrompt;
    Ref<EGPPopupView> view;
};

// Leads through the popups after a lost level: offers to go on, warnings, the outcome, then another try or the menu.
// The popups only show and forward; the end panel carries a continue out. Part of the gameplay scene.
class EGPController : public Component {
public:
    static PerRun<Ref<EGPController>> Instance;
    static EGPController* GetOrFind(const Component* context);

    // ---- one popup at a time
    static bool IsAnyPopupOpen();  // the board and the boosters wait meanwhile
    void OpenPopup(EGPPopupId id = EGPPopupId::OutofSpace_AddSlotPrompt);
    void ClosePopup(EGPPopupId id);
    void CloseAllPopups();
    void FadeOutPopups();  // with their dim, for the level goes on
    EGPPopupView* GetPopupView(EGPPopupId id) const;
    EGPCoinBuyPopup* ResolveCoinBuyPopupForActiveVariant() const;
    void OpenCoinBuyPopup(EGPPopupId source);

    // ---- going on: EGPController.Continues.cpp
    int GetAddSpaceCost();  // without the discount
    static bool IsEGPDiscountAvailable(int& discount);
    bool ShouldUseFillABoxInEgp();
    bool TryAddSpaceFromPopup(EGPPopupId source);
    bool TryRemoveBlockersFromPopup(EGPPopupId source);
    void TryAddSpaceRVFromPopup(EGPPopupId source, Callback<void(bool)> onComplete);
    void OnRewardedComplete(bool isSuccess);
    void TryBuyLastChanceOfferFromEgp(EGPPopupId source);
    void RestoreGameplayUIFromEgp();

    // ---- the loss stands: EGPController.Outcome.cpp. It is reported once and costs one life.
    void OpenLevelFailedOutcomePopup();
    void DeductFailLifeOnceIfNeeded();
    void NotifyNoMoreReviveAndSendGameFinishIfNeeded();
    static bool HasPlayableLife();
    static bool HasPlayableLifePublic() { return HasPlayableLife(); }
    static int RefillCoinCost();
    static int GetRefillCost() { return RefillCoinCost(); }
    void TryRewardedForLifeAndOpenFailed();
    void TryRefillFromZeroHealthAndOpenFailed();
    void OnHappyHourPurchaseFromZeroHealth();
    void TryRestartFromLevelFailed();
    void CompleteLevelFailedRestart();
    void ResetLevelFailedRestartState() { _loseRestartInProgress = _levelFailedRestartCommitted = false; }
    static bool ShouldShowGlimraJourneyFailPopup();
    void TryOpenGlimraJourneyFailPopupOrMainMenu();
    void GoToMainMenu(bool shouldSendGameFinish);
    void ReturnToMainMenu() { GoToMainMenu(false); }

    // ---- no popup takes a tap while a purchase runs; holders nest
    bool IsPurchaseRunning() const { return _egpPurchaseInputLockDepth > 0; }
    void BeginEgpPurchaseInputLock();
    void EndEgpPurchaseInputLock();
    Routine EndEgpPurchaseInputLockNextFrame();  // of one holder
    void SyncEgpInputRootRaycasts() { ApplyEgpPurchaseInputLocked(IsPurchaseRunning()); }

    // ---- steps of the chain that a button can be bound to
    void OnAddSpaceFromOutOfSpaceAddSlotPrompt() { TryAddSpaceFromPopup(EGPPopupId::OutofSpace_AddSlotPrompt); }
    void OnCloseOutOfSpaceAddSlotPrompt() { OpenPopup(EGPPopupId::OutOfSpace_FreeSpaceOfferPopup); }
    void OnAddSpaceFromFreeSpaceOffer() { TryAddSpaceFromPopup(EGPPopupId::OutOfSpace_FreeSpaceOfferPopup); }
    void OnCloseOutOfSpaceFreeSpaceOffer() { OpenPopup(EGPPopupId::OutOfSpace_LastLifePopup); }
    void OnAddSpaceFromLastLife() { TryAddSpaceFromPopup(EGPPopupId::OutOfSpace_LastLifePopup); }
    void OnCloseOutOfSpaceLastLife() { OpenLevelFailedOutcomePopup(); }
    void OnContinueRemoveBlockersFromBlockerFail() { TryRemoveBlockersFromPopup(EGPPopupId::BlockerFailPopup); }
    void OnGiveUpFromBlockerFail() { OpenLevelFailedOutcomePopup(); }
    void OnTryAgainLevelFailed() { TryRestartFromLevelFailed(); }
    void OnCloseLevelFailedToMainMenu() { TryOpenGlimraJourneyFailPopupOrMainMenu(); }
    void OnCloseLevelFailedZeroHealthToMainMenu() { TryOpenGlimraJourneyFailPopupOrMainMenu(); }
    void OnRewardedLevelFailedZeroHealth() { TryRewardedForLifeAndOpenFailed(); }
    void OnRefillLevelFailedZeroHealth() { TryRefillFromZeroHealthAndOpenFailed(); }
    void OnCloseLevelFailedGlimraJourneyToMainMenu() { GoToMainMenu(true); }
    void OnCoinBuyClosed() { OpenPopup(_lastCoinSpendSource); }
    void OnCoinBuyPurchaseCompleted() { OpenPopup(_lastCoinSpendSource); }

    // ---- for testers
    void ApplyEgpIapDebugSettings();
    std::string GetDebugStateLine() const;
    void QaResetFailFlowForTesting();

    EndPanel* ResolveEndPanel();
    LifePanelInGame* ResolveLifePanelInGame();

    // Set in the scene file. A variant of the interface may have popups of its own; where it has none, "popups" serve.
    std::vector<EGPPopupBinding> popups, oldPopups, newPopups;
    Ref<Object> oldPopupsParent, newPopupsParent;
    Ref<EndPanel> endPanel;
    Ref<LifePanelInGame> lifePanelInGame;
    Ref<CanvasGroup> egpInputRootCanvasGroup;
    Ref<Object> coinCounter;  // the coins, above the dim of every popup that asks for some
    bool lastChanceIapFlowLogVerbose = false;
    std::string egpLastChanceProductIdFallback = "new_failoffer1_zubrik";
    std::string happyHourProductIdEgp = "happyhour_zubrik";

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    const std::vector<EGPPopupBinding>& ActiveList() const;
    void ApplyVariantVisibility();
    void ApplyEgpPurchaseInputLocked(bool locked);
    bool GoOnOrOfferCoins(bool wasBought, EGPPopupId source);
    std::string LastChanceProductId() const;
    void OnEgpOfferPurchaseResult(bool isSuccess);
    void OnHappyHourEgpResult(bool isSuccess);

    EGPPopupId _lastCoinSpendSource = EGPPopupId::LevelFailedPopup;  // where the coin popup returns to
    bool _loseRestartInProgress = false, _levelFailedRestartCommitted = false, isLeaving = false;
    int _egpPurchaseInputLockDepth = 0;
    bool _warnedMissingEgpInputRoot = false;
    std::string _lastEgpLastChanceProductId;
    AwaitedPurchase offerPurchase, happyHourPurchase;
    Routine retryAfterAd;
};
