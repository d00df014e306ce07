#pragma once
#include <cstdint>

// All that may present something on the main menu, in the order of the menu's start sequence.
enum class MenuFeature : int32_t {
    DailyBonus,
    Offers,
    Missions,
    Pass,
    Race,
    Journey,
    CollectionBar,
    WeeklyObjectives,
    Rush
};
constexpr int MenuFeatureCount = int(MenuFeature::Rush) + 1;

// What the main menu and MainMenuPopupCollision ask of a feature. One component of each feature, in its fragment of the
// menu's scene, derives from this as well; the menu finds it as it wakes, whether its object is on or off.
class IMainMenuFeature {
public:
    virtual MenuFeature Feature() const = 0;
    virtual bool IsShowingOnMainMenu() const = 0;  // one of its screens is up, or still fading
    virtual bool IsSeenOnMainMenu() const { return IsShowingOnMainMenu(); }  // and not about to appear
    virtual bool WantsToOpenOnMainMenu() const { return false; }  // it has a screen to show as soon as it may
    // Its turn in the start sequence: it opens what is due, or waits while MainMenuPopupCollision defers it.
    virtual void CheckOnMainMenu() {}

    // Of events that explain themselves before the player may go on. Tell MainMenu::RefreshPlayButtonInteractable.
    virtual bool ShouldBlockMainMenuPlay() const { return false; }
    virtual void PrepareForMainMenuLevelLoad() {}

    // Of the journey, whose result comes before all other events. Presenting tells whether it did.
    virtual bool HasPendingLevelResultPresentation() const { return false; }
    virtual bool TryPresentPendingLevelResultImmediate() { return false; }

    // Of the collection bar: tokens fly or wait to, which keeps no screen from opening.
    virtual bool HasTokenGainToShow() const { return false; }

    // Of the offers.
    virtual void RefreshMainMenuButtons() {}
    virtual void RefreshMainMenuHud() {}

protected:
    ~IMainMenuFeature() = default;
};
