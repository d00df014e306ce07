/*
 * Builds the meshes of the board: bucket, lids, ball, slot, belt and wall. Fixed shapes are
 * registered under a name with a function that fills a mesh, and other shapes can pull them in by
 * that name, as OpeningLid does. Belt and wall are plain functions, for they depend on the level.
 * Most solids come from a profile, a list of rings given by inset from the outline and height,
 * drawn around a rounded square or a path. The wall is instead put together from four kinds of
 * quarter cells, chosen by the neighbours.
 */
#include "game/shapes/BoardShapes.h"

#include "engine/render/Mesh.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

using namespace shapes;

static const Material rail(0xfff9ef, 0xbdb3d6, .25f);

// An open bucket.
static NamedMesh tub("tub", [](MeshBuilder& mesh) {
    // The profile climbs the outside to the rim at .60, crosses it and goes down inside to the
    // floor at .09. The order of the rings is thus the order of the surface.
    mesh.Add(Loft(.475f, .475f, .21f,
        {{.075f, 0, 0, .62f}, {.045f, .10f, .05f, .9f}, {.022f, .47f, .02f}, {0, .485f, .02f, 1, Tone(.72)},
            {0, .60f, .035f, 1, Tone(.72)}, {.085f, .60f, .035f, 1, Tone(.72)}, {.095f, .46f, .02f, .86f, Tone(.42)},
            {.11f, .09f, .05f, .50f, Tone(.30)}, {.30f, .09f, 0, .50f, Tone(.30)}},
        {.steps = 7, .cap = true}));
    mesh.isClosed = true;
});

// What one sees in a tub that is still sunk into the table while its lid lifts; later it lies under the tub's own
// bottom.
static NamedMesh tubFloor("tub floor", [](MeshBuilder& mesh) {
    // At .08 it lies .01 below the tub's own floor at .09, so the two do not fight for the same
    // depth.
    mesh.Add(Loft(.475f, .475f, .21f, {{.105f, .08f, 0, .50f, Tone(.30)}, {.30f, .08f, 0, .50f, Tone(.30)}},
        {.steps = 7, .cap = true}));
});

// Starts from a copy of the closed lid with every vertex drawn into one point, and blends to the
// lid itself. Without any area the start is invisible. Copying keeps number and order of the
// vertices equal, which the blend relies on. Halfway, a vertex that ends at .058 stands at (.25 +
// .058) / 2 = .154.
void OpeningLid(MeshBuilder& mesh, const char* closed, float middle) {
    MeshBuilder lid;
    AddNamedMesh(closed, lid);
    mesh = lid;
    for (MeshBuilder::Vertex& vertex : mesh.vertices) vertex.position = {middle, .25f, 0};
    mesh.BlendTo(lid);
}

// Closes a tub, with its origin at the rim; a ball looks out of a round dimple.
static NamedMesh openingLid("opening lid", [](MeshBuilder& mesh) { OpeningLid(mesh, "lid"); });
static NamedMesh lid("lid", [](MeshBuilder& mesh) {
    mesh.Add(Loft(.49f, .49f, .225f,
        {{.02f, -.085f, 0, .8f}, {0, -.07f, .02f, .9f}, {0, .02f, .055f}, {.085f, .058f, .05f}, {.25f, .062f, .035f},
            {.30f, .025f, .02f, .7f, Tone(.42)}, {.40f, .02f, 0, .6f, Tone(.42)}},
        {.steps = 8, .cap = true, .filletSteps = 5, .radius = [](float inset) {
             // Up to an inset of .09 the corner radius just shrinks with the inset: .14 at .085.
             // From .23 on it equals the remaining half width, which is a circle: at .25 both are
             // .24. At .16 it is halfway between .065 and .33, about .198.
             const float round = Clamp01((inset - .09f) / .14f);  // the outline turns into a circle
             return Lerp(.225f - std::min(inset, .2f), .49f - inset, round);
         }}));
    // Flattened to 85 percent, the ball reaches .025 + .155 * .85, about .157, and so stands well
    // above the lid's highest ring at .062.
    mesh.Add(Ball(.155f, Tone(.58)), At(0, .025f, 0, 0, 0, 0, Vector3(1, .85f, 1)));
    mesh.isClosed = true;
});

