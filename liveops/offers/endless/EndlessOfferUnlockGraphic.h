#pragma once
#include "liveops/offers/endless/EndlessOfferMeshGraphic.h"

// The lock of a tile as it opens and breaks: its shackle swings up, then fourteen fragments fly apart and fade.
class EndlessOfferUnlockGraphic : public EndlessOfferMeshGraphic {
public:
    static constexpr int BoundaryPointCount = 10, BodyFragmentCount = 6, ShackleFragmentCount = 8;
    // The hinge, in shares of the picture.
    static constexpr float ShacklePivotX = 0.7386364f, ShacklePivotY = 0.5926830f;

    float OpenProgress() const { return _openProgress; }
    float BreakProgress() const { return _breakProgress; }
    void SetOpenProgress(float progress);       // both 0 … 1
    void SetBreakProgress(float progress);
    void ResetVisuals() { _openProgress = _breakProgress = 0; }
    void BuildMesh(Vector2 size, Quads& quads) override;

private:
    struct Fragment;
    Vector2 PointOf(Vector2 share, Vector2 size, bool isShackle) const;
    void AddStrips(Quads& quads, Vector2 size, int from, int to, bool isShackle, float alpha) const;
    void AddFragment(Quads& quads, Vector2 size, const Fragment& fragment, bool isShackle, float alpha) const;

    float _openProgress = 0, _breakProgress = 0;
};
