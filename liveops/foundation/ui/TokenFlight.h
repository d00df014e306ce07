#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Particles;
class ShineAnimationCaller;

// What a flight of tokens shows and whom it tells.
struct TokenGain {
    int tokens = 0;
    int icons = 0;                              // that stand for them
    Callback<void()> onBegin;                   // after the start delay: time to show the count before the gain
    Callback<void(int landed)> onLanded;        // tokens, not icons, so far; the last one hears all of them
    Callback<void()> onDone;                    // once, whatever ends it
};

// Tokens won in a level arrive at their event's button: the amount pops up over the next level's box, then icons pop out
// around it and jump to the target one by one. From the template Events/TokenFlight; it goes by unscaled time.
class TokenFlight : public Component {
public:
    void Play(TokenGain gain);  // does nothing while one is under way
    void CompleteImmediately();  // all have landed; also when it is switched off
    bool IsPlaying() const { return isPlaying; }
    // Calls at once, or when nothing covers the menu any more: behind a card nobody would see the tokens. Of those who
    // ask meanwhile the last one is called.
    void WhenMenuIsClear(Callback<void()> call);
    bool IsAboutToPlay() const;  // the menu is clear, and that call comes any moment

    // Set in the template and the scene file. Seconds and pixels.
    const Template* iconTemplate = nullptr;  // of one token, at the size at which it flies
    const Sprite* icon = nullptr;
    Ref<Object> targetPosition;
    Ref<Object> levelNumber;  // on the next box
    Ref<Label> textAmount;
    Ref<Image> tokenImage;  // above it, and moves with it
    Ref<ShineAnimationCaller> shineAnimationCaller;  // of the button, which hops at each landing
    Ref<Particles> landParticle;  // the same
    float startDelay = 0.3f, jumpDuration = 0.45f, spawnStaggerDelay = 0.1f;
    float arcHeight = 80, spawnCircleRadius = 30;
    float iconScaleUpDuration = 0.2f, iconMoveUpAmount = 25, iconMoveUpDuration = 0.15f;
    float textScaleUpDuration = 0.25f, textHoldDuration = 0.4f, textMoveUpAmount = 40,
          textMoveUpAndFadeDuration = 0.35f;
    Ease easeType = Ease::OutQuad;  // of what rises and grows
    bool hapticOnLand = true;

protected:
    void OnDisable() override { CompleteImmediately(); }

private:
    bool IsMenuTaken() const;
    Routine Fly();
    Routine WaitForTheMenu();
    void TakePlaceInRow();
    void ShowAmount();
    void Launch(int landsOn);
    void Land(Object* flown, int landsOn);
    void End();

    TokenGain gain;
    bool isPlaying = false;
    std::vector<Ref<Object>> flying;
    Routine flight, deferral;
    Callback<void()> whenClear;
};