static NamedMesh openingPlainLid("opening lid plain", [](MeshBuilder& mesh) { OpeningLid(mesh, "lid plain"); });
static NamedMesh plainLid("lid plain", [](MeshBuilder& mesh) {
    // Between the insets .135 and .20 the profile dips to .03 and comes up again to .05, a groove
    // that sets the toned middle apart from the rim.
    mesh.Add(Loft(.49f, .49f, .225f,
        {{.02f, -.085f, 0, .8f}, {0, -.07f, .02f, .9f}, {0, .02f, .055f}, {.085f, .055f, .05f}, {.135f, .055f, .02f},
            {.155f, .03f, .015f, .8f}, {.18f, .03f, .015f, .85f}, {.20f, .05f, .02f, 1, Tone(.56)},
            {.47f, .058f, 0, 1, Tone(.56)}},
        {.steps = 7, .cap = true, .filletSteps = 5}));
    mesh.isClosed = true;
});

static NamedMesh ball("ball", [](MeshBuilder& mesh) {
    mesh.Add(Ball(BallRadius, {}, 12, 8));
    mesh.isClosed = true;
});

static NamedMesh slot("slot", [](MeshBuilder& mesh) {
    // Has no cap: the middle is left to the slot floor, which can so have a material of its own.
    // That floor's half width, .40, is .49 less the ring's last inset of .09, and its corner
    // radius .13 is .22 less .09. Change them together.
    mesh.Add(Loft(
        .49f, .49f, .22f, {{0, 0, 0, .8f}, {0, .075f, .03f}, {.07f, .075f, .03f}, {.09f, .02f, 0, .7f}}, {.steps = 7}));
    mesh.materials[0] = rail;
});
static NamedMesh slotFloor("slot floor", [](MeshBuilder& mesh) {
    mesh.Add(
        Loft(.40f, .40f, .13f, {{0, .02f, 0, .62f}, {.10f, .02f, 0, .9f}, {.2f, .02f}}, {.steps = 7, .cap = true}));
    mesh.materials[0] = Material(0x8c9cc4, -1, 0);
});

// Sums cross products around the closed path. The sign tells which way it runs: the square (0, 0),
// (1, 0), (1, 1), (0, 1) gives +2, the reverse order -2.
static float TwiceArea(const Contour& path) {
    float area = 0;
    for (size_t k = 0; k < path.size(); ++k) {
        const Vector2 a = path[k], b = path[(k + 1) % path.size()];
        area += a.x * b.y - b.x * a.y;
    }
    return area;
}

// Every point of a path with what lies outward of it.
static std::vector<Vector2> Outwards(const Contour& path) {
    std::vector<Vector2> normals;
    const float side = TwiceArea(path) > 0 ? 1.0f : -1.0f;
    for (size_t k = 0; k < path.size(); ++k) {
        // The direction from the previous point to the next, turned by a right angle, so a corner
        // gets a middle course. On that square, point (1, 0) has the direction (1, 1) and the
        // outward (1, -1) / √2. Where both neighbours coincide, the lower bound avoids a division
        // by zero.
        const Vector2 along = path[(k + 1) % path.size()] - path[(k + path.size() - 1) % path.size()];
        normals.push_back(side * Vector2(along.y, -along.x) / std::max(glm::length(along), 1e-6f));
    }
    return normals;
}

// Both rails use one profile, which goes inward by the rail's width. So the outer rail starts at
// .405 + .105 = .51 and ends at the belt's edge, while the inner one starts at the other edge,
// -.405. The outward directions have length 1, so the path should turn in small steps, or the belt
// narrows at its corners.
MeshBuilder BeltRails(const Contour& path) {
    const Profile profile{{0, 0, 0, .7f}, {0, .19f, .05f}, {BeltRailWidth, .19f, .05f}, {BeltRailWidth, 0, 0, .5f}};
    const std::vector<Vector2> outwards = Outwards(path);
    MeshBuilder mesh;
    for (const float distance : {BeltHalfWidth + BeltRailWidth, -BeltHalfWidth}) {
        Contour edge = path;
        for (size_t k = 0; k < edge.size(); ++k) edge[k] += outwards[k] * distance;
        mesh.Add(Sweep(edge, profile));
    }
    mesh.materials[0] = rail;
    mesh.isClosed = true;
    return mesh;
}

