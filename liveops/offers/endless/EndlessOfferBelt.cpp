#include "liveops/offers/endless/EndlessOfferBelt.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "liveops/offers/endless/EndlessOfferConveyorMotion.h"

TYPE_TABLE(EndlessOfferConveyorSurface, EndlessOfferMeshGraphic, FIELD(_pixelsPerRepeat), FIELD(_direction),
    FIELD(_startFeatherLength), FIELD(_endFeatherLength), FIELD(_reverseV));
TYPE_TABLE(EndlessOfferConveyorCorner, EndlessOfferMeshGraphic, FIELD(_horizontalMouth), FIELD(_verticalMouth),
    FIELD(_turnRadius), FIELD(_beltThickness), FIELD(_reverseV));
TYPE_TABLE(EndlessOfferConveyorSlats, EndlessOfferMeshGraphic, FIELD(_motion), FIELD(_spacing), FIELD(_slatWidth),
    FIELD(_highlightWidth), FIELD(_halfSpan), FIELD(_normalOffset));
TYPE_TABLE(EndlessOfferViewportFit, Component, FIELD(_viewport), FIELD(_designRoot), FIELD(_safeArea),
    FIELD(_leftExitSurface), FIELD(_rightEntrySurface));

Vector4 BoundsIn(const Object* frame, const RectTransform* rect) {
    Vector3 corners[4];
    rect->WorldCorners(corners);
    Vector2 low(frame->PointToLocal(corners[0])), high = low;
    for (const Vector3& corner : corners) {
        low = glm::min(low, Vector2(frame->PointToLocal(corner)));
        high = glm::max(high, Vector2(frame->PointToLocal(corner)));
    }
    return {low, high};
}

// ---- a straight run

static float AsLength(float value) { return std::isfinite(value) && value > 0 ? value : 0; }

void EndlessOfferConveyorSurface::SetPhase(float phase) {
    if (!Approximately(phase, _phase)) _phase = phase;
}

float EndlessOfferConveyorSurface::PhaseWithinRepeat() const {
    const float repeat = std::max(_pixelsPerRepeat, 1.0f);
    return Clamp(_phase - repeat * std::floor(_phase / repeat), 0.0f, repeat);
}

void EndlessOfferConveyorSurface::SetHorizontalOverflow(float left, float right) {
    _leftOverflow = AsLength(left);
    _rightOverflow = AsLength(right);
}

void EndlessOfferConveyorSurface::SetEndFeathers(float start, float end) {
    _startFeatherLength = AsLength(start);
    _endFeatherLength = AsLength(end);
}

void EndlessOfferConveyorSurface::BuildMesh(Vector2 size, Quads& quads) {
    if (!sprite || size.x <= 0 || size.y <= 0) return;
    const Vector2 half = size / 2.0f, below{0.5f, _reverseV ? 1 : 0}, above{0.5f, _reverseV ? 0 : 1};
    const float repeat = std::max(_pixelsPerRepeat, 1.0f), begin = -half.x - _leftOverflow,
                end = half.x + _rightOverflow;
    for (float x = -half.x - PhaseWithinRepeat() - repeat * std::ceil(_leftOverflow / repeat); x < end; x += repeat) {
        const float left = std::max(x, begin), right = std::min(x + repeat, end);
        if (right <= left) continue;
        quads.insert(quads.end(), {{{left, -half.y}, below, color}, {{left, half.y}, above, color},
                                      {{right, half.y}, above, color}, {{right, -half.y}, below, color}});
    }
}

// ---- a corner

void EndlessOfferConveyorCorner::BuildMesh(Vector2, Quads& quads) {
    if (!sprite || _turnRadius <= 0 || _beltThickness <= 0) return;
    const Vector2 inner{0.5f, _reverseV ? 1 : 0}, outer{0.5f, _reverseV ? 0 : 1};
    Vector2 last = _horizontalMouth, lastReach = RightOf({1, 0}) * (_beltThickness / 2);
    const auto runTo = [&](Vector2 point, Vector2 heading) {
        const Vector2 reach = RightOf(heading) * (_beltThickness / 2);
        quads.insert(quads.end(), {{last + lastReach, inner, color}, {last - lastReach, outer, color},
                                      {point - reach, outer, color}, {point + reach, inner, color}});
        last = point;
        lastReach = reach;
    };
    const Vector2 center{_verticalMouth.x - _turnRadius, _horizontalMouth.y - _turnRadius};
    for (int i = 0; i <= ArcSegments; i++) {
        const Vector2 outward = Direction(Pi / 2 * (1 - float(i) / ArcSegments));
        runTo(center + outward * _turnRadius, RightOf(outward));
    }
    runTo(_verticalMouth, {0, -1});
}

