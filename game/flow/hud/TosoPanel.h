#pragma once
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"

// A short notice that drifts up and fades. One for the run; a new notice replaces the one before.
// Places and ways are parts of the canvas's width and height.
class TosoPanel : public Component {
public:
    static PerRun<Ref<TosoPanel>> instance;

    static void Tell(const std::string& key);   // in the player's language
    static void Tell(const std::string& key, Vector2 start);
    void ShowTosoText(const std::string& message) { ShowTosoText(message, defaultViewportPos); }
    void ShowTosoText(const std::string& message, Vector2 start) { ShowTosoText(message, start, defaultDuration); }
    void ShowTosoText(const std::string& message, Vector2 start, float duration) {
        ShowTosoText(message, start, duration, defaultMoveAmount);
    }
    void ShowTosoText(const std::string& message, Vector2 start, float duration, float moveAmount);

    // Set in the scene file.
    Ref<RectTransform> canvasRect;
    Ref<Label> text;
    Ref<CanvasGroup> group;
    Vector2 defaultViewportPos{0};
    float defaultMoveAmount = 0.2f;
    float defaultDuration = 2;                  // seconds

protected:
    void OnWake() override;
    void OnStart() override;

private:
    Ref<Tween> tosoTween, groupTween;
};
