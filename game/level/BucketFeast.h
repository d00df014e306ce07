#pragma once
#include "engine/scene/Component.h"
#include "game/fwd.h"

// What a player hears and feels when a bucket lands or is closed, and the confetti after the last one.
// Part of the scene in which levels are played; stands in the middle of the belt.
class BucketFeast : public Component {
protected:
    void OnEnable() override;
    void OnDisable() override;

private:
    void OnLanded();
    void OnFull(Bucket* bucket);
    Routine Close();
};
