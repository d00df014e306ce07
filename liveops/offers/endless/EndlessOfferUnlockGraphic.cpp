/*
 * Draws a lock as a mesh that depends on two progress values, one for opening and one for
 * breaking. BuildMesh blends three layers: the whole picture while closed, body and shackle cut
 * along a common boundary while opening, and flying fragments while breaking. Each corner keeps
 * its share of the picture as texture coordinate and only its position moves, so the pieces carry
 * their part of the image along.
 */
#include "liveops/offers/endless/EndlessOfferUnlockGraphic.h"
#include "engine/base/TypeTable.h"

TYPE_TABLE(EndlessOfferUnlockGraphic, EndlessOfferMeshGraphic);

using Lock = EndlessOfferUnlockGraphic;

// A fragment owns the strips between two boundary points. Both lists in BuildMesh run from point 0
// to 9 without gap or overlap, so before they move the pieces make up the whole lock; a changed
// range must keep that.
struct Lock::Fragment {
    int start, end;                             // points of the boundary
    float velocityX, velocityY, degrees;        // over the whole break
};

// Where body and shackle meet in the picture, in shares of it from the lower left corner.
static constexpr float BodyTopBoundary[Lock::BoundaryPointCount][2] = {{0, 0.5121951f}, {0.1704545f, 0.6585366f},
    {0.2840909f, 0.6926829f}, {0.3693182f, 0.7073171f}, {0.4545455f, 0.6975610f}, {0.5681818f, 0.6731707f},
    {0.6818182f, 0.6341463f}, {0.7954546f, 0.5512195f}, {0.9090909f, 0.4341463f}, {1, 0.4146342f}};
// Positive degrees turn counterclockwise in Turned, so the shackle swings clockwise.
static constexpr float OpenDegrees = -28, BodyGravity = 260, ShackleGravity = 330, Invisible = 0.001f;

static Vector2 Boundary(int point) { return {BodyTopBoundary[point][0], BodyTopBoundary[point][1]}; }
// Smoothstep clamps its input: below 0 this gives 1, above 1 it gives 0. BuildMesh counts on both
// ends.
static float FadedOut(float progress) { return 1 - glm::smoothstep(0.0f, 1.0f, progress); }

static Vector2 Turned(Vector2 point, Vector2 about, float degrees) {
    const float sine = std::sin(degrees * Pi / 180), cosine = std::cos(degrees * Pi / 180);
    const Vector2 arm = point - about;
    return about + Vector2(arm.x * cosine - arm.y * sine, arm.x * sine + arm.y * cosine);
}

// Clamped, so an easing that overshoots can't turn the shackle too far or make an opacity
// negative.
void Lock::SetOpenProgress(float progress) { _openProgress = Clamp01(progress); }
void Lock::SetBreakProgress(float progress) { _breakProgress = Clamp01(progress); }

void Lock::BuildMesh(Vector2 size, Quads& quads) {
    static constexpr Fragment body[BodyFragmentCount] = {{0, 1, -128, 78, -84}, {1, 3, -66, 145, 52},
        {3, 5, 42, 158, 111}, {5, 7, 135, 92, -73}, {7, 8, -115, -58, 96}, {8, 9, 92, -118, -121}};
    static constexpr Fragment shackle[ShackleFragmentCount] = {{0, 1, -148, 152, 132}, {1, 2, -72, 190, -96},
        {2, 3, 26, 174, 68}, {3, 4, 122, 142, -142}, {4, 5, -164, 82, 103}, {5, 6, -54, 112, -88}, {6, 7, 58, 100, 119},
        {7, 9, 164, 76, -64}};
    // Without a picture or an area no quads are added.
    if (!sprite || size.x <= 0 || size.y <= 0) return;

    // The unbroken lock fades out in the first 6% of the break, and closed and open share what is
    // left. Half open at a break of 0.03 gives 0.25 each.
    const float intact = FadedOut(_breakProgress / 0.06f), closed = (1 - _openProgress) * intact,
                open = _openProgress * intact;
    if (closed > Invisible)
        for (Vector2 share : {Vector2(0, 0), Vector2(0, 1), Vector2(1, 1), Vector2(1, 0)})
            quads.push_back({PointOf(share, size, false), share, color.WithAlpha(color.a * closed)});
    if (open > Invisible)
        for (bool isShackle : {true, false}) AddStrips(quads, size, 0, BoundaryPointCount - 1, isShackle, open);

    // The fragments are fully visible after a thirtieth of the break, stay so until 0.72 and then
    // fade; at 0.86 they are at half.
    const float broken = Clamp01(30 * _breakProgress) * FadedOut((_breakProgress - 0.72f) / (1 - 0.72f));
    if (broken <= Invisible) return;
    for (const Fragment& fragment : shackle) AddFragment(quads, size, fragment, true, broken);
    for (const Fragment& fragment : body) AddFragment(quads, size, fragment, false, broken);
}

Vector2 Lock::PointOf(Vector2 share, Vector2 size, bool isShackle) const {
    // Positions count from the middle of the picture, so a share of (0.5, 0.5) becomes (0, 0).
    const Vector2 point = (share - 0.5f) * size, hinge = (Vector2(ShacklePivotX, ShacklePivotY) - 0.5f) * size;
    return isShackle ? Turned(point, hinge, OpenDegrees * _openProgress) : point;
}

// What lies above or below the boundary between two of its points.
void Lock::AddStrips(Quads& quads, Vector2 size, int from, int to, bool isShackle, float alpha) const {
    // Each segment gives one quad, from the boundary to the upper edge for the shackle, to the
    // lower edge for the body. Both use the same boundary points, so the halves meet exactly while
    // closed.
    for (int segment = from; segment < to; segment++) {
        const Vector2 left = Boundary(segment), right = Boundary(segment + 1);
        const Vector2 above[] = {left, {left.x, 1}, {right.x, 1}, right},
                      below[] = {{left.x, 0}, left, right, {right.x, 0}};
        for (Vector2 share : isShackle ? above : below)
            quads.push_back({PointOf(share, size, isShackle), share, color.WithAlpha(color.a * alpha)});
    }
}

void Lock::AddFragment(Quads& quads, Vector2 size, const Fragment& fragment, bool isShackle, float alpha) const {
    float height = 0;
    for (int segment = fragment.start; segment < fragment.end; segment++)
        height += (Boundary(segment).y + Boundary(segment + 1).y) / 2 / float(fragment.end - fragment.start);
    // Halfway between the average boundary height and the outer edge, the point about which the
    // fragment spins. With a height of 0.7 that is 0.85 for the shackle and 0.35 for the body.
    const Vector2 middle{
        (Boundary(fragment.start).x + Boundary(fragment.end).x) / 2, (height + (isShackle ? 1 : 0)) / 2};
    const Vector2 center = PointOf(middle, size, isShackle);
    // The progress is multiplied in twice, here and in the offset, which makes the fall speed up.
    // A body fragment with an upward velocity of 158 is 14 up at half the break and 102 down at
    // its end.
    const float fall = (isShackle ? ShackleGravity : BodyGravity) * _breakProgress;
    const Vector2 offset = Vector2(fragment.velocityX, fragment.velocityY - fall) * _breakProgress;

    // Marks where this fragment's quads begin, so the turn below leaves the earlier ones alone.
    const size_t first = quads.size();
    AddStrips(quads, size, fragment.start, fragment.end, isShackle, alpha);
    for (size_t i = first; i < quads.size(); i++)
        quads[i].position = Turned(quads[i].position, center, fragment.degrees * _breakProgress) + offset;
}
