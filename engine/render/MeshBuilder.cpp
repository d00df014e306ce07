/*
 * Builds triangle meshes in ordinary memory, part by part. RoundProfile turns a profile's corners
 * into points with normals; Loft and Sweep set one ring of vertices for each such point, and
 * JoinRings ties every ring to the one before it. Contours come from RoundContour, tube paths from
 * SmoothCurve and the arcs, while Ball, Tube and ClothFrom lay their rows of vertices directly.
 * MeshBuilder::Add then merges the parts, renumbering triangles and material slots. The order of
 * calls matters: Wear reaches only what has been added before it, and BlendTo pairs vertices by
 * their number.
 */
#include "engine/render/MeshBuilder.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/matrix_inverse.hpp>
#include <glm/gtc/matrix_transform.hpp>

using namespace shapes;

int MeshBuilder::Add(const Vector3& position, const Vector3& normal, Paint paint, float open) {
    vertices.push_back({position, normal, paint, open});
    return int(vertices.size()) - 1;
}

void MeshBuilder::Triangle(int a, int b, int c) {
    for (int corner : {a, b, c}) triangles.push_back(uint32_t(corner));
}

void MeshBuilder::Quad(int a, int b, int c, int d) {
    Triangle(a, b, c);
    Triangle(a, c, d);
}

// The search starts at slot 1, so slot 0, the renderer's, is never given out even to an equal
// material. The number is taken before push_back, which may invalidate the iterator; for a new
// material it equals the old size, which is just where the material lands.
int MeshBuilder::SlotOf(const Material& material) {
    const auto known = std::find(materials.begin() + 1, materials.end(), material);
    const int slot = int(known - materials.begin());
    if (known == materials.end()) materials.push_back(material);
    return slot;
}

// Copies the part's vertices and triangles behind those already here. The part's forms and its
// isClosed are not taken over.
MeshBuilder& MeshBuilder::Add(const MeshBuilder& part, const Matrix& place) {
    const auto first = uint32_t(vertices.size());
    // Normals need the inverse transpose: under an uneven scale the plain matrix would tilt them
    // away from the surface. They are normalized afterwards because a scale changes their length.
    const glm::mat3 turn = glm::inverseTranspose(glm::mat3(place));
    // Translates the part's slots to those of this mesh; 0 stays 0. If this mesh has B in slot 1
    // and the part has A and B in 1 and 2, A becomes slot 2 here and B is found at 1, so the table
    // is 0, 2, 1.
    std::vector<int> slots{0};
    for (std::size_t slot = 1; slot < part.materials.size(); ++slot) slots.push_back(SlotOf(part.materials[slot]));
    vertices.insert(vertices.end(), part.vertices.begin(), part.vertices.end());
    for (std::size_t k = first; k < vertices.size(); ++k) {
        Vertex& vertex = vertices[k];
        vertex.position = place * glm::vec4(vertex.position, 1);
        vertex.normal = glm::normalize(turn * vertex.normal);
        vertex.slot = slots[std::size_t(vertex.slot)];
    }
    for (uint32_t corner : part.triangles) triangles.push_back(first + corner);
    return *this;
}

MeshBuilder& MeshBuilder::Add(const MeshBuilder& part, float x, float y, float z) {
    return Add(part, glm::translate(Matrix(1), {x, y, z}));
}

// Touches only vertices still in slot 0, so parts that were given a material earlier keep it. Call
// it after adding what it should cover and before adding what it should not.
MeshBuilder& MeshBuilder::Wear(const Material& material) {
    for (Vertex& vertex : vertices) {
        if (vertex.slot != 0) continue;
        // A dyed vertex takes just the gloss from the material and its colour from the dye, so one
        // call can add several slots.
        if (vertex.paint.dye < 0) vertex.slot = SlotOf(material);
        else vertex.slot = SlotOf(Material::Dyed(vertex.paint.dye, material.gloss));
        // The colour now sits in the slot's material, so the dye is cleared; the tone stays.
        vertex.paint.dye = -1;
    }
    return *this;
}

