#pragma once
#include "game/fwd.h"

// Gives a bucket the look with which it starts: its colour, and what each modifier in force shows at first.
// Whatever hides or holds the bucket makes it unclickable. The bucket makes one when it starts.
class BucketValidator {
public:
    explicit BucketValidator(Bucket* bucket);
    void ApplyStartLook() const;

private:
    void ShowColor() const;
    void ShowCounters() const;
    void ShowLock() const;
    void ShowKey() const;

    Bucket* bucket;
    const MetaLevel* theme;                     // may be none
};
