#pragma once
#include "engine/async/Routine.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class CoinPanel;
class IAPErrorPopup;
class IAPLoadingPopup;
class CoreStreakMainMenu;
class EventButton;
class LevelLadder;
class LifePanel;
class LocalizedText;
class MainMenuFakeBallAnimation;
class NoAdsPanel;
class Plate;
class Popup;
class QuestUI;
class ShopPanel;

// How Play and the first box of the ladder look on a level.
struct PlayButtonFace {
    std::string style;                          // of the button's plate
    const Material* tub = nullptr;
    Color numberOutline;                        // round the level's number
    std::string word;                           // key in the texts; none: it says nothing more
};

// The screen between levels: the next levels, Play, lives and coins, the ways to everything else. One for each visit;
// without the start-up's hub it loads the first scene.
class MainMenu : public Component {
public:
    static PerRun<Ref<MainMenu>> instance;
    static PerRun<bool> shownQuestPanel;        // the missions have opened by themselves in this run

    void UpdateLevelBoxes();
    static bool IsRemotePolishGroupB();         // the player has the second look
    void RefreshOfferHud();
    void RefreshNoAdsOffer() { UpdateBaloons(); }
    void AddMoney(int amount);                  // for developers
    void ShowInfoText(const std::string& text); // a short message that rises and goes

    // Play: StartAnimation of MainMenuFakeBallAnimation leads here.
    bool IsPlayTransitionInProgress() const { return _playTransitionInProgress; }
    static bool IsPlayBlocked();                // an event must explain itself first
    void RefreshPlayButtonInteractable();
    void BeginPlayTransition();
    void OnPlayButtonClicked();                 // enters the level

    // More lives: full for coins, one for a video.
    void OpenGetMoreLivesPanel();
    void CloseGetmoreLivesPanel();
    void BuyRefillLifes();
    void AdsAddLife();

    // Daily missions.
    void QuestTimerUpdate();
    void OpenQuestOnClick();
    void OpenAutoQuest();                       // when a reward waits

    // Pages.
    void ShowShopPanel();                       // gets the shop ready and counts the visit; the scroller moves there
    void OnShopButtonClicked() { ShowShopPanel(); }
    void OnShopButtonWithScrollClicked();
    void ShowMainPanel();
    void OnHomeButtonClicked() { ShowMainPanel(); }
    void OpenSettingsPanel();
    void CloseSettingsPanel();

    // The popups of a purchase.
    void ShowIAPLoading();
    void HideIAPLoading();
    void ShowIAPError(const std::string& message);

    // Set in the scene file; any may be missing.
    Ref<CoinPanel> coinPanel;
    Ref<LifePanel> lifePanel;
    Ref<Label> levelBoxCurrent, levelBoxNext1, levelBoxNext2;
    Ref<MeshRenderer> frontTub;                 // wears the colour of Play
    Ref<LevelLadder> ladder;
    Ref<Button> playButton;
    std::vector<PlayButtonFace> playButtonSprites;          // by difficulty, from easy on
    Ref<LocalizedText> playBtnDifficultText;    // only on hard levels
    Ref<Label> playBtnMultiplierText;
    Ref<MainMenuFakeBallAnimation> playAnimation;
    Ref<Popup> getMoreLifePanel, getMoreLifePanelGroupB;
    Ref<Label> currentLifeText, timerText, getMoreLifePriceText;
    Ref<Label> currentLifeTextGroupB, timerTextGroupB, getMoreLifePriceTextGroupB;
    Ref<Object> lifeOffers, lifeOffersGroupB;   // both ways to buy; nobody needs them with full lives
    Ref<Object> getLifeAds, getLifeAdsGroupB;
    Ref<ShopPanel> shopPanel;
    Ref<NoAdsPanel> noAdsPanel;
    Ref<Object> noAdsBaloon;
    Ref<EventButton> questButton;
    Ref<QuestUI> questUI;
    Ref<CoreStreakMainMenu> coreStreak;
    Ref<Label> infoText;
    Ref<IAPLoadingPopup> iapLoadingPopup;
    Ref<IAPErrorPopup> iapErrorPopup;

protected:
    friend struct TypeTableOf<MainMenu>;
    int ExecutionOrder() const override { return -10; }     // the gate is shut before any feature wakes
    void OnWake() override;
    void OnEnable() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override;
    void OnDestroy() override;

private:
    void GiveDefualtValueToPlayer();
    void OnProgressionChanged(int, int) {
        if (_levelBoxesInitialized) UpdateLevelBoxes();
    }
    void ShowStreak();
    void ShowProgress();
    void UpdatePlayButtonSprite();
    void UpdateGetMoreLivesUI();
    void ShowLifeOffers(bool isShown);
    void CloseLivesSoon();
    bool IsExtraLifeVideoAllowed() const;
    void UpdateBaloons();
    void ScheduleOfferPopupPresentation();
    Routine DeferredOfferPopupPresentation();
    Routine ApplyPendingOfferClaimAfterIapIfNeeded();

    Routine startSequence;
    uint32_t livesClosing = 0;                  // the call that closes the card after a refill
    bool _playTransitionInProgress = false;
    bool _levelBoxesInitialized = false;
    bool multiClick = false;                    // the locked missions are still saying so
};
