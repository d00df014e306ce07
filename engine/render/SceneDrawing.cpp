/*
 * Draws what the scene's cameras see, as the rearmost layer of the picture. Cameras with a target
 * of their own come first; the others follow by their order. For each, a Painter gathers ground,
 * meshes, shadows, outlines, trails and particles, and paints them when it is ended, after which
 * the camera's further layers draw. Where drawing is slow, the display's cameras go into a
 * smoothed texture that is then laid into the picture.
 */
#include "engine/render/SceneDrawing.h"

#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/CameraLayer.h"
#include "engine/render/Gpu.h"
#include "engine/render/Ground.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Outline.h"
#include "engine/render/Painter.h"
#include "engine/render/Particles.h"
#include "engine/render/Picture.h"
#include "engine/render/TrailRenderer.h"
#include "engine/scene/FrameSteps.h"

// constinit sets the heads of these lists before any constructor runs, so static objects in other
// files can link themselves in, whichever file comes first.
constinit CameraLayer* CameraLayer::first = nullptr;
constinit SceneThings* SceneThings::first = nullptr;
bool (*SceneCover::hides)() = nullptr;

// The lift is added in world units after the object's own matrix, so neither scale nor turn
// changes it. Meshes and their outlines both use this, or the rim would lie beside its thing.
static Matrix PlaceOf(const MeshRenderer& renderer) {
    Matrix place = renderer.object->ToWorld();
    place[3].y += renderer.lift;
    return place;
}

// Weights come as 0 to 100 and leave as 0 to 1. The look points into the renderer's own materials,
// at most four, so it must not outlive them.
static MeshLook LookOf(const MeshRenderer& renderer) {
    return {.materials = renderer.materials.data(),
        .materialCount = std::min(4, int(renderer.materials.size())),
        .weights = {renderer.Weight(0) / 100, renderer.Weight(1) / 100},
        .alpha = renderer.alpha,
        .order = renderer.order,
        .isHole = renderer.isHole};
}

namespace {
// The shadows of all that stands still; painted again when one of those things came, went or moved after all.
class StillShadows {
public:
    const Texture& Map(const Vector4& area) {
        // A sum, so the order of the list doesn't matter. Mesh and pose are mixed into one number
        // for each thing, and a change of either changes the sum. Zero stands for nothing that
        // casts a shadow, which fits the empty map at the start.
        uint64_t state = 0;
        for (const MeshRenderer* renderer : *SceneDrawing::shown<MeshRenderer>)
            if (renderer->shadowsGround && renderer->mesh)
                state +=
                    (uint64_t(renderer->mesh->id) << 32 ^ renderer->object->PoseVersion()) * 0x9e3779b97f4a7c15u + 1;
        if (state == painted && area == paintedArea) return map;
        painted = state;
        paintedArea = area;
        // A painter of its own, as the camera's is already gathering its picture when the ground
        // asks for the map. No camera is needed: the area alone says what the map covers.
        Painter painter;
        painter.Begin(Matrix(1));
        for (const MeshRenderer* renderer : *SceneDrawing::shown<MeshRenderer>)
            if (renderer->shadowsGround && renderer->mesh)
                painter.Draw(*renderer->mesh, renderer->object->ToWorld(), LookOf(*renderer));
        return map = state ? painter.PaintShadowMap(area) : Texture();
    }

private:
    Texture map;
    uint64_t painted = 0;
    Vector4 paintedArea{0};
};
}

static void DrawGround(Painter& painter, const Ground& ground) {
    // One map for each run, shared by all grounds in it. Grounds with different shadow areas have
    // it painted anew in turn.
    static PerRun<StillShadows> shadows;
    painter.DrawGround({ground.nearColor, ground.farColor, ground.cells, ground.cellSize, ground.shadowArea,
        shadows->Map(ground.shadowArea)});
}

