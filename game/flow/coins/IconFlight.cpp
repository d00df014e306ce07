/*
 * Sends a number of icons from one object to another and reports each landing by its number. Fly
 * turns both places into the layer's space once, then gives every icon its own sequence: wait,
 * appear, shrink, travel along an arc. When a sequence completes, its icon is destroyed and the
 * shared counter calls back. PulseCounter makes the goal swell for a moment.
 */
#include "game/flow/coins/IconFlight.h"
#include "engine/base/Random.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Need.h"
#include "engine/tween/Tween.h"
#include "engine/ui/CanvasGroup.h"
#include "engine/ui/Image.h"
#include "engine/ui/UiMoves.h"
#include "game/flow/coins/CoinUI.h"

RECORD_TABLE(IconFlight, FIELD(coinAnimationDuration), FIELD(coinBounceDuration), FIELD(coinFadeInDuration),
    FIELD(coinScaleStart), FIELD(coinScaleEnd), FIELD(coinRotationSpeed), FIELD(arc));

// First up, or aside, and then home.
static Callback<void(float)> AlongArc(Object* flying, Vector3 from, Vector3 to, float bend) {
    // The control point lies off the middle of the way, at a right angle to it. For a way of (100,
    // 0) and a bend of 0.2 it is 20 above the middle, and the path peaks at 10. Changing the sign
    // for ways to the left keeps the arc upward there, too.
    const Vector3 way = to - from, control = from + way / 2.0f + Vector3(-way.y, way.x, 0) * (way.x < 0 ? -bend : bend);
    return [=](float t) { flying->SetLocalPosition(Lerp(Lerp(from, control, t), Lerp(control, to, t), t)); };
}

void IconFlight::Fly(
    Object* layer, const Object* from, const Object* to, int count, Callback<void(int)> onLanded) const {
    const Template* form = LoadAsset<Template>("UI/FlyingIcon");
    if (!form) {                                // nothing flies, but somebody waits for it
        // Each number is still reported, as callers wait for the last one; here that happens
        // before Fly returns.
        for (int number = 1; number <= count; number++) onLanded(number);
        return;
    }
    const Vector3 start = layer->PointToLocal(from->Position()), end = layer->PointToLocal(to->Position());
    const auto landed = [onLanded, number = 0](Object* flown) mutable {
        flown->Destroy();
        onLanded(++number);
    };
    const Callback<void(Object*)> land(landed);             // its copies count together
    for (int i = 0; i < count; i++) {
        Object* flying = form->Create(layer);
        if (icon) Need<Image>(flying).sprite = icon;
        if (auto* coin = flying->Get<CoinUI>()) {
            coin->autoRotate = !icon;
            coin->ShowCoin();
        }
        // A single icon starts exactly at its source; several are scattered around it.
        const float spread = count > 1 ? 1 : 0, x = Random::Range(-80.0f, 80.0f) * spread,
                    y = Random::Range(-50.0f, 50.0f) * spread;
        const Vector3 place = start + Vector3(x, y, 0);
        flying->SetLocalPosition(place);
        flying->SetLocalScale(coinScaleStart);
        const Ref group = flying->Get<CanvasGroup>();
        group->alpha = 0;
        Sequence& flight = Tweens::NewSequence();
        // Icons leave 0.05 s apart, so the fifth starts 0.2 s after the first. Until then its
        // alpha of 0 hides it.
        flight.AppendInterval(float(i) * 0.05f);
        flight.Append(UiMoves::Fade(group, 1, coinFadeInDuration))
            .Join(Tweens::Scale(flying, coinScaleEnd, coinBounceDuration).SetEase(Ease::OutBack));
        flight.AppendInterval(0.05f);
        flight.Append(Tweens::Scale(flying, 0.5f, 0.15f));
        // Each later icon flies flatter: the fifth has 0.52 of the arc. From the tenth on the
        // factor is negative and the arc turns to the other side.
        const float bend = arc * (1 - 0.12f * float(i));
        flight.Append(
            Tweens::Value(0, 1, coinAnimationDuration, AlongArc(flying, place, end, bend)).SetEase(Ease::InQuad));
        flight.Join(Tweens::LocalRotatePastFull(
            flying, {0, 0, coinRotationSpeed + Random::Range(-180.0f, 180.0f)}, coinAnimationDuration));
        flight.Join(Tweens::Scale(flying, 0.3f, 0.8f * coinAnimationDuration).SetEase(Ease::InQuad));
        // A lone icon fades over the last 30% of its way: the delay of 0.7 and the fade of 0.3 end
        // together with the flight.
        if (count == 1)
            flight.Join(UiMoves::Fade(group, 0, 0.3f * coinAnimationDuration).SetDelay(0.7f * coinAnimationDuration));
        flight.SetTarget(flying).OnComplete([land, flying] { land(flying); });
    }
}

void PulseCounter(Object* counter, int legs, float legSeconds) {
    // An earlier pulse has to end before the size is read. Read at its peak of 1.2, the next pulse
    // would grow to 1.44 and leave the counter too large.
    Tweens::Kill(counter, true);
    const Vector3 size = counter->LocalScale();
    // An odd number of legs ends on the large size, so the old one is set again at the end.
    Tweens::Scale(counter, size * 1.2f, legSeconds).SetLoops(legs, Loop::Yoyo).OnComplete([counter, size] {
        counter->SetLocalScale(size);
    });
}
