#pragma once
#include "engine/scene/Component.h"
#include "game/board/obstacles/IBucketBlocker.h"
#include "game/fwd.h"

// Ties its bucket to neighbours by links; the last link that breaks frees it. Placed by the level builder.
class ChainRing : public Component, public IBucketBlocker {
public:
    void Initialize(Bucket* newBucket);
    void RegisterLink(ChainLink* link);
    void OnLinkBroken(ChainLink* link);
    void RemoveRing();
    void ReleaseBlockImmediate();               // the caller then destroys it
    Bucket* RingBucket() const { return _bucket; }
    Object* ChainAnchor() const { return chainAnchor ? chainAnchor.Get() : object; }
    bool BlockMoveABucket() const override { return true; }
    void OnTakenAway(Bucket*) override {}       // the ring goes along

    Ref<Object> chainAnchor;                    // set by the template

protected:
    friend struct TypeTableOf<ChainRing>;
    void OnFrame() override;
    void OnDestroy() override { ReleaseBlockImmediate(); }

private:
    Ref<Bucket> _bucket;
    std::vector<Ref<ChainLink>> _links;
};

// One link of a ring; breaks when the bucket at its other end leaves its cell.
class ChainLink : public Component {
public:
    void Initialize(ChainRing* ring, Grid* linkedGrid);
    void Span(Object* from, Object* to);        // from the ring to the other end, wherever they are
    void BreakChain();
    ChainRing* Ring() const { return _ring; }
    Bucket* LinkedBucket() const { return _linkedBucket; }

protected:
    friend struct TypeTableOf<ChainLink>;
    void OnLateFrame() override;
    void OnDestroy() override;

private:
    void OnLinkedGridBucketChanged(Grid* cell, Bucket* previousBucket);
    void PlayChainExplodeParticle() const;
    void TryDestroyChainLinkAddonIfLastLinkOnBucket() const;
    void Stretch();

    Ref<ChainRing> _ring;
    Ref<Grid> _linkedGrid;
    Ref<Bucket> _linkedBucket;
    Ref<Object> _from, _to;
    uint32_t _fromVersion = 0, _toVersion = 0;
    float _length = 0;                          // at rest
};

// The end of one or more links on a neighbour's bucket.
class ChainLinkAddon : public Component {
public:
    static void DestroyAllUnderBuckets(const std::vector<Ref<Bucket>>& buckets);
    Object* ChainAnchor() const { return chainAnchor ? chainAnchor.Get() : object; }

    Ref<Object> chainAnchor;                    // set by the template
};

// Shows the one of a link's models that fits its direction. The steps lead from the ring to the neighbour.
class ChainLinkVisual : public Component {
public:
    void ApplyGridTopology(int rowStep, int columnStep);
    void Configure(int rowStep, int columnStep, float columnSpacing, float rowSpacing);     // turns the link, too

    Ref<Object> modelHorizontal, modelVertical, modelDiagonal;
    float verticalYawDegrees = 0, horizontalYawDegrees = 90, diagonalYawOffsetDegrees = 0;
    Vector3 anchorLookEulerOffset{0};           // of the models, on a link that spans two anchors; degrees
};
