#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

class CoinPanel;
class LevelLadder;
class LifePanel;
class LocalizedText;
class MainMenuFakeBallAnimation;
class Plate;
class Popup;

// The screen between levels: the next levels, Play, lives and coins, the ways to everything else. One for each visit;
// without the start-up's hub it loads the first scene.
class MainMenu : public Component {
public:
    static PerRun<Ref<MainMenu>> instance;

    void UpdateLevelBoxes();
    void RefreshPlayButtonInteractable();
    void ShowInfoText(const std::string& text); // a short message that rises and goes

    // Play: StartAnimation of MainMenuFakeBallAnimation leads here.
    bool IsPlayTransitionInProgress() const { return _playTransitionInProgress; }
    void BeginPlayTransition();
    void OnPlayButtonClicked();                 // enters the level

    // More lives: full for coins, one for a video.
    void OpenGetMoreLivesPanel();
    void CloseGetmoreLivesPanel();
    void BuyRefillLifes();
    void AdsAddLife();

    void OnShopButtonWithScrollClicked();
    void OnHomeButtonClicked();
    void OpenSettingsPanel();

    // Set in the scene file; any may be missing.
    Ref<CoinPanel> coinPanel;
    Ref<LifePanel> lifePanel;
    Ref<Label> levelBoxCurrent, levelBoxNext1, levelBoxNext2;
    Ref<MeshRenderer> frontTub;                 // wears the colour of Play
    Ref<LevelLadder> ladder;
    Ref<Button> playButton;
    Ref<LocalizedText> playBtnDifficultText;    // only on hard levels
    Ref<Label> playBtnMultiplierText;
    Ref<MainMenuFakeBallAnimation> playAnimation;
    Ref<Popup> getMoreLifePanel;
    Ref<Label> currentLifeText, timerText, getMoreLifePriceText;
    Ref<Object> lifeOffers;                     // both tiles; nobody needs them with full lives
    Ref<Object> getLifeAds;
    Ref<Label> infoText;

protected:
    friend struct TypeTableOf<MainMenu>;
    void OnWake() override;
    void OnEnable() override;
    void OnStart() override;
    void OnFrame() override;
    void OnDisable() override;

private:
    void GiveDefualtValueToPlayer();
    void OnProgressionChanged(int, int) { UpdateLevelBoxes(); }
    void ShowProgress();
    void UpdatePlayButtonSprite();
    void UpdateGetMoreLivesUI();
    void ShowLifeOffers(bool isShown);
    bool IsExtraLifeVideoAllowed() const;
    void ScheduleOfferPopupPresentation();
    Routine PresentWhatIsDue();

    bool _playTransitionInProgress = false;
    bool _levelBoxesInitialized = false;
};