// Lays five vertices across the belt at each path point and joins each row to the one before. The
// path must have a length above zero, as the rib spacing is divided by it.
MeshBuilder BeltSurface(const Contour& path) {
    const float across[] = {-BeltHalfWidth, -BeltHalfWidth + .09f, 0, BeltHalfWidth - .09f, BeltHalfWidth},
                open[] = {.62f, .95f, 1, .95f, .62f};
    const std::vector<Vector2> outwards = Outwards(path);
    float length = 0;
    for (size_t k = 0; k < path.size(); ++k) length += glm::distance(path[k], path[(k + 1) % path.size()]);
    // No seam where the ends meet.
    const float rib = BeltRibDistance, stretch = std::max(1.0f, std::round(length / rib)) * rib / length;

    MeshBuilder mesh;
    // Starts one rib ahead, so that a pattern lagging by less than a rib never reads a negative
    // distance.
    float along = rib;
    // Goes one past the last point on purpose. The first point gets a second row of vertices with
    // the full distance; sharing the first row would run the whole pattern backwards within the
    // last strip.
    for (size_t k = 0; k <= path.size(); ++k) {
        const size_t point = k % path.size();
        for (int j = 0; j < 5; ++j) {
            const Vector2 place = path[point] + outwards[point] * across[j];
            mesh.Add({place.x, BeltSurfaceHeight, place.y}, {0, 1, 0}, {}, open[j]);
            mesh.vertices.back().along = along;
        }
        if (k > 0)
            for (int j = 0, now = int(k) * 5; j < 4; ++j) mesh.Quad(now - 5 + j, now + j, now + j + 1, now - 4 + j);
        along += glm::distance(path[point], path[(point + 1) % path.size()]) * stretch;
    }
    mesh.materials[0] = Material(0x66769f, -1, 0);
    return mesh;
}

// A quarter of a wall cell, by what its neighbours are. Drawn for the corner at +x, +z.
namespace {
// With both sides and the diagonal walled it is Full, with only the diagonal free Inner, with one
// side walled Edge, with none Outer. The order is also the index into the quarters in Walls.
enum class Quarter { Full, Edge, Outer, Inner };
}
static constexpr float half = CellSize / 2, wallHeight = .30f, wallGap = .05f, wallRadius = .25f, wallFillet = .085f;

namespace {
struct WallPoint {
    float x, z, normalX, normalZ;
};
}

// Lists the visible outline with its outward normals, always in the same sense, from the +x side
// round to the +z side. Ends on a border shared with another wall lie .05 inside the free side, so
// adjoining pieces meet. Full has no outline and gives an empty list.
static std::vector<WallPoint> QuarterContour(Quarter kind) {
    std::vector<WallPoint> points;
    if (kind == Quarter::Edge) points = {{half, half - wallGap, 0, 1}, {0, half - wallGap, 0, 1}};
    if (kind == Quarter::Outer) {
        // With half = .55 the centre is at .25, and the arc runs from (.50, .25) to (.25, .50).
        const float center = half - wallGap - wallRadius;
        points.push_back({half - wallGap, 0, 1, 0});
        for (int k = 0; k <= 8; ++k) {
            const float x = std::cos(float(k) / 8 * Pi / 2), z = std::sin(float(k) / 8 * Pi / 2);
            points.push_back({center + x * wallRadius, center + z * wallRadius, x, z});
        }
        points.push_back({0, half - wallGap, 0, 1});
    }
    if (kind == Quarter::Inner)
        for (int k = 0; k <= 6; ++k) {
            // A small arc about the cell's own corner, from (.55, .50) to (.50, .55); the normals
            // point at that corner, into the free diagonal cell.
            const float x = std::sin(float(k) / 6 * Pi / 2), z = std::cos(float(k) / 6 * Pi / 2);
            points.push_back({half - x * wallGap, half - z * wallGap, x, z});
        }
    return points;
}