// ---- the slats

void EndlessOfferConveyorSlats::BuildMesh(Vector2, Quads& quads) {
    constexpr int count = EndlessOfferConveyorMotion::ArrowCount;
    EndlessOfferConveyorMotion::Distances starts, ends;
    if (!_motion || _spacing <= 0 || _slatWidth <= 0 || _halfSpan <= 0) return;
    if (!_motion->PreparePathForSampling() || _motion->GetArrowPanelIntervals(starts, ends) != count) return;

    const float length = _motion->GetPathLength();
    float shortest = length;
    for (size_t i = 0; i < count; i++) shortest = std::min(shortest, ends[i] - starts[i]);
    if (shortest <= 0.001f) return;
    const float inset = std::min(std::max(_spacing / 2, MinimumArrowHalfPanel), shortest / 2);
    for (size_t i = 0; i < count; i++)
        for (int divider = 0; divider < DividersPerInterval; divider++) {
            float center = Lerp(starts[i] + inset, ends[i] - inset, float(divider) / (DividersPerInterval - 1));
            if (center >= length) center -= length;
            AddRibbon(quads, center, _slatWidth, SlatColor);
            AddRibbon(quads, center - (_slatWidth + _highlightWidth) / 2, _highlightWidth, HighlightColor);
        }
}

void EndlessOfferConveyorSlats::AddRibbon(Quads& quads, float center, float width, Color tint) const {
    Vector2 from, fromHeading, to, toHeading;
    if (!_motion->TrySamplePath(center - width / 2, from, fromHeading) ||
        !_motion->TrySamplePath(center + width / 2, to, toHeading))
        return;
    const float outer = _normalOffset + _halfSpan, inner = _normalOffset - _halfSpan;
    tint.a *= color.a;
    for (Vector2 corner : {from + RightOf(fromHeading) * outer, from + RightOf(fromHeading) * inner,
             to + RightOf(toHeading) * inner, to + RightOf(toHeading) * outer})
        quads.push_back({corner, Vector2(0.5f), tint});
}

// ---- the fit

void EndlessOfferViewportFit::OnWake() {
    if (!_viewport || !_designRoot)
        LogError("[EndlessOfferViewportFit] Viewport and design root references are required.");
    else if (!_leftExitSurface || !_rightEntrySurface)
        LogError("[EndlessOfferViewportFit] Left exit, right entry, and conveyor slat references are required.");
}

void EndlessOfferViewportFit::OnEnable() {
    _lastDesignSize = Vector2(0);
    OnLateFrame();
}

void EndlessOfferViewportFit::OnLateFrame() {
    if (!_viewport || !_designRoot) return;
    const Vector4 viewport = _viewport->LocalArea(),
                  safe = _safeArea ? BoundsIn(_viewport->object, _safeArea) : viewport;
    const Vector2 design = _designRoot->Size();
    if (viewport == _lastViewportRect && safe == _lastSafeArea && design == _lastDesignSize) return;
    if (design.x <= 0 || design.y <= 0) return;
    const Vector2 low{safe.x, safe.y}, high{safe.z, safe.w},
        room = (high - low) * (1 - 2 * SafeAreaMarginFraction) / design;
    const float scale = std::min(room.x, room.y);
    if (!(scale > 0)) return;

    _designRoot->object->SetLocalPosition(Vector3((low + high) / 2.0f, 0));
    _designRoot->object->SetLocalScale({scale, scale, 1});
    if (EndlessOfferConveyorSurface* exit = _leftExitSurface)
        exit->SetHorizontalOverflow(exit->Rect()->LocalArea().x - BoundsIn(exit->object, _viewport).x, 0);
    if (EndlessOfferConveyorSurface* entry = _rightEntrySurface)
        entry->SetHorizontalOverflow(0, BoundsIn(entry->object, _viewport).z - entry->Rect()->LocalArea().z);
    _lastViewportRect = viewport;
    _lastSafeArea = safe;
    _lastDesignSize = design;
}
