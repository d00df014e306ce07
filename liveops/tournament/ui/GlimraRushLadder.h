#pragma once
#include "engine/scene/Component.h"
#include "engine/tween/Ease.h"

class Sequence;

namespace GlimraRush {

// The stairs of the win streak, x1 to x100, of which one is lit. A longer streak has its end on the last stair. From the
// template Rush/Ladder.
class GlimraRushLadder : public Component {
public:
    void Light(int step) { Light(step, step); }  // at once
    Object* LitStair() const;

    std::vector<Ref<Object>> multiplierHighlights;  // the stairs, lowest first; "bg_image_current" is the light of each
    float startDelay = 0.8f, fadeDuration = 0.4f, scaleDuration = 0.5f;
    Ease scaleEase = Ease::OutBack;

protected:
    void MoveLight(int fromStep, int toStep);
    int StairOf(int step) const;

private:
    void Light(int step, int highest);  // which the last stair stands for, if that is beyond it
    void PutInTheMiddle(int stairs);
    Ref<Object> LightOf(int stair) const { return multiplierHighlights[size_t(stair)]->Find("bg_image_current"); }
};

// On the win screen of a player who takes part: the light moves up, and the trophy hops onto it.
class GlimraRushSuccessMultiplier : public GlimraRushLadder {
public:
    void SetupAndPlay();

    Ref<Object> glimraRushIcon;
    Ref<Object> title, stage;  // of the screen; they make room
    float jumpPower = 150, jumpDuration = 0.8f, firstJumpDuration = 0.5f;
    float offscreenLeftOffset = -800, iconTargetScale = 1, iconPositionYOffset = 0;

private:
    Vector3 IconPlace(int stair) const;
    void MakeRoom();
    void JumpTo(int stair);
    void JumpIn();
    void LandOn(Sequence& hop, float at, int stair);

    bool hasRoom = false;
};

// On the card of a lost level, for a player who takes part: the light falls back to the lowest stair.
class GlimraRushFailMultiplier : public GlimraRushLadder {
public:
    void SetupAndPlay();

    Ref<Object> frame;  // shown and hidden with it

protected:
    void OnEnable() override { SetupAndPlay(); }
};

}
