#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// Takes its bucket from the board into a waiting slot. Every bucket has one.
// The board reacts at the launch, within the call; the flight goes on over the next frames.
class MovingBucket : public Component {
public:
    // Into the best slot; refused with a shake when there is none.
    void MoveBucket(bool shouldDecreaseBombCount = true);
    void MoveBucketToSpecificArea(Object* targetArea, bool shouldDecreaseBombCount);
    // Whatever holds it.
    void ForceMoveBucketToArea(Object* targetArea, float jumpDelay, Vector3 preJumpLift, float preJumpLiftDuration);
    bool CanMoveBucket() const;

    static float GetJumpDuration(int row);      // seconds
    // The first with buckets whose exit this is, or none.
    static Tunnel* FindTunnelExitAtPosition(Vector3 vacatedPosition);
    static Tunnel* CallTunnel(Grid* vacated);   // that one, or none; it keeps the cell for its next bucket
    static void SettleInSlot(Bucket* arrived);  // the end of every landing: it opens, or joins the one that waits

private:
    struct Launch;                              // what the flight and the landing need to know
    bool MayLeave() const;
    void MoveBucketToArea(Object* targetArea, bool shouldDecreaseBombCount, float jumpDelay, Vector3 preJumpLift,
        float preJumpLiftDuration);
    static void Jump(const Launch& launch);
    static void JumpLater(const Launch& launch, Vector3 lift, float liftSeconds);
    static void Arrive(const Launch& launch);
    static void Land(const Launch& launch);
    static Bucket* MergeInSlot(Bucket* arrived);
    static const Template* BlockerPrefab();
};
