#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"
#include <memory>

// Moves a belt point along its path and keeps it at its distance behind the first one. The level root
// creates the points; they live as long as their belt.
class CustomSplineFollower : public Component {
public:
    static constexpr float FIXED_TIME_STEP = 0.02f;             // counted for each physics step, whatever it is

    Ref<Spline> spline;
    int splineIndex = 0;                        // place in the row of points
    float followSpeed = 5;                      // units a second
    float currentPosition = 0;                  // 0 to 1 on the path
    bool autoMove = true;
    bool loop = true;
    float distanceBetweenPoints = 0.01f;        // as a part of the path
    Ref<CustomSplineFollower> firstCustomSpline;                // leads the row

    void SetSpline(Spline* newSpline);
    void SetPosition(float position);
    float GetPosition() const { return currentPosition; }
    void SetSpeed(float speed) { followSpeed = speed; }
    void SetAutoMove(bool move) { autoMove = move; }
    float GetSplineLength() const { return splineLength; }
    static void ClearSplineLengthCache();       // after the belts of a level have gone

protected:
    friend struct TypeTableOf<CustomSplineFollower>;
    void OnStart() override;
    void OnFixedStep() override;
    void OnFrame() override;

private:
    struct Track;                               // the path with ready poses, shared by all points on it
    static std::shared_ptr<Track> TrackOf(Spline& path, const Object* parent);
    void Advance();
    void TellGates(float before);
    void MoveToPosition() { Stand(currentPosition); }
    void Stand(float position);

    std::shared_ptr<Track> track;               // none until the first move
    float splineLength = 1;                     // units, at least 0.1
};