// Copies only the vertices; the triangles of this mesh serve the form too. Both must therefore
// have been built in the same order, and this mesh should be complete by now, since vertices added
// later have no partner in the form.
void MeshBuilder::BlendTo(const MeshBuilder& form) {
    assert(form.vertices.size() == vertices.size());
    forms.push_back(form.vertices);
}

namespace shapes {
Matrix TurnX(float angle) { return glm::rotate(Matrix(1), angle, {1, 0, 0}); }
Matrix TurnY(float angle) { return glm::rotate(Matrix(1), angle, {0, 1, 0}); }
Matrix TurnZ(float angle) { return glm::rotate(Matrix(1), angle, {0, 0, 1}); }

Matrix At(float x, float y, float z, float turnX, float turnY, float turnZ, const Vector3& scale) {
    const Matrix place = glm::translate(Matrix(1), {x, y, z});
    const bool turns = turnX != 0 || turnY != 0 || turnZ != 0;
    // The product works from the right: scale, z, x, y, then the move. Without any turn the three
    // rotations would be identities, so they are left out.
    return glm::scale(turns ? place * TurnY(turnY) * TurnX(turnX) * TurnZ(turnZ) : place, scale);
}
Matrix At(float x, float y, float z, float turnX, float turnY, float turnZ, float scale) {
    return At(x, y, z, turnX, turnY, turnZ, Vector3(scale));
}

namespace {
// A point of a finished profile: inset, height, the normal outwards and up.
struct ProfilePoint {
    float inset, y, normalOut, normalUp, open;
    Paint paint;
};
}

// Gives each corner its finished points. The two ends get one point with the normal of their only
// piece, a sharp inner corner gets two at the same place so that the shading breaks there, and a
// filleted one gets an arc. Needs at least two corners.
static std::vector<ProfilePoint> RoundProfile(const Profile& corners, int filletSteps, Paint own) {
    // Unit direction of the stretch between two corners, and its length. Out is positive where the
    // inset shrinks.
    struct Piece {
        float out, up, length;
    };
    const auto piece = [](const Corner& a, const Corner& b) {
        const float out = a.inset - b.inset, up = b.y - a.y, length = std::hypot(out, up);
        // Two corners at the same place have no direction; straight up with length 0 avoids
        // dividing by zero, and the zero length also shrinks a fillet beside it to nothing.
        return length > 0 ? Piece{out / length, up / length, length} : Piece{0, 0, 1};
    };
    std::vector<ProfilePoint> points;
    for (std::size_t k = 0; k < corners.size(); ++k) {
        const Corner& corner = corners[k];
        // A negative tone is the mark of a corner without paint of its own.
        const Paint paint = corner.paint.tone < 0 ? own : corner.paint;
        const auto add = [&](const Piece& along) {
            // The normal is the direction turned by a quarter: a piece running straight up faces
            // outwards (1, 0), one running inwards faces up (0, 1).
            points.push_back({corner.inset, corner.y, along.up, -along.out, corner.open, paint});
        };
        if (k == 0 || k + 1 == corners.size()) {
            add(k == 0 ? piece(corner, corners[1]) : piece(corners[k - 1], corner));
            continue;
        }
        const Piece before = piece(corners[k - 1], corner), after = piece(corner, corners[k + 1]);
        // The bend between the pieces, 0 where they go straight on. Rounding can push the dot
        // product slightly past 1, where acos has no result.
        const float angle = std::acos(std::clamp(before.out * after.out + before.up * after.up, -1.0f, 1.0f));
        // An almost straight corner is treated as sharp, since the tangent that the radius is
        // divided by would be close to 0.
        if (corner.fillet <= 0 || angle < .01f) {
            add(before);
            add(after);
            continue;
        }
        // How far from the corner the arc begins on either piece. Half a piece at most, so that
        // the fillets at its two ends can't overlap. For a right angle and fillet .2 the cut is
        // .2; if one piece is only .3 long, cut and radius both become .15.
        const float cut = std::min({corner.fillet * std::tan(angle / 2), before.length * .5f, after.length * .5f});
        const float radius = cut / std::tan(angle / 2);
        // 1 where the profile bends as it does from up to inwards, -1 where it bends the other
        // way, into a hollow. It decides on which side the arc's centre lies, which way the arc
        // turns and that the normals of a hollow point to the centre.
        const float side = before.out * after.up - before.up * after.out > 0 ? 1.0f : -1.0f;
        // From here x is the negative inset, so that it grows outwards like the directions do.
        const float startX = -corner.inset - before.out * cut, startY = corner.y - before.up * cut;
        const float centerX = startX - before.up * radius * side, centerY = startY + before.out * radius * side;
        const float start = std::atan2(startY - centerY, startX - centerX);
        // Steps follow the bend: with 4 per right angle, 90 degrees take 4 and 30 degrees would
        // take 1, raised to 2.
        const int steps = std::max(2, int(std::lround(float(filletSteps) * angle / (Pi / 2))));
        for (int step = 0; step <= steps; ++step) {
            const float turn = start + side * angle * float(step) / float(steps);
            const float x = std::cos(turn), y = std::sin(turn);
            points.push_back({-(centerX + x * radius), centerY + y * radius, x * side, y * side, corner.open, paint});
        }
    }
    return points;
}

namespace {
struct RingPoint {
    float x, z, normalX, normalZ;
};
}

// A rounded rectangle about the origin, running from x toward z. It has 4 * (steps + 1) points
// whatever its size, which lets rings of different insets be joined point by point. The straight
// sides are simply the gaps between one corner's last point and the next one's first.
static std::vector<RingPoint> Ring(float halfX, float halfZ, float radius, int steps) {
    std::vector<RingPoint> ring;
    radius = std::min({radius, halfX, halfZ});
    for (int corner = 0; corner < 4; ++corner) {
        const float signX = corner == 0 || corner == 3 ? 1.0f : -1.0f, signZ = corner < 2 ? 1.0f : -1.0f;
        for (int step = 0; step <= steps; ++step) {
            const float turn = (float(corner) + float(step) / float(steps)) * Pi / 2;
            const float x = std::cos(turn), z = std::sin(turn);
            ring.push_back({signX * (halfX - radius) + x * radius, signZ * (halfZ - radius) + z * radius, x, z});
        }
    }
    return ring;
}

// Joins the newest ring of vertices to the one before it.
static void JoinRings(MeshBuilder& mesh, int count) {
    // Both rings must be the last things added and have the same count of vertices.
    const int now = int(mesh.vertices.size()) - count, before = now - count;
    for (int k = 0; k < count; ++k) {
        const int next = (k + 1) % count;
        // With a ring that runs from x toward z and a profile that climbs, this order is
        // counter-clockwise seen from outside.
        mesh.Quad(before + k, now + k, now + next, before + next);
    }
}

// Each point of the rounded profile becomes one ring; its normal is the plan's normal weighted by
// normalOut, plus normalUp. Only the last ring can be closed, the first stays open.
MeshBuilder Loft(float halfX, float halfZ, float radius, const Profile& profile, LoftStyle style) {
    MeshBuilder mesh;
    const std::vector<ProfilePoint> points = RoundProfile(profile, style.filletSteps, style.paint);
    const auto ringAt = [&](float inset) {
        // The corners shrink with the inset so that the rings stay parallel: radius .3 at inset .1
        // becomes .2. The lower limit keeps a trace of roundness when the inset has used up the
        // radius.
        const float corner = style.radius ? style.radius(inset) : std::max(radius - inset, .004f);
        return Ring(halfX - inset, halfZ - inset, corner, style.steps);
    };
    for (std::size_t k = 0; k < points.size(); ++k) {
        const ProfilePoint& p = points[k];
        const std::vector<RingPoint> ring = ringAt(p.inset);
        for (const RingPoint& r : ring)
            mesh.Add({r.x, p.y, r.z}, {r.normalX * p.normalOut, p.normalUp, r.normalZ * p.normalOut}, p.paint, p.open);
        if (k > 0) JoinRings(mesh, int(ring.size()));
    }
    if (!style.cap) return mesh;
    const ProfilePoint& last = points.back();
    const Vector3 up(0, last.normalUp >= 0 ? 1 : -1, 0);
    // The cap has vertices of its own because its normals are vertical, unlike those of the last
    // ring. A fan from the middle is enough, as a rounded rectangle has no bays.
    const int center = mesh.Add({0, last.y, 0}, up, last.paint, last.open);
    const std::vector<RingPoint> ring = ringAt(last.inset);
    for (const RingPoint& r : ring) mesh.Add({r.x, last.y, r.z}, up, last.paint, last.open);
    for (int k = 0; k < int(ring.size()); ++k)
        mesh.Triangle(center, center + 1 + (k + 1) % int(ring.size()), center + 1 + k);
    return mesh;
}

// Positive when b turns from a in the sense from the first axis toward the second.
static float Cross(const Vector2& a, const Vector2& b) { return a.x * b.y - a.y * b.x; }

// Positive when the outline runs from x toward z, negative the other way round. The square (0,0),
// (1,0), (1,1), (0,1) gives 2 / 2 = 1.
static float SignedArea(const Contour& outline) {
    float area = 0;
    for (std::size_t k = 0; k < outline.size(); ++k) area += Cross(outline[k], outline[(k + 1) % outline.size()]);
    return area / 2;
}

// Fills an outline that may have bays, by cutting off one corner after the other. Where an inset outline crosses
// itself, in corners that are rounder than the inset allows, the smallest corner goes first.
static void FillContour(MeshBuilder& mesh, const Contour& outline, int first) {
    // Numbers of the outline's points not yet cut off. Each round removes one, so n points give n
    // - 2 triangles.
    std::vector<int> left;
    for (int k = 0; k < int(outline.size()); ++k) left.push_back(k);
    const float side = SignedArea(outline) > 0 ? 1.0f : -1.0f;
    // Wraps around. The point before k is asked for as k + size - 1, because an unsigned k - 1
    // would overflow at 0.
    const auto corner = [&](std::size_t k) { return outline[std::size_t(left[k % left.size()])]; };
    // Above 0 at a corner that sticks out, 0 on a straight line, below 0 in a bay; side makes this
    // hold for both directions of the outline.
    const auto bendAt = [&](std::size_t k) {
        return side * Cross(corner(k) - corner(k + left.size() - 1), corner(k + 1) - corner(k));
    };
    const auto isEar = [&](std::size_t k) {
        const Vector2 A = corner(k + left.size() - 1), B = corner(k), C = corner(k + 1);
        const float bend = bendAt(k);
        // A bay can't be cut off. A point on a straight line can at once, since its triangle has
        // no area.
        if (bend <= 0) return bend == 0;
        for (std::size_t j = 0; j < left.size(); ++j) {
            const Vector2 P = corner(j);
            // Compared by place rather than by number, so that a doubled point of the outline
            // doesn't block the corner it coincides with.
            if (P == A || P == B || P == C) continue;
            if (side * Cross(B - A, P - A) >= 0 && side * Cross(C - B, P - B) >= 0 && side * Cross(A - C, P - C) >= 0)
                return false;
        }
        return true;
    };
    for (std::size_t next = 0; left.size() > 2;) {
        std::size_t chosen = next, tries = 0;
        while (tries < left.size() && !isEar(chosen % left.size())) ++chosen, ++tries;
        // No corner qualifies, as can happen where the outline crosses itself. Taking the one with
        // the smallest bend keeps the loop going to its end.
        if (tries == left.size())
            for (std::size_t k = chosen = 0; k < left.size(); ++k)
                if (std::abs(bendAt(k)) < std::abs(bendAt(chosen))) chosen = k;
        chosen %= left.size();
        mesh.Triangle(first + left[(chosen + left.size() - 1) % left.size()], first + left[chosen],
            first + left[(chosen + 1) % left.size()]);
        left.erase(left.begin() + std::ptrdiff_t(chosen));
        // After the erase this index names the point that followed the removed one; if that was
        // the last, the remainder in the next round wraps it to 0.
        next = chosen;
    }
}

// Outward normals of an outline's points.
static std::vector<Vector2> ContourNormals(const Contour& outline, float side) {
    std::vector<Vector2> normals;
    const std::size_t count = outline.size();
    for (std::size_t k = 0; k < count; ++k) {
        // The line between the two neighbours stands for the direction at the point, so edges are
        // shaded as if round. At (1,0) of the unit square it is (1,1), and the normal points
        // diagonally out, along (1,-1).
        const Vector2 along = outline[(k + 1) % count] - outline[(k + count - 1) % count];
        const float length = glm::length(along);
        normals.push_back(side * Vector2(along.y, -along.x) / (length > 0 ? length : 1));
    }
    return normals;
}

// Works like Loft, but with normals taken once from the outline and used for every inset. The sign
// of the area lets the outline run either way.
MeshBuilder Sweep(const Contour& outline, const Profile& profile, LoftStyle style) {
    MeshBuilder mesh;
    const int count = int(outline.size());
    const std::vector<Vector2> normals = ContourNormals(outline, SignedArea(outline) > 0 ? 1.0f : -1.0f);
    const std::vector<ProfilePoint> points = RoundProfile(profile, style.filletSteps, style.paint);
    for (std::size_t k = 0; k < points.size(); ++k) {
        const ProfilePoint& p = points[k];
        for (int j = 0; j < count; ++j) {
            // The point itself moves by the inset along its normal. At a bare right corner the
            // edges therefore come in by only about .71 of it.
            const Vector2 place = outline[j] - normals[j] * p.inset;
            mesh.Add({place.x, p.y, place.y}, {normals[j].x * p.normalOut, p.normalUp, normals[j].y * p.normalOut},
                p.paint, p.open);
        }
        if (k > 0) JoinRings(mesh, count);
    }
    if (!style.cap) return mesh;
    const ProfilePoint& last = points.back();
    Contour rim;
    // FillContour counts the rim's points from 0; this is the vertex that its point 0 stands for,
    // so rim and vertices must be added in the same order.
    const int first = int(mesh.vertices.size());
    for (int j = 0; j < count; ++j) {
        rim.push_back(outline[j] - normals[j] * last.inset);
        mesh.Add({rim[j].x, last.y, rim[j].y}, {0, 1, 0}, last.paint, last.open);
    }
    FillContour(mesh, rim, first);
    return mesh;
}

// A corner with a radius becomes steps + 1 points on an arc, one without stays a single point.
// Neighbouring corners must lie apart, as the directions to them are divided by their distance.
Contour RoundContour(const std::vector<ContourCorner>& corners, int steps) {
    Contour outline;
    const std::size_t count = corners.size();
    for (std::size_t k = 0; k < count; ++k) {
        const ContourCorner& before = corners[(k + count - 1) % count];
        const ContourCorner& corner = corners[k];
        const ContourCorner& after = corners[(k + 1) % count];
        const Vector2 p(corner.x, corner.z);
        Vector2 u = Vector2(before.x, before.z) - p, v = Vector2(after.x, after.z) - p;
        const float lengthU = glm::length(u), lengthV = glm::length(v);
        u /= lengthU;
        v /= lengthV;
        const float half = std::acos(std::clamp(glm::dot(u, v), -1.0f, 1.0f)) / 2;
        // Where the arc touches the two sides, measured from the corner. Staying below half a side
        // keeps neighbouring arcs apart: at a right angle between sides of length 1, radius .3
        // gives a cut of .3, but radius .8 is reduced to .49.
        const float cut = std::min({corner.radius / std::tan(half), lengthU * .49f, lengthV * .49f});
        const float radius = cut * std::tan(half);
        if (radius < 1e-4f) {
            outline.push_back(p);
            continue;
        }
        // The centre lies on the line that halves the angle; for a right angle and radius .3 it is
        // about .42 from the corner.
        const Vector2 center = p + glm::normalize(u + v) * (radius / std::sin(half));
        const Vector2 start = p + u * cut - center, end = p + v * cut - center;
        const float from = std::atan2(start.y, start.x);
        // Brings the difference into -Pi … Pi so that the arc takes the short way: from 3 to -3
        // the plain difference is -6, the turn about .28.
        const float turn = std::remainder(std::atan2(end.y, end.x) - from, 2 * Pi);
        for (int step = 0; step <= steps; ++step) {
            const float angle = from + turn * float(step) / float(steps);
            outline.push_back(center + Vector2(std::cos(angle), std::sin(angle)) * radius);
        }
    }
    return outline;
}

// Runs from x toward z, the direction that Plate needs.
Contour RoundSquare(float half, float radius) {
    return RoundContour({{-half, -half, radius}, {half, -half, radius}, {half, half, radius}, {-half, half, radius}});
}

// Entry k is the way from the start to point k, and one more entry closes the loop with the full
// length. A square of side 2 has 0, 2, 4, 6, 8.
ContourWalk::ContourWalk(Contour newOutline) : outline(std::move(newOutline)) {
    lengths.push_back(0);
    for (std::size_t k = 0; k < outline.size(); ++k)
        lengths.push_back(lengths.back() + glm::distance(outline[k], outline[(k + 1) % outline.size()]));
}

Vector2 ContourWalk::At(float part, Vector2* direction) const {
    const float place = (part - std::floor(part)) * lengths.back();
    std::size_t k = 0;
    while (k + 1 < outline.size() && lengths[k + 1] < place) ++k;
    const Vector2 from = outline[k], to = outline[(k + 1) % outline.size()];
    if (direction) *direction = to - from;
    const float length = lengths[k + 1] - lengths[k];
    return from + (to - from) * ((place - lengths[k]) / (length > 0 ? length : 1));
}

// The cap is set whatever the style says. The profile starts slightly inset and less open at the
// foot. Its last piece is edge * 1.2 + .001 long, and RoundProfile uses at most half of that for
// the fillet: on a high enough box, edge .1 is rounded with a radius of .0605.
MeshBuilder Box(float width, float height, float depth, float radius, float edge, LoftStyle style) {
    style.cap = true;
    return Loft(width / 2, depth / 2, radius,
        {{edge * .3f, 0, 0, .8f}, {0, edge * .3f, 0, .85f}, {0, height, edge}, {edge * 1.2f + .001f, height}}, style);
}

// With the corner radius equal to both half sizes, Ring yields a circle, here of 4 * 9 = 36
// points.
MeshBuilder Cylinder(float radius, float height, float edge, Paint paint) {
    return Loft(radius, radius, radius, {{0, 0, 0, .8f}, {0, height, edge}, {edge * 1.2f + .001f, height}},
        {.steps = 8, .cap = true, .paint = paint});
}

MeshBuilder Ball(float radius, Paint paint, int around, int down) {
    MeshBuilder mesh;
    for (int row = 0; row <= down; ++row)
        for (int k = 0; k <= around; ++k) {
            // Rows go from the top pole to the bottom one. Each has around + 1 vertices, the last
            // in the place of the first, hence the stride of around + 1 below.
            const float tilt = float(row) / float(down) * Pi, turn = float(k) / float(around) * 2 * Pi;
            const Vector3 normal(std::sin(tilt) * std::cos(turn), std::cos(tilt), std::sin(tilt) * std::sin(turn));
            // Light falls off downwards: 1 at the top, .91 at the middle, .82 at the bottom.
            mesh.Add(normal * radius, normal, paint, .82f + .18f * (normal.y * .5f + .5f));
        }
    for (int row = 0; row < down; ++row)
        for (int k = 0; k < around; ++k) {
            const int corner = row * (around + 1) + k;
            mesh.Quad(corner, corner + 1, corner + around + 2, corner + around + 1);
        }
    return mesh;
}

// Sets a circle of sides + 1 vertices across the path at each point and joins neighbouring
// circles.
MeshBuilder Tube(const Points& points, float radius, TubeStyle style) {
    MeshBuilder mesh;
    const int count = int(points.size()), sides = style.sides;
    Vector3 up(0);
    for (int k = 0; k < count; ++k) {
        // The direction at a point runs from its predecessor to its successor. At the ends of an
        // open path the point itself replaces the missing one; a closed path wraps.
        const Vector3& before = points[std::size_t(style.closed ? (k - 1 + count) % count : std::max(0, k - 1))];
        const Vector3& after = points[std::size_t(style.closed ? (k + 1) % count : std::min(count - 1, k + 1))];
        const Vector3 along = glm::normalize(after - before);
        // The first up must not be nearly parallel to the path, or nothing would be left of it
        // after the next line.
        if (k == 0) up = std::abs(along.y) > .95f ? Vector3(1, 0, 0) : Vector3(0, 1, 0);
        // Carries the previous up along and removes only its part in the path's direction.
        // Choosing a new one at each point could make the circles jump and twist the tube.
        up = glm::normalize(up - along * glm::dot(up, along));
        const Vector3 side = glm::cross(along, up);
        for (int j = 0; j <= sides; ++j) {
            const float turn = float(j) / float(sides) * 2 * Pi;
            const Vector3 normal = up * std::cos(turn) + side * std::sin(turn);
            mesh.Add(points[std::size_t(k)] + normal * radius, normal, style.paint);
        }
    }
    for (int k = 0; k < (style.closed ? count : count - 1); ++k) {
        const int row = k * (sides + 1), next = (k + 1) % count * (sides + 1);
        for (int j = 0; j < sides; ++j) mesh.Quad(row + j, row + j + 1, next + j + 1, next + j);
    }
    // An open tube has no caps, so balls of the same radius cover its ends.
    if (!style.closed && style.roundEnds)
        for (const Vector3& end : {points.front(), points.back()})
            mesh.Add(Ball(radius, style.paint, 10, 8), end.x, end.y, end.z);
    return mesh;
}

// Through four points, with the speed of the middle part following its length, so that tight corners don't overshoot.
static Vector3 CurvePoint(const Vector3& a, const Vector3& b, const Vector3& c, const Vector3& d, float t) {
    // A centripetal Catmull-Rom curve: the intervals are square roots of the distances. Start and
    // end are the slopes at b and c, scaled to t; t 0 gives b and t 1 gives c.
    float ab = std::sqrt(glm::distance(a, b)), bc = std::sqrt(glm::distance(b, c)), cd = std::sqrt(glm::distance(c, d));
    // Coinciding points would lead to divisions by zero, so their interval borrows that of the
    // middle part, or 1.
    if (bc < 1e-4f) bc = 1;
    if (ab < 1e-4f) ab = bc;
    if (cd < 1e-4f) cd = bc;
    const Vector3 start = ((b - a) / ab - (c - a) / (ab + bc) + (c - b) / bc) * bc;
    const Vector3 end = ((c - b) / bc - (d - b) / (bc + cd) + (d - c) / cd) * bc;
    return b + t * (start + t * (-3.0f * b + 3.0f * c - 2.0f * start - end + t * (2.0f * b - 2.0f * c + start + end)));
}

// Samples the curve finely, measures it, then picks points at even distances along it. Inner
// points given may fall between two of the results. Needs at least two points and a step above 0.
Points SmoothCurve(const Points& points, float step) {
    const int count = int(points.size());
    Points fine;
    const auto at = [&](int k) {
        // The curve needs a neighbour beyond either end, so the second point is mirrored at the
        // first, and likewise at the back.
        if (k < 0) return points[0] * 2.0f - points[1];
        if (k >= count) return points[std::size_t(count - 1)] * 2.0f - points[std::size_t(count - 2)];
        return points[std::size_t(k)];
    };
    for (int k = 0; k + 1 < count; ++k)
        for (int j = 0; j < 32; ++j) fine.push_back(CurvePoint(at(k - 1), at(k), at(k + 1), at(k + 2), float(j) / 32));
    fine.push_back(points.back());
    std::vector<float> lengths{0};
    for (std::size_t k = 1; k < fine.size(); ++k)
        lengths.push_back(lengths.back() + glm::distance(fine[k - 1], fine[k]));
    // Rounded up, so the spacing is the step or a little less: length 1 with step .3 gives 4 parts
    // of .25, that is 5 points.
    const int steps = std::max(1, int(std::ceil(lengths.back() / step)));
    Points even;
    for (int k = 0; k <= steps; ++k) {
        const float place = lengths.back() * float(k) / float(steps);
        // The fine point at or after the place. At least 1, so that there is one before it; the
        // last entry is left out of the search, so that a place rounded past the end still finds
        // it.
        const auto next =
            std::max<std::ptrdiff_t>(1, std::lower_bound(lengths.begin(), lengths.end() - 1, place) - lengths.begin());
        const auto j = std::size_t(next);
        even.push_back(glm::mix(fine[j - 1], fine[j], (place - lengths[j - 1]) / (lengths[j] - lengths[j - 1])));
    }
    return even;
}

// Both ends are included, and from may be greater than to, which runs the arc backwards. Make puts
// the two coordinates of the plane on their axes.
template <class Make>
static Points ArcPoints(float x, float y, float radius, float from, float to, int steps, Make make) {
    Points points;
    for (int k = 0; k <= steps; ++k) {
        const float angle = from + (to - from) * float(k) / float(steps);
        points.push_back(make(x + std::cos(angle) * radius, y + std::sin(angle) * radius));
    }
    return points;
}
Points ArcXY(float x, float y, float radius, float from, float to, int steps, float z) {
    return ArcPoints(x, y, radius, from, to, steps, [z](float a, float b) { return Vector3(a, b, z); });
}
Points ArcXZ(float x, float z, float radius, float from, float to, int steps, float y) {
    return ArcPoints(x, z, radius, from, to, steps, [y](float a, float b) { return Vector3(a, y, b); });
}
// Angle 0 points along z and a quarter turn along y, so the pair is swapped back when the vector
// is made.
Points ArcZY(float z, float y, float radius, float from, float to, int steps, float x) {
    return ArcPoints(z, y, radius, from, to, steps, [x](float a, float b) { return Vector3(x, b, a); });
}

// Where first ends at the place second starts, that point is in the result twice.
Points Join(Points first, const Points& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

MeshBuilder Plate(const Contour& outline, float height, float edge, Paint paint) {
    MeshBuilder mesh;
    const int count = int(outline.size());
    // Side is fixed at 1, so an outline that runs from z toward x would get its normals inwards.
    const std::vector<Vector2> normals = ContourNormals(outline, 1);
    // A ready profile with normals, instead of RoundProfile. Height .2 and edge .05 give heights
    // 0, .15, .185, .2 at insets 0, 0, .015, .05.
    const ProfilePoint points[] = {{0, 0, 1, 0}, {0, height - edge, 1, 0}, {edge * .3f, height - edge * .3f, .7f, .7f},
        {edge, height, .15f, .99f}};
    for (const ProfilePoint& p : points) {
        for (int k = 0; k < count; ++k) {
            const Vector2 place = outline[k] - normals[k] * p.inset;
            mesh.Add(
                {place.x, p.y, place.y}, {normals[k].x * p.normalOut, p.normalUp, normals[k].y * p.normalOut}, paint);
        }
        if (&p != points) JoinRings(mesh, count);
    }
    const int last = int(mesh.vertices.size()) - count;
    // The fan starts above the origin, so the outline must be star-shaped about that very point.
    // It shares the last ring, whose normals already point almost straight up.
    const int center = mesh.Add({0, height, 0}, {0, 1, 0}, paint);
    for (int k = 0; k < count; ++k) mesh.Triangle(center, last + (k + 1) % count, last + k);
    return mesh;
}

// The grid comes row by row, with columns + 1 vertices in each of rows + 1 rows. Its normals may
// have any length.
MeshBuilder ClothFrom(int columns, int rows, const std::vector<MeshBuilder::Vertex>& grid) {
    MeshBuilder mesh;
    mesh.vertices = grid;
    for (MeshBuilder::Vertex& vertex : mesh.vertices) {
        const float length = glm::length(vertex.normal);
        // Normals that point down are turned over, so that the cloth is lit from above whichever
        // way its slopes were taken; one without length becomes straight up.
        vertex.normal = length > 0 ? vertex.normal / (vertex.normal.y < 0 ? -length : length) : Vector3(0, 1, 0);
    }
    for (int row = 0; row < rows; ++row)
        for (int k = 0; k < columns; ++k) {
            const int corner = row * (columns + 1) + k;
            mesh.Quad(corner, corner + 1, corner + columns + 2, corner + columns + 1);
        }
    return mesh;
}
}