// Things sink into the ground and stand on low ones, such as a slot, whose rim is higher than their foot.
static void DrawShadow(Painter& painter, const GroundShadow& shadow) {
    constexpr float lowThing = .15f, rim = .04f;
    const Matrix& place = shadow.object->ToWorld();
    const Vector3 x(place[0]), z(place[2]), position(place[3]);
    // What is sunk below zero doesn't count: a thing 1 high at y = -.4 casts the shadow of .6.
    // Once it is all but under the ground, or scaled to nothing, it has none.
    const float grown = glm::length(x), deep = glm::length(z),
                top = shadow.height * glm::length(Vector3(place[1])) + std::min(0.0f, position.y);
    if (grown < .01f || deep < .01f || top < .01f) return;
    const bool standsOnThing = shadow.staysOnGround && position.y > .01f && position.y < lowThing;
    // For a thing at y = .1 that stays on the ground, the shadow lies at .14, above the rim. At y
    // = .5 it is no longer on a low thing, and its shadow lies at the lift.
    const float ground = standsOnThing          ? position.y + rim
                         : shadow.staysOnGround ? shadow.lift
                                                : position.y + shadow.lift;
    // The turn is read from the x axis: a quarter turn points it to -z, and atan2(1, 0) gives 90
    // degrees. The corner radius follows the scale in x alone.
    painter.DrawShadow({.position = {position.x, ground, position.z},
        .turn = std::atan2(-x.z, x.x),
        .half = shadow.halfSize * Vector2(grown, deep),
        .radius = shadow.radius * grown,
        .height = top,
        .strength = shadow.strength,
        .lifted = std::max(0.0f, position.y - ground)});
}

static void DrawOutline(Painter& painter, const Outline& outline, const Camera& camera) {
    if (outline.color.a <= 0 || outline.width <= 0) return;
    // Widths are meant for a picture 1080 pixels wide, so 6 becomes 3 at 540 and the rim looks
    // equally thick at any size.
    const float width = outline.width * float(Gpu::Get().Width()) / 1080;
    for (const MeshRenderer* renderer : outline.object->GetAllInChildren<MeshRenderer>()) {
        if (!renderer->mesh || !renderer->IsActiveAndEnabled() || !camera.Sees(renderer)) continue;
        painter.DrawRim(*renderer->mesh, PlaceOf(*renderer),
            {.weights = {renderer->Weight(0) / 100, renderer->Weight(1) / 100}}, width, outline.color);
    }
}

namespace {
// What a camera's picture reaches. Two thirds of a full board's balls wait beside it.
class ViewLimits {
public:
    // A point is inside where x and y in clip space lie between -w and w. So w - x >= 0 gives the
    // right side, w + x >= 0 the left, and the same with y. Dividing by the normal's length makes
    // the results distances in world units. Near and far aren't tested.
    explicit ViewLimits(const Matrix& worldToClip) {
        const Matrix rows = glm::transpose(worldToClip);
        for (int i = 0; i < 4; i++) {
            const Vector4 side = rows[3] + rows[i / 2] * (i % 2 ? 1.0f : -1.0f);
            sides[i] = side / glm::length(Vector3(side));
        }
    }
    // Tests a ball around the bounds, grown by the largest scale. A box of 4 by 1 by 4 has a
    // radius of 2.87 and is left out only when its middle is at least that far outside one side.
    bool Reaches(const Bounds& bounds, const Matrix& place) const {
        const Vector4 middle = place * Vector4(bounds.Center(), 1);
        const float scale = std::max({glm::length(place[0]), glm::length(place[1]), glm::length(place[2])});
        const float radius = glm::length(bounds.Size()) / 2 * scale;
        return std::all_of(
            std::begin(sides), std::end(sides), [&](const Vector4& side) { return glm::dot(side, middle) > -radius; });
    }

private:
    Vector4 sides[4];                           // planes that look inwards
};
}

