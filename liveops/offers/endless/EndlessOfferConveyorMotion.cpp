#include "liveops/offers/endless/EndlessOfferConveyorMotion.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/tween/Tween.h"
#include "liveops/offers/endless/EndlessOfferBelt.h"
#include <algorithm>

TYPE_TABLE(EndlessOfferConveyorMotion, Component, FIELD(_surfaces), FIELD(_arrows), FIELD(_pathRoot), FIELD(_arrowRoot),
    FIELD(_viewport), FIELD(_slats), FIELD(_laneTravel), FIELD(_curveRadius), FIELD(_upperRowY), FIELD(_middleRowY),
    FIELD(_lowerRowY), FIELD(_leftColumnX), FIELD(_rightColumnX), FIELD(_cornerMouthOffset), FIELD(_slatTravel));

using Motion = EndlessOfferConveyorMotion;

void Motion::OnWake() {
    if (_surfaces.size() != 5 || std::ranges::any_of(_surfaces, [](const auto& surface) { return !surface; }) ||
        !_viewport || !_slats || !HasSevenArrows())
        LogError(
            "[EndlessOfferConveyorMotion] Path root, arrow root, viewport, slat graphic, and seven arrows are required.");
}

bool Motion::HasSevenArrows() const {
    return _arrows.size() == ArrowCount && _pathRoot && _arrowRoot &&
           std::ranges::all_of(_arrows, [this](const Object* arrow) { return arrow && arrow->Parent() == _arrowRoot; });
}

size_t Motion::GetNextArrowIndex(size_t index) {
    constexpr size_t next[ArrowCount] = {4, 0, 6, 5, 3, 2, 1};
    return index < ArrowCount ? next[index] : 4;
}

// ---- the path: in on the lower row from the right, up the left column, across, up the right one, out to the left

void Motion::BuildPath() {
    path.Begin(Vector2(0));
    if (!_pathRoot || !_viewport) return;
    CacheArrowPositions();
    const Vector4 view = BoundsIn(_pathRoot, _viewport);
    float exit = _cachedViewportLeft = view.x, entry = _cachedViewportRight = view.z;
    if (_positionsCached)
        for (const Vector2& arrow : _arrowStartPositions) {
            exit = std::min(exit, arrow.x);
            entry = std::max(entry, arrow.x);
        }

    const float radius = std::max(_curveRadius, 1.0f), mouth = _cornerMouthOffset, left = _leftColumnX,
                right = _rightColumnX;
    const float firstTurnX = left + std::min(mouth, radius);
    path.Begin({entry + HiddenArrowExtent, _lowerRowY});
    path.AddLine({left + mouth, _lowerRowY});
    path.AddLine({firstTurnX, _lowerRowY});
    path.AddArc({firstTurnX, _lowerRowY + radius}, radius, -90, -QuarterTurnDegrees);
    path.AddLine({left, _middleRowY - radius});
    path.AddArc({left + radius, _middleRowY - radius}, radius, 180, -QuarterTurnDegrees);
    path.AddLine({left + mouth, _middleRowY});
    path.AddLine({right - mouth, _middleRowY});
    path.AddLine({right - radius, _middleRowY});
    path.AddArc({right - radius, _middleRowY + radius}, radius, -90, QuarterTurnDegrees);
    path.AddLine({right, _upperRowY - radius});
    path.AddArc({right - radius, _upperRowY - radius}, radius, 0, QuarterTurnDegrees);
    path.AddLine({right - mouth, _upperRowY});
    path.AddLine({exit - HiddenArrowExtent, _upperRowY});
}

bool Motion::PreparePathForSampling() {
    if (!_pathRoot || !_viewport) return false;
    const Vector4 view = BoundsIn(_pathRoot, _viewport);
    if (path.SegmentCount() == 0 || std::abs(view.x - _cachedViewportLeft) > 0.1f ||
        std::abs(view.z - _cachedViewportRight) > 0.1f)
        BuildPath();
    return path.SegmentCount() > 0;
}

