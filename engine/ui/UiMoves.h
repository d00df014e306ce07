#pragma once
#include "engine/tween/Tween.h"

class Graphic;
class Plate;

// Tweens of the interface, beside those of Tweens:: that move, turn and scale the objects themselves.
class UiMoves {
public:
    static Tween& Fade(CanvasGroup* group, float to, float seconds);
    static Tween& Fade(Graphic* graphic, float to, float seconds);
    static Tween& Recolor(Graphic* graphic, Color to, float seconds);
    static Tween& Fill(Image* image, float to, float seconds);
    static Tween& AnchoredMove(RectTransform* rect, Vector2 to, float seconds);
    static Tween& Resize(RectTransform* rect, Vector2 to, float seconds);
    static Tween& Scroll(ScrollView* view, float toVertical, float seconds);
    static Tween& Count(Label* label, int from, int to, float seconds);     // whole numbers, thousands apart

    // The motions that all screens share.
    // Its "Card" and its "Dim" appear; without a card it is one itself. The screen may be dimmed already.
    static void PopIn(Object* popup, bool isDimmed = false);
    static void PopOut(Object* popup, Callback<void()> onGone = nullptr);  // they go; the popup is then switched off
    static void Hop(Object* thing);  // to 1.15 and back: something was counted
};
