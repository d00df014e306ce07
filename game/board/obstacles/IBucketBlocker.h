#pragma once

class Bucket;

// What holds a bucket on the board. A holder calls Bucket::BlockByFeature when it starts and ReleaseByFeature
// when it ends, and then has the board checked (Bucket::SetAroundBuckets or LevelBase::UpdateAllBucketsAroundCheck).
class IBucketBlocker {
public:
    virtual ~IBucketBlocker() = default;
    virtual bool BlockMoveABucket() const = 0;  // boosters can't take the bucket either
    virtual bool IsAboutToRelease() const { return false; }     // without another move of the player
    // A belt or a loop has brought the bucket to another cell. What stays behind lets go; what goes along holds on.
    virtual void OnTakenAway(Bucket* bucket);
};
