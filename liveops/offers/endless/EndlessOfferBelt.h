#pragma once
#include "liveops/offers/endless/EndlessOfferMeshGraphic.h"

class EndlessOfferConveyorMotion;

// A straight run of the belt. Its sprite is the belt's cross-section.
class EndlessOfferConveyorSurface : public EndlessOfferMeshGraphic {
public:
    float Phase() const { return _phase; }
    void SetPhase(float phase);
    void NormalizePhase() { SetPhase(PhaseWithinRepeat()); }
    float PixelsPerRepeat() const { return _pixelsPerRepeat; }
    float MovementDirection() const { return _direction; }
    void SetHorizontalOverflow(float left, float right);    // how far it runs on beyond its rectangle
    void SetEndFeathers(float start, float end);
    void BuildMesh(Vector2 size, Quads& quads) override;

    float _pixelsPerRepeat = 70, _direction = 1;
    float _startFeatherLength = 0, _endFeatherLength = 0;   // not drawn: the ends lie beyond the display
    bool _reverseV = false;

private:
    float PhaseWithinRepeat() const;
    float _phase = 0, _leftOverflow = 0, _rightOverflow = 0;
};

// A quarter turn of the belt: in from the left, clockwise, out below. Mirror the object for the other three.
class EndlessOfferConveyorCorner : public EndlessOfferMeshGraphic {
public:
    static constexpr int ArcSegments = 32;
    void BuildMesh(Vector2 size, Quads& quads) override;

    Vector2 _horizontalMouth{-130, 15}, _verticalMouth{25, -123};       // from the rectangle's centre
    float _turnRadius = 120, _beltThickness = 216;
    bool _reverseV = false;
};

// The belt's cross slats, four between each two arrows; they ride with the arrows. It shares the frame of their path.
class EndlessOfferConveyorSlats : public EndlessOfferMeshGraphic {
public:
    static constexpr int DividersPerInterval = 4;
    static constexpr float MinimumArrowHalfPanel = 64;
    static constexpr Color SlatColor = Color::Hex(0x22344D, 204 / 255.0f),
                           HighlightColor = Color::Hex(0x7B9AB7, 153 / 255.0f);

    float Phase() const { return _phase; }
    void SetPhase(float phase) { _phase = phase; }
    float Spacing() const { return _spacing; }
    void BuildMesh(Vector2 size, Quads& quads) override;

    Ref<EndlessOfferConveyorMotion> _motion;
    float _spacing = 68, _slatWidth = 5, _highlightWidth = 1, _halfSpan = 80, _normalOffset = 1.5f;

private:
    void AddRibbon(Quads& quads, float center, float width, Color tint) const;
    float _phase = 0;
};

// Scales the design of the endless offer into the safe area, and lets the belt run on to the display's edges.
class EndlessOfferViewportFit : public Component {
public:
    static constexpr float SafeAreaMarginFraction = 0.02f;

    Ref<RectTransform> _viewport, _designRoot;
    Ref<RectTransform> _safeArea;               // the column that the canvas keeps clear of notches
    Ref<EndlessOfferConveyorSurface> _leftExitSurface, _rightEntrySurface;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnLateFrame() override;

private:
    Vector4 _lastViewportRect{0}, _lastSafeArea{0};
    Vector2 _lastDesignSize{0};
};

// Left, bottom, right and top of a rectangle, as another object measures them.
Vector4 BoundsIn(const Object* frame, const RectTransform* rect);
