#pragma once
#include "engine/base/Callback.h"
#include "engine/scene/Component.h"
#include "engine/tween/Tween.h"
#include "game/fwd.h"
#include "game/level/Directions.h"

// The colours that tie a send box to its target, by id.
class SendBoxPalette {
public:
    static constexpr int Count = 5;
    static int Index(int id);                   // wraps, negative ids too
    static Color GetColor(int id);
    static Color GetShadowColor(int id);
    static void Apply(SpriteRenderer* sprite, int id);
    static void Apply(MeshRenderer* renderer, int id, int materialIndex);
};

// Lid, button and glove of a send box. Made by the send box on its bucket; when that leaves, they stay on the board
// until the glove has pressed.
class SendBoxVisual : public Component {
public:
    void Setup(PinDirection direction, float cellSpacing, int coverLength, int colorId);
    void Launch(Callback<void()> onLidGone);    // once
    float PressDelay() const { return gloveFlyDuration + buttonPushDuration; }

    // Set by the template.
    Ref<Object> rotateRoot, launcher, buttonRoot, button, coverBox;
    float gloveFlyDuration = 0.36f, gloveArcHeight = 1.3f;
    Curve gloveFlyCurve{{{0, 0, 0, 2.4f}, {0.5f, 0.5f, 0.35f, 0.35f}, {1, 1, 2.4f, 0}}};
    float gloveWorldYaw = 270, glovePressTiltZ = -20;           // degrees
    Vector3 glovePressOffset{0};
    float gloveIdleBobHeight = 0.06f, gloveIdleBobDuration = 0.6f;
    const Template* pressParticle = nullptr;
    float buttonPressDepth = 0.18f, buttonPushDuration = 0.06f, buttonHideDuration = 0.18f;
    float boxShrinkDelay = 0.05f, boxShrinkDuration = 0.25f;

protected:
    friend struct TypeTableOf<SendBoxVisual>;
    void OnDestroy() override;

private:
    struct Flight;
    Flight PlanFlight();
    void FitCoverBox(float cellSpacing, int coverLength);
    void HideButtonAndBox(Callback<void()> onLidGone);
    void PlayPressParticle();

    Ref<Object> gloveModel;
    Ref<MeshRenderer> gloveRenderer, buttonRenderer;
    bool launched = false;
};
