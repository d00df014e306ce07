#pragma once
#include "engine/async/Routine.h"
#include "game/flow/Panel.h"

namespace GlimraJourney {

class GlimraJourneyMiniGameOnboarding;
class MiniGameCard;
class StageGateAnimator;
struct RewardItem;

// A column of the paytable: what three cards of one kind bring, and a socket for each that was found.
class MiniGameTier : public Component {
public:
    void ShowReward(const RewardItem& reward);
    void ShowFound(int count, bool animate);

    Ref<Label> rewardText, boosterText;
    Ref<Image> boosterIcon;
    std::vector<Ref<Object>> slots;  // what fills the sockets
};

// The game of cards. It only shows the manager's state: each turned card is saved there. It opens on the whole screen,
// or first stands small in the gate and takes the screen over after the dive.
class MiniGamePanel : public Panel {
public:
    void Open(Callback<void()> onCompleted, Callback<void()> onClosed);
    void Close();
    void StayUntilCovered();                    // once closed: the reward comes over the cards, not over the menu

    bool PrepareForGateView(const StageGateAnimator& gate);  // false: there are no cards to show
    bool PrepareForGateView(Object* gateSlot);
    void ClaimFullscreenAfterDive(Callback<void()> onCompleted, Callback<void()> onClosed);
    // Instead of a dive it can grow by itself; below 0 seconds it takes the time that is set. The last callback hears
    // when it has left the gate and when it is home.
    Routine CoExpandToFullscreen(
        float duration, Callback<void()> onCompleted, Callback<void()> onClosed, Callback<void()> onReparented);
    void AssertInteractiveAfterGateHandoff();
    void RestoreHomeTransformImmediate();
    float LastGatePreviewScale = 1;

    // Set in the template.
    std::vector<Ref<MiniGameCard>> cards;
    std::vector<Ref<MiniGameTier>> tiers;  // by symbol
    Ref<Button> closeButton;
    Ref<GlimraJourneyMiniGameOnboarding> miniGameOnboarding;
    Ref<Object> bottomItems, midItems, topItems;
    bool fitHeightToDoorOpening = true;
    float gateFitPadding = 1, gatePreviewScaleFallback = 0.42f;  // of the opening's height; where that isn't to decide
    Vector2 gatePreviewAnchoredOffset{0};
    float expandToFullscreenDuration = 0.7f;
    float decorIntroDuration = 0.38f, decorIntroSettle = 0.14f, decorIntroPeakScale = 1.12f;
    float decorIntroRowStagger = 0.11f, decorIntroStartDelay = 0.05f;

protected:
    void OnWake() override;

private:
    bool SetupBoard();
    void BeginPlaying(Callback<void()> onCompleted, Callback<void()> onClosed);
    void PlayDecorIntro();
    void TryStartOnboarding();
    void RefreshInput();
    void OnCardClicked(int index);
    void Turn(int index);
    void OnTurned(int index);
    void UpdateSockets(bool animate);
    Routine GameOverSequence(int winningSymbol);
    void Complete();
    void OnCloseClicked();

    Ref<Object> homeParent;  // while it stands in the gate
    bool isProcessingCard = false;
    Callback<void()> onGameCompletedCallback, onClosedCallback;
};

}
