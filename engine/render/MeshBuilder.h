#pragma once
#include "engine/render/Material.h"

#include <vector>

// The parts of meshes. Files that make shapes say "using namespace shapes".
namespace shapes {
// The colour of a part: a tone of its material (0 shade, .5 the colour itself, 1 light) or a dye of its own.
struct PartPaint {
    float tone = .5f;
    int32_t dye = -1;
};
using Paint = PartPaint;        // files of the game can't use this name: it is a modifier of buckets there
constexpr Paint Tone(double tone) { return {float(tone)}; }
constexpr Paint Dye(int32_t color) { return {.5f, color}; }
}

// A mesh while it is being made, from parts that functions below make. Axes as the player sees a shape on the
// table: x right, y up, z toward the player; the finished mesh is turned to the game's axes, where z points away.
class MeshBuilder {
public:
    struct Vertex {
        Vector3 position;
        Vector3 normal;
        shapes::Paint paint;
        float open = 1;         // how much light reaches it, 0 … 1
        int slot = 0;           // of its material
        float along = 0;        // place on a running pattern, in units
    };

    int Add(const Vector3& position, const Vector3& normal, shapes::Paint paint = {}, float open = 1);  // its number
    void Triangle(int a, int b, int c);
    void Quad(int a, int b, int c, int d);

    MeshBuilder& Add(const MeshBuilder& part, const Matrix& place = Matrix(1));
    MeshBuilder& Add(const MeshBuilder& part, float x, float y, float z);

    // Gives all parts made so far, as far as they have none, a material of their own. What has none wears the
    // renderer's first material.
    MeshBuilder& Wear(const Material& material);

    // A second form with the same vertices, which a renderer's weight blends in. Two at most.
    void BlendTo(const MeshBuilder& form);

    int SlotOf(const Material& material);  // a new one for a new material

    std::vector<Vertex> vertices;
    std::vector<uint32_t> triangles;
    std::vector<Material> materials{Material(0xffffff)};  // by slot
    std::vector<std::vector<Vertex>> forms;
    bool isClosed = false;      // seen from outside alone: what faces away from the eye needn't be drawn
};

namespace shapes {
// Where a part stands: turned about z, then x, then y (radians), after being scaled.
Matrix At(
    float x, float y, float z, float turnX = 0, float turnY = 0, float turnZ = 0, const Vector3& scale = Vector3(1));
Matrix At(float x, float y, float z, float turnX, float turnY, float turnZ, float scale);
Matrix TurnX(float angle);
Matrix TurnY(float angle);
Matrix TurnZ(float angle);

// One corner of a profile that runs from the outer foot up, over and inwards.
struct Corner {
    float inset;  // from the outline
    float y;
    float fillet = 0;
    float open = 1;
    Paint paint{-1};  // the part's own unless given
};
using Profile = std::vector<Corner>;

struct LoftStyle {
    int steps = 6;  // per corner of the plan
    bool cap = false;  // closes the last ring
    int filletSteps = 4;  // per right angle
    Paint paint{};
    float (*radius)(float inset) = nullptr;  // of the plan's corners, instead of shrinking with the inset
};

// A rounded rectangle (half sizes, corner radius) swept by a profile: most shapes of the game.
MeshBuilder Loft(float halfX, float halfZ, float radius, const Profile& profile, LoftStyle style = {});
// The same along any closed outline.
using Contour = std::vector<Vector2>;
MeshBuilder Sweep(const Contour& outline, const Profile& profile, LoftStyle style = {});

struct ContourCorner {
    float x;
    float z;
    float radius = 0;
};
Contour RoundContour(const std::vector<ContourCorner>& corners, int steps = 6);
Contour RoundSquare(float half, float radius);

// A point on a closed outline, at 0 … 1 of its length; values beyond wrap around. Steps of a fence, a dial, a path.
class ContourWalk {
public:
    explicit ContourWalk(Contour newOutline);
    Vector2 At(float part, Vector2* direction = nullptr) const;

private:
    Contour outline;
    std::vector<float> lengths;
};

// Stands on y 0.
MeshBuilder Box(float width, float height, float depth, float radius, float edge, LoftStyle style = {});
MeshBuilder Cylinder(float radius, float height, float edge, Paint paint = {});  // stands on y 0
MeshBuilder Ball(float radius, Paint paint = {}, int around = 20, int down = 14);

struct TubeStyle {
    bool closed = false;
    int sides = 10;
    Paint paint{};
    bool roundEnds = true;
};
using Points = std::vector<Vector3>;
MeshBuilder Tube(const Points& points, float radius, TubeStyle style = {});
Points SmoothCurve(const Points& points, float step);  // through all points, one more every step
// Points on an arc: steps + 1 of them. The plane is that of the two axes named.
Points ArcXY(float x, float y, float radius, float from, float to, int steps, float z = 0);
Points ArcXZ(float x, float z, float radius, float from, float to, int steps, float y = 0);
Points ArcZY(float z, float y, float radius, float from, float to, int steps, float x = 0);
Points Join(Points first, const Points& second);

// A flat piece with a rounded upper edge, from a star-shaped outline that runs counter-clockwise seen from above.
MeshBuilder Plate(const Contour& outline, float height, float edge, Paint paint = {});

// A soft surface: point(u, v) for 0 … 1, its normals taken from the slopes.
template <class Point, class Look> MeshBuilder Cloth(int columns, int rows, Point point, Look look);
MeshBuilder ClothFrom(int columns, int rows, const std::vector<MeshBuilder::Vertex>& grid);

template <class Point, class Look> MeshBuilder Cloth(int columns, int rows, Point point, Look look) {
    std::vector<MeshBuilder::Vertex> grid;
    const float step = 1e-3f;
    for (int row = 0; row <= rows; ++row)
        for (int column = 0; column <= columns; ++column) {
            const float u = float(column) / columns, v = float(row) / rows;
            const Vector3 a = point(u + step, v) - point(u - step, v);
            const Vector3 b = point(u, v + step > 1 ? 1 : v + step) - point(u, v - step < 0 ? 0 : v - step);
            const Vector3 normal(b.y * a.z - b.z * a.y, b.z * a.x - b.x * a.z, b.x * a.y - b.y * a.x);
            MeshBuilder::Vertex vertex{point(u, v), normal};
            look(u, v, vertex);
            grid.push_back(vertex);
        }
    return ClothFrom(columns, rows, grid);
}
}
