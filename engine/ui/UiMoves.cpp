#include "engine/ui/UiMoves.h"

#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/Label.h"
#include "engine/ui/ScrollView.h"

#include <cmath>

Tween& UiMoves::Fade(CanvasGroup* group, float to, float seconds) {
    return Tweens::To([group] { return group->alpha; }, [group](float alpha) { group->alpha = alpha; }, to, seconds)
        .SetTarget(group);
}
Tween& UiMoves::Fade(Graphic* graphic, float to, float seconds) {
    return Tweens::To(
        [graphic] { return graphic->Alpha(); }, [graphic](float alpha) { graphic->SetAlpha(alpha); }, to, seconds)
        .SetTarget(graphic);
}
Tween& UiMoves::Recolor(Graphic* graphic, Color to, float seconds) {
    return Tweens::To(
        [graphic] { return graphic->color; }, [graphic](Color color) { graphic->color = color; }, to, seconds)
        .SetTarget(graphic);
}
Tween& UiMoves::Fill(Image* image, float to, float seconds) {
    return Tweens::To(
        [image] { return image->fillAmount; }, [image](float amount) { image->fillAmount = amount; }, to, seconds)
        .SetTarget(image);
}
Tween& UiMoves::AnchoredMove(RectTransform* rect, Vector2 to, float seconds) {
    return Tweens::To([rect] { return rect->AnchoredPosition(); },
        [rect](Vector2 position) { rect->SetAnchoredPosition(position); }, to, seconds)
        .SetTarget(rect);
}
Tween& UiMoves::Resize(RectTransform* rect, Vector2 to, float seconds) {
    return Tweens::To([rect] { return rect->Size(); }, [rect](Vector2 size) { rect->SetSize(size); }, to, seconds)
        .SetTarget(rect);
}
Tween& UiMoves::Scroll(ScrollView* view, float toVertical, float seconds) {
    return Tweens::To([view] { return view->VerticalPosition(); },
        [view](float position) { view->SetVerticalPosition(position); }, toVertical, seconds)
        .SetTarget(view);
}
Tween& UiMoves::Count(Label* label, int from, int to, float seconds) {
    return Tweens::Value(0, 1, seconds, [label, from, to](float part) {
        label->SetText(ThousandsApart(from + std::llround(double(part) * (double(to) - from))));
    }).SetTarget(label);
}

// ---- the motions that all screens share

static Object* CardOf(Object* popup) {
    Object* card = popup->Find("Card");
    return card ? card : popup;
}
static CanvasGroup* GroupOf(Object* card) {
    CanvasGroup* group = card->Get<CanvasGroup>();
    return group ? group : card->AddComponent<CanvasGroup>();
}
static Graphic* DimOf(Object* popup) {
    Object* dim = popup->Find("Dim");
    return dim ? dim->Get<Graphic>() : nullptr;
}
static void StopPop(Object* popup) {
    Object* card = CardOf(popup);
    Tweens::Kill(card);
    Tweens::Kill(GroupOf(card));
    if (Graphic* dim = DimOf(popup)) Tweens::Kill(dim);
}

void UiMoves::PopIn(Object* popup, bool isDimmed) {
    popup->SetActive(true);
    StopPop(popup);
    Object* card = CardOf(popup);
    CanvasGroup* group = GroupOf(card);
    group->alpha = 0;
    group->interactable = true;
    card->SetLocalScale(0.8f);
    Tweens::Scale(card, 1, 0.3f).SetEase(Ease::OutBack).SetUnscaled();
    Fade(group, 1, 0.15f).SetUnscaled();        // solid well before it stands: nothing shows through
    if (Graphic* dim = DimOf(popup)) {
        dim->SetAlpha(isDimmed ? 1 : 0);
        if (!isDimmed) Fade(dim, 1, 0.2f).SetUnscaled();
    }
}

void UiMoves::PopOut(Object* popup, Callback<void()> onGone) {
    StopPop(popup);
    Object* card = CardOf(popup);
    CanvasGroup* group = GroupOf(card);
    group->interactable = false;                // a second touch finds nothing any more
    Tweens::Scale(card, 0.9f, 0.18f).SetEase(Ease::InQuad).SetUnscaled();
    if (Graphic* dim = DimOf(popup)) Fade(dim, 0, 0.18f).SetEase(Ease::InQuad).SetUnscaled();
    Fade(group, 0, 0.18f).SetEase(Ease::InQuad).SetUnscaled().OnComplete([popup, onGone] {
        popup->SetActive(false);
        if (onGone) onGone();
    });
}

void UiMoves::Hop(Object* thing) {
    Tweens::Kill(thing, true);
    const Vector3 scale = thing->LocalScale();
    Sequence& hop = Tweens::NewSequence();
    hop.Append(Tweens::Scale(thing, scale * 1.15f, 0.08f))
        .Append(Tweens::Scale(thing, scale, 0.16f).SetEase(Ease::OutBack));
    hop.SetUnscaled().SetTarget(thing);
}
