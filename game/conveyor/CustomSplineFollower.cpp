#include "game/conveyor/CustomSplineFollower.h"
#include "engine/base/PerRun.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Run.h"
#include "engine/scene/Time.h"
#include "engine/spline/Spline.h"
#include "game/conveyor/BeltGate.h"
#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(CustomSplineFollower, Component, FIELD(followSpeed), FIELD(autoMove), FIELD(loop));

// ---- the path, measured once for all its points. A belt has dozens of them and moves them 50 times a second,
// so it is cut into short pieces whose poses are ready for use.

struct CustomSplineFollower::Track {
    struct Pose {
        Vector3 position{0};
        Quaternion rotation{1, 0, 0, 0};
    };
    Ref<Spline> spline;
    Ref<const Object> parent;                   // of the points; poses count from it
    uint32_t splinePose = 0, parentPose = 0;    // versions for which the poses hold
    float length = 0;
    int pieces = 1;
    std::vector<Pose> poses;                    // at their ends
    std::vector<BeltGate::Place> gates;
    uint32_t gateChanges = 0;                   // for which the gates hold
    static PerRun<std::vector<std::shared_ptr<Track>>> all;

    bool Fits(const Spline& path, const Object* points) const {
        return spline == &path && parent == points && splinePose == path.object->PoseVersion() &&
               (!points || parentPose == points->PoseVersion());
    }
    Pose At(float part) const {
        const float along = part * float(pieces);
        const int piece = std::min(int(along), pieces - 1);
        const float share = along - float(piece);
        const Pose &from = poses[size_t(piece)], &to = poses[size_t(piece) + 1];
        const Vector3 position = Lerp(from.position, to.position, share);
        if (from.rotation == to.rotation) return {position, from.rotation};
        return {position, glm::normalize(from.rotation * (1 - share) + to.rotation * share)};
    }
};

static constexpr float ShortestSpline = 0.1f, PieceLength = 0.02f;

static float Measure(const Spline& spline) {
    float length = spline.Length();
    if (!(length >= ShortestSpline)) {
        length = 0;
        for (int i = 0; i < 100; i++)
            length += glm::distance(spline.PositionAt(float(i) / 100), spline.PositionAt(float(i + 1) / 100));
    }
    return std::max(length, ShortestSpline);
}

PerRun<std::vector<std::shared_ptr<CustomSplineFollower::Track>>> CustomSplineFollower::Track::all;
void CustomSplineFollower::ClearSplineLengthCache() { Track::all->clear(); }

std::shared_ptr<CustomSplineFollower::Track> CustomSplineFollower::TrackOf(Spline& path, const Object* parent) {
    for (const std::shared_ptr<Track>& known : *Track::all)
        if (known->Fits(path, parent)) return known;

    auto track = std::make_shared<Track>();
    track->spline = &path;
    track->parent = parent;
    track->splinePose = path.object->PoseVersion();
    track->parentPose = parent ? parent->PoseVersion() : 0;
    track->length = Measure(path);
    const int pieces = track->pieces = std::max(1, int(std::ceil(track->length / PieceLength)));
    const Quaternion turn = parent ? glm::conjugate(parent->Rotation()) : Quaternion(1, 0, 0, 0);
    for (int i = 0; i <= pieces; i++) {
        const float part = float(i) / float(pieces);
        const Vector3 position = path.PositionAt(part);
        Quaternion rotation = turn * path.RotationAt(part);
        if (i > 0 && glm::dot(rotation, track->poses.back().rotation) < 0)
            rotation = -rotation;    // the same one, on the shorter way
        track->poses.push_back({parent ? parent->PointToLocal(position) : position, rotation});
    }
    Track::all->push_back(track);
    return track;
}

// ---- moving

void CustomSplineFollower::SetSpline(Spline* newSpline) {
    spline = newSpline;
    MoveToPosition();
}

void CustomSplineFollower::SetPosition(float position) {
    currentPosition = position;
    MoveToPosition();
}

void CustomSplineFollower::OnStart() { MoveToPosition(); }

void CustomSplineFollower::OnFixedStep() {
    if (!autoMove || !spline) return;
    const float before = currentPosition;
    Advance();
    MoveToPosition();
    TellGates(before);
}

void CustomSplineFollower::TellGates(float before) {
    if (track->gateChanges != BeltGate::Changes()) {
        track->gateChanges = BeltGate::Changes();
        track->gates = BeltGate::On(*track->spline);
    }
    const float now = currentPosition < before - 0.5f ? currentPosition + 1 : currentPosition;  // on a closed path
    for (size_t i = 0; i < track->gates.size(); i++)
        if (const BeltGate::Place& place = track->gates[i]; place.LiesBetween(before, now) && place.gate)
            place.gate->OnPointPassed(object);
}

void CustomSplineFollower::Advance() {
    currentPosition += followSpeed / splineLength * FIXED_TIME_STEP;
    if (const CustomSplineFollower* leader = distanceBetweenPoints > 0 ? firstCustomSpline.Get() : nullptr) {
        const float limit = leader->currentPosition + distanceBetweenPoints * float(splineIndex);
        currentPosition = std::min(currentPosition, limit);  // which may lie beyond the end, so that it wraps below
    }
    if (currentPosition < 1) return;
    currentPosition = loop ? std::fmod(currentPosition, 1.0f) : 1;
    autoMove = loop;
}

// Displays show more pictures than there are fixed steps: between two of them the point glides on.
void CustomSplineFollower::OnFrame() {
    if (Run::Current()->Options().isHeadless) return Component::OnFrame();  // nobody looks: no more frames for it
    if (!autoMove || !spline) return;
    const float position = currentPosition + followSpeed / splineLength * Time::SinceFixedStep();
    Stand(loop ? std::fmod(position, 1.0f) : position);
}

// Small changes aren't worth a new pose for the point and all that lies on it.
void CustomSplineFollower::Stand(float position) {
    Spline* path = spline;
    if (!path) return;
    const Object* parent = object->Parent();
    if (!track || !track->Fits(*path, parent)) track = TrackOf(*path, parent);
    splineLength = track->length;
    const Track::Pose pose = track->At(std::isnan(position) ? 0 : Clamp01(position));
    const Vector3 way = pose.position - object->LocalPosition();
    if (glm::dot(way, way) > 1e-6f) object->SetLocalPosition(pose.position);
    if (std::abs(glm::dot(pose.rotation, object->LocalRotation())) <= 0.999999f)
        object->SetLocalRotation(pose.rotation);
}