void SceneDrawing::Draw(const Camera& camera) {
    static Painter& ofDisplay = *new Painter;   // keeps its memory from frame to frame and from run to run
    // A camera with a target keeps its own painter from its first drawing on; those that draw to
    // the display take turns with one.
    if (camera.target && !camera.painter) camera.painter = std::make_shared<Painter>();
    Painter& painter = camera.target ? *camera.painter : ofDisplay;
    Gpu& gpu = Gpu::Get();

    const ViewLimits view(camera.WorldToClip());
    painter.Begin(camera.WorldToClip(), camera.ambientLight);
    for (const Ground* ground : *shown<Ground>)
        if (camera.Sees(ground)) DrawGround(painter, *ground);
    for (const MeshRenderer* renderer : *shown<MeshRenderer>) {
        if (!renderer->mesh || !camera.Sees(renderer) || renderer->alpha <= 0 ||
            (renderer->mesh->GetShape().isHiddenAtRest && renderer->Weight(0) <= 0))
            continue;
        const Matrix place = PlaceOf(*renderer);
        if (view.Reaches(renderer->mesh->GetShape().bounds, place))
            painter.Draw(*renderer->mesh, place, LookOf(*renderer));
    }
    for (const GroundShadow* shadow : *shown<GroundShadow>)
        if (camera.Sees(shadow)) DrawShadow(painter, *shadow);
    for (const Outline* outline : *shown<Outline>)
        if (camera.Sees(outline)) DrawOutline(painter, *outline, camera);
    const Vector3 right = camera.object->Right(), up = camera.object->Up();
    for (const TrailRenderer* trail : *shown<TrailRenderer>)
        if (camera.Sees(trail)) trail->Draw(painter, camera.object->Forward());
    for (const Particles* particles : *shown<Particles>)
        if (camera.Sees(particles)) particles->Draw(painter, right, up);
    for (const SceneThings* things = SceneThings::first; things; things = things->next) things->paint(painter, camera);

    const Vector2 size(gpu.Width(), gpu.Height());
    // The camera's area is in parts of the picture and counts from the bottom, pixels from the
    // top. With y = 0 and height .25 in a picture 1000 high, it begins at row 750.
    const PixelArea area{int(size.x * camera.area.x), int(size.y * (1 - camera.area.y - camera.area.w)),
        int(size.x * camera.area.z), int(size.y * camera.area.w)};
    gpu.DrawWithin(area);
    const Vector4 background(camera.background.r, camera.background.g, camera.background.b, camera.background.a);
    if (camera.clearsPicture) painter.End(background, area);
    else {
        // The picture of the cameras before stays, but their depth must go, or their things would
        // hide those of this camera.
        gpu.ClearDepth();
        painter.End();
    }
    for (const CameraLayer* layer = CameraLayer::first; layer; layer = layer->next) layer->draw(camera);
    // The next camera, and whatever draws after the scene, must have the whole picture again.
    gpu.DrawWithin({0, 0, int(size.x), int(size.y)});
}

static void DrawCameras() {
    std::vector<Camera*> cameras;
    for (Camera* camera : *SceneDrawing::shown<Camera>) {
        // Before the early returns below, so these textures are renewed even when the display's
        // cameras are covered.
        if (camera->target) camera->Draw();
        else cameras.push_back(camera);
    }
    if (cameras.empty()) return Gpu::Get().Clear({0, 0, 0, 1});         // or the picture before shines through
    if (SceneCover::hides && SceneCover::hides()) return Gpu::Get().Clear({.5f, .5f, .5f, 1});
    // Cameras of equal order keep the order of the list, so which of them lies on top doesn't
    // change by sorting.
    std::stable_sort(
        cameras.begin(), cameras.end(), [](const Camera* a, const Camera* b) { return a->order < b->order; });
    // Without a graphics card smoothing is dear: the scene alone gets it, and the interface draws its own soft edges.
    Gpu& gpu = Gpu::Get();
    static RenderTexture& smooth = *new RenderTexture;
    if (gpu.IsSlow()) {
        if (smooth.Width() != gpu.Width() || smooth.Height() != gpu.Height())
            smooth = RenderTexture(gpu.Width(), gpu.Height(), {.laid = true});
        gpu.Begin(smooth);
    }
    for (const Camera* camera : cameras) SceneDrawing::Draw(*camera);
    if (!gpu.IsSlow()) return;
    // Drawing goes back to the picture itself here, and only then can the finished texture be laid
    // into it.
    gpu.End();
    smooth.Lay();
}
static PictureLayer cameras(0, "cameras", &DrawCameras);