// Stacks copies of the outline from the foot to the top, then closes the flat part with a fan.
static MeshBuilder WallQuarter(Quarter kind) {
    MeshBuilder mesh;
    const Vector3 up(0, 1, 0);
    if (kind == Quarter::Full) {
        mesh.Quad(mesh.Add({0, wallHeight, 0}, up), mesh.Add({half, wallHeight, 0}, up),
            mesh.Add({half, wallHeight, half}, up), mesh.Add({0, wallHeight, half}, up));
        return mesh;
    }
    struct Ring {
        float inset, y, out, up, open;
        Paint paint;
    };
    std::vector<Ring> rings{
        {0, 0, 1, 0, .72f, {}}, {0, wallHeight * .35f, 1, 0, 1, {}}, {0, wallHeight - wallFillet, 1, 0, 1, {}}};
    // A quarter circle in five steps: the inset grows to .085 while the height goes from .215 to
    // .30. The tone stays .5 for two steps and then rises by .6 and .7 to .8, where the light
    // strip takes over.
    for (int k = 1; k <= 5; ++k) {
        const float out = std::cos(float(k) / 5 * Pi / 2), rise = std::sin(float(k) / 5 * Pi / 2);
        rings.push_back({wallFillet * (1 - out), wallHeight - wallFillet + wallFillet * rise, out, rise, 1,
            Tone(k > 2 ? .5 + .10 * (k - 2) : .5)});
    }
    const float inner = wallFillet + .05f;  // a light strip runs along the edge
    rings.push_back({wallFillet + .010f, wallHeight, 0, 1, 1, Tone(.80)});
    rings.push_back({inner, wallHeight, 0, 1, 1, {}});

    const std::vector<WallPoint> outline = QuarterContour(kind);
    const int count = int(outline.size());
    for (const Ring& ring : rings) {
        for (const WallPoint& p : outline)
            mesh.Add({p.x - p.normalX * ring.inset, ring.y, p.z - p.normalZ * ring.inset},
                {p.normalX * ring.out, ring.up, p.normalZ * ring.out}, ring.paint, ring.open);
        // For the first ring this is negative, as there is nothing below to join. The sum works
        // only because the mesh starts empty.
        const int now = int(mesh.vertices.size()) - count, before = now - count;
        if (before >= 0)
            for (int k = 0; k + 1 < count; ++k) mesh.Quad(before + k, now + k, now + k + 1, before + k + 1);
    }
    std::vector<Vector2> top;
    // The fan needs the border points that the outline lacks: Edge ends on one border, Inner on
    // two, while Outer already begins and ends on the cell's axes.
    if (kind != Quarter::Outer) top.push_back({half, 0});
    for (const WallPoint& p : outline) top.push_back({p.x - p.normalX * inner, p.z - p.normalZ * inner});
    if (kind == Quarter::Inner) top.push_back({0, half});
    const int center = mesh.Add({0, wallHeight, 0}, up);
    for (const Vector2& p : top) mesh.Add({p.x, wallHeight, p.y}, up);
    for (int k = 1; k < int(top.size()); ++k) mesh.Triangle(center, center + k + 1, center + k);
    return mesh;
}

// A cell amid others: its four quarters, without the corners that they share.
static MeshBuilder WallTop() {
    MeshBuilder mesh;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            mesh.Add({half * float(column - 1), wallHeight, half * float(row - 1)}, {0, 1, 0});
    // Each number is the first vertex of a quarter in the grid of three by three; +1 is the next
    // column and +3 the next row.
    for (const int corner : {0, 1, 3, 4}) mesh.Quad(corner, corner + 1, corner + 4, corner + 3);
    return mesh;
}

// Both ranges include their last value, and isWall must also answer for places one beyond them.
MeshBuilder Walls(int firstRow, int lastRow, int firstColumn, int lastColumn, bool (*isWall)(const void*, int, int),
    const void* level) {
    const MeshBuilder quarters[] = {WallQuarter(Quarter::Full), WallQuarter(Quarter::Edge), WallQuarter(Quarter::Outer),
        WallQuarter(Quarter::Inner)};
    const MeshBuilder top = WallTop();
    const Matrix swapXZ({0, 0, 1, 0}, {0, 1, 0, 0}, {1, 0, 0, 0}, {0, 0, 0, 1});
    const auto isAmidOthers = [&](int row, int column) {
        for (int near = 0; near < 9; ++near)
            if (!isWall(level, row + near / 3 - 1, column + near % 3 - 1)) return false;
        return true;
    };
    MeshBuilder mesh;
    for (int row = firstRow; row <= lastRow; ++row)
        for (int column = firstColumn; column <= lastColumn; ++column) {
            if (!isWall(level, row, column)) continue;
            if (isAmidOthers(row, column)) {
                mesh.Add(top, float(column) * CellSize, 0, float(row) * CellSize);
                continue;
            }
            for (const int sideX : {-1, 1})
                for (const int sideZ : {-1, 1}) {
                    const bool besideX = isWall(level, row, column + sideX),
                               besideZ = isWall(level, row + sideZ, column);
                    const bool across = isWall(level, row + sideZ, column + sideX);
                    const Quarter kind = besideX && besideZ   ? across ? Quarter::Full : Quarter::Inner
                                         : besideX || besideZ ? Quarter::Edge
                                                              : Quarter::Outer;
                    // The quarters are drawn for +x, +z; a scale of -1 mirrors them to the other
                    // corners.
                    Matrix place =
                        At(float(column) * CellSize, 0, float(row) * CellSize, 0, 0, 0, Vector3(sideX, 1, sideZ));
                    // The Edge piece has its free side at z. Where x is the free side, the axes
                    // are swapped first and the result is mirrored after that, so the order of the
                    // factors matters.
                    if (kind == Quarter::Edge && !besideX) place = place * swapXZ;
                    mesh.Add(quarters[int(kind)], place);
                }
        }
    mesh.materials[0] = Material(0xbac8eb, 0x7f95cb, .10f, 0xffffff);
    mesh.materials[0].isTable = true;
    mesh.isClosed = true;
    return mesh;
}