bool Motion::TrySamplePath(float distance, Vector2& position, Vector2& tangent) const {
    position = Vector2(0);
    tangent = {1, 0};
    if (path.SegmentCount() > 0) path.EvaluatePath(distance, position, tangent);
    return path.SegmentCount() > 0;
}

int Motion::GetArrowPanelIntervals(Distances& starts, Distances& ends) const {
    if (!HasSevenArrows() || path.Length() <= 0) return 0;
    for (size_t i = 0; i < ArrowCount; i++) starts[i] = path.ProjectToPath(PlaceOf(_arrows[i]));
    for (size_t i = 0; i < ArrowCount; i++) {
        const float next = starts[GetNextArrowIndex(i)];
        ends[i] = next > starts[i] ? next : next + path.Length();
    }
    return ArrowCount;
}

// ---- the slide

// Not before the first use: as the panel wakes, the arrows have not taken their places yet.
void Motion::CacheArrowPositions() {
    if (_positionsCached || !HasSevenArrows()) return;
    _positionsCached = true;
    for (size_t i = 0; i < ArrowCount; i++) {
        _arrowStartPositions[i] = PlaceOf(_arrows[i]);
        _arrowStartRotations[i] = _arrows[i]->LocalRotation();
    }
}

void Motion::RestoreArrowPositions() {
    if (_slats) _slats->SetPhase(0);
    if (!_positionsCached || !HasSevenArrows()) return;
    for (size_t i = 0; i < ArrowCount; i++) {
        PutArrow(_arrows[i], _arrowStartPositions[i]);
        _arrows[i]->SetLocalRotation(_arrowStartRotations[i]);
    }
}

void Motion::AppendSlideMotion(Sequence& timeline, float duration) {
    BuildPath();
    if (_slats) _slats->SetPhase(0);
    for (size_t i = 0; i < _surfaces.size(); i++) {
        const Ref<EndlessOfferConveyorSurface> surface = _surfaces[i];
        if (!surface) continue;
        const float travel = i < _laneTravel.size() ? std::max(_laneTravel[i], 0.0f) : 0;
        timeline.Join(Tweens::Value(surface->Phase(), surface->Phase() - surface->MovementDirection() * travel,
            duration, [surface](float phase) {
                surface->SetPhase(phase);
            }).SetEase(Ease::InOutSine));
    }
    if (path.SegmentCount() == 0 || !_positionsCached) return;
    for (size_t i = 0; i < ArrowCount; i++) _arrowStartDistances[i] = path.ProjectToPath(_arrowStartPositions[i]);
    timeline.Join(Tweens::Value(0, 1, duration, [this](float progress) {
        ApplyArrowProgress(progress);
    }).SetEase(Ease::InOutSine));
}

// Arrow 0 leaves by the exit and comes back by the entry, both out of sight.
void Motion::ApplyArrowProgress(float progress) {
    if (_slats) _slats->SetPhase(_slatTravel * progress);
    for (size_t i = 0; i < ArrowCount; i++) {
        const float destination = _arrowStartDistances[GetNextArrowIndex(i)] + (i == 0 ? path.Length() : 0);
        float distance = Lerp(_arrowStartDistances[i], destination, Clamp01(progress));
        if (i == 0 && distance >= path.Length()) distance -= path.Length();
        Vector2 position, tangent;
        if (!TrySamplePath(distance, position, tangent)) return;
        PutArrow(_arrows[i], position);
        _arrows[i]->SetRotation(_pathRoot->Rotation() * Euler(0, 0, std::atan2(tangent.y, tangent.x) * 180 / Pi - 180));
    }
}

void Motion::NormalizeSuccessfulSlide() {
    for (EndlessOfferConveyorSurface* surface : _surfaces)
        if (surface) surface->NormalizePhase();
    RestoreArrowPositions();
}

void Motion::ResetMotion() {
    for (EndlessOfferConveyorSurface* surface : _surfaces)
        if (surface) surface->SetPhase(0);
    RestoreArrowPositions();
}
