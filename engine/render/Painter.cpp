/*
 * Gathers the things of a picture between Begin and End, then draws all copies in a batch with one
 * instanced call. Draw, DrawRim, DrawShadow and DrawPicture only append to State: batches of
 * copies, rows of materials, lists of quads. End sends these and draws holes, solids, ground,
 * shadows, rims and at last the clear things by order. On a slow GPU what stands still is painted
 * into a picture of its own, and only the rest is drawn over a copy of it. Each End needs a Begin
 * before it, which empties the lists and counts.
 */
#include "engine/render/Painter.h"

#include "engine/render/Gl.h"
#include "engine/render/Gpu.h"
#include "engine/render/Mesh.h"
#include "engine/render/PainterShaders.h"
#include "engine/render/StillThings.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <glm/gtc/type_ptr.hpp>
#include <utility>

namespace {
// One copy of a mesh, as the shader reads it.
struct MeshCopy {
    // The upper three rows of the placing matrix; the fourth is 0 0 0 1 and isn't sent.
    Vector4 rows[3];
    // Two material rows of 16 bits in each of the first two, then the mesh's first row; the last
    // is a rim's packed color.
    uint32_t slots[4];
    // Two blend weights, alpha and the width of a rim.
    float look[4];
};
// Sixteen floats, four texels of the material texture. SendMaterials counts on this size.
struct MaterialRow {
    Color color;                // and alpha
    float shade[3], gloss;
    float light[3], isIce;
    float offset[2], isTable, spare;
};
// Goes to the GPU as it lies here, so the fields must match the layout in DrawShadows. foot holds
// half the size, radius and strength; reach holds the shift, softness and hover.
struct ShadowVertex {
    Vector3 position;
    Vector2 place;
    Vector4 foot, reach;
};
struct PictureVertex {
    Vector3 position;
    Vector2 uv;
    uint32_t tint;
    float glow;
};
// Pictures alike in texture, depth test and order, drawn in one call.
struct PictureRun {
    Texture texture;
    bool testsDepth;
    int order;
    std::vector<PictureVertex> vertices;
};
enum class BatchKind { Hole, Solid, Clear, Rim };
enum class Part { All, Kept, Moving };
}

// All copies of one mesh that are drawn in the same way. Only holes and solids get kept copies,
// and again never exceeds kept.
struct Painter::Batch {
    const Mesh* mesh;
    BatchKind kind;
    int order;
    // Is ~0u until Draw has added them for this picture.
    uint32_t firstMaterial;     // the mesh's own ones
    std::vector<MeshCopy> copies;
    size_t kept = 0;                            // the first ones are in the kept picture
    size_t again = 0;                           // and the first of these are to be painted into it anew
    bool hidesItself = false;                   // clear things with solid parts, which cover each other
};

struct Painter::State {
    Matrix toClip{1};
    float ambientLight = 0.75f;
    std::vector<Batch> batches;                 // kept from picture to picture for their memory
    std::vector<MaterialRow> materials;
    struct Known {
        const Material* material = nullptr;
        uint32_t row = 0;
    };
    Known known[256];                           // by address; a miss only costs a row
    std::vector<ShadowVertex> shadows;
    size_t keptShadows = 0;                     // corners of them
    std::vector<PictureRun> pictures;
    bool hasGround = false;
    GroundLook ground;

    StillThings still;
    RenderTexture stillPicture;
    uint64_t stillView = 0;                     // from where it is seen

    GLuint copyBuffer = 0;
    GLuint materialTexture = 0;
    // How many rows the texture has room for, which never shrinks.
    int materialRows = 0;

    uint32_t AddRow(const Material& material);
    uint32_t RowOf(const Material& material);
    Batch& BatchFor(const Mesh& mesh, BatchKind kind, int order);
    void SendCopies();
    void SendMaterials();
    void DrawBatch(const Batch& batch, size_t firstCopy, size_t count);
    void DrawBatches(Shader& shader, BatchKind kind, Part part = Part::All);
    void DrawRims();
    void DrawGround();
    void DrawShadows(Part part);
    void DrawSolid(Part part);
    void Draw(Part part);
    void Send();
    uint64_t NumberOf(const Batch& batch, const MeshCopy& copy, const std::vector<uint64_t>& looks) const;
    uint64_t NumberOfGround() const;
    PixelArea PlaceOf(const Vector3* points, int count, const PixelArea& area) const;
    PixelArea PlaceOf(const Batch& batch, const MeshCopy& copy, const PixelArea& area) const;
    void SortStill(const PixelArea& area);
    void PaintStill(const Vector4& background, const PixelArea& area);
    bool HasKeptPicture(const Vector4& background, const PixelArea& area);
    void DrawClear(int order);
    void DrawPictures(int order);
    std::vector<int> Orders() const;            // in which there is something clear, the lowest first
    void Forget();
};

Painter::Painter() : state(new State) {}

Painter::~Painter() {
    // Giving back GL names needs the context, so a painter must go before it does.
    if (state->copyBuffer) glDeleteBuffers(1, &state->copyBuffer);
    if (state->materialTexture) glDeleteTextures(1, &state->materialTexture);
    delete state;
}

// Batches used in the last picture stay with their memory, the others go. Row numbers, counts and
// known addresses hold for one picture only, so they are all reset together.
void Painter::State::Forget() {
    std::erase_if(batches, [](const Batch& batch) { return batch.copies.empty(); });  // not seen in the last picture
    for (Batch& batch : batches) {
        batch.copies.clear();
        batch.kept = batch.again = 0;
        batch.firstMaterial = ~0u;
        batch.hidesItself = false;
    }
    materials.clear();
    for (Known& entry : known) entry = {};
    shadows.clear();
    keptShadows = 0;
    pictures.clear();
    hasGround = false;
    ground = {};
}

void Painter::Begin(const Matrix& worldToClip, float ambientLight) {
    state->Forget();
    state->toClip = worldToClip;
    state->ambientLight = ambientLight;
}

uint32_t Painter::State::AddRow(const Material& material) {
    materials.push_back({material.color, {material.shade.r, material.shade.g, material.shade.b}, material.gloss,
        {material.light.r, material.light.g, material.light.b}, material.isIce ? 1.0f : 0.0f,
        {material.offset.x, material.offset.y}, material.isTable ? 1.0f : 0.0f, 0});
    return uint32_t(materials.size() - 1);
}

// Looks in one entry, chosen by the address. Two materials that share it push each other out and
// get a new row each time, which still draws right. A material changed between two draws of one
// picture may appear as it was at the first.
uint32_t Painter::State::RowOf(const Material& material) {
    const auto address = reinterpret_cast<uintptr_t>(&material);
    Known& entry = known[(address >> 4 ^ address >> 12) & 255];
    if (entry.material != &material) entry = {&material, AddRow(material)};
    return entry.row;
}

// The mesh remembers the index of its last batch, which saves the search when it is drawn again.
// If that one doesn't fit, last itself is the counter, so it ends at the batch found or at the
// index of the one added behind. order matters for clear things only. The reference holds until
// another batch is added.
Painter::Batch& Painter::State::BatchFor(const Mesh& mesh, BatchKind kind, int order) {
    int& last = mesh.Get().batch;
    const auto fits = [&](const Batch& batch) {
        return batch.mesh == &mesh && batch.kind == kind && (kind != BatchKind::Clear || batch.order == order);
    };
    if (last < int(batches.size()) && fits(batches[size_t(last)])) return batches[size_t(last)];
    for (last = 0; last < int(batches.size()); ++last)
        if (fits(batches[size_t(last)])) return batches[size_t(last)];
    return batches.emplace_back(Batch{&mesh, kind, order, ~0u, {}, 0, 0, false});
}

// Clamps and rounds to bytes, red lowest: 1, .5, 0, 1 becomes 0xff0080ff.
static uint32_t Pack(const Color& color) {
    const auto byte = [](float value) { return uint32_t(Clamp01(value) * 255 + .5f); };
    return byte(color.r) | byte(color.g) << 8 | byte(color.b) << 16 | byte(color.a) << 24;
}

void Painter::Draw(const Mesh& mesh, const Matrix& place, const MeshLook& look) {
    // Fading or one clear material in a used slot makes the whole thing clear; isSolid notes
    // whether a solid material is there too.
    bool isClear = look.alpha < 1, isSolid = false;
    const Mesh::Shape& shape = mesh.GetShape();
    for (size_t slot = 0; slot < shape.materials.size(); ++slot) {
        if (!(shape.usedSlots >> slot & 1)) continue;
        const bool isOwn = slot >= size_t(look.materialCount) || !look.materials[slot];
        ((isOwn ? shape.materials[slot] : *look.materials[slot]).IsClear() ? isClear : isSolid) = true;
    }
    Batch& batch = state->BatchFor(mesh,
        look.isHole ? BatchKind::Hole
        : isClear   ? BatchKind::Clear
                    : BatchKind::Solid,
        look.order);
    batch.hidesItself |= isSolid;
    if (batch.firstMaterial == ~0u) {
        // AddRow rather than RowOf, since the rows must lie side by side: slot k is found at
        // firstMaterial + k. The mesh needs at least one material.
        batch.firstMaterial = state->AddRow(shape.materials[0]);
        for (size_t slot = 1; slot < shape.materials.size(); ++slot) state->AddRow(shape.materials[slot]);
    }
    // Each row number gets 16 bits below, so a picture's rows must stay under 65536. A mesh with
    // fewer than four slots gets numbers past its own rows for the rest.
    uint32_t rows[4];
    for (int slot = 0; slot < 4; ++slot)
        rows[slot] = slot < look.materialCount && look.materials[slot] ? state->RowOf(*look.materials[slot])
                                                                       : batch.firstMaterial + uint32_t(slot);
    // glm stores columns, so the columns of the transposed matrix are the rows wanted.
    const Matrix turned = glm::transpose(place);
    batch.copies.push_back(
        {{turned[0], turned[1], turned[2]}, {rows[0] | rows[1] << 16, rows[2] | rows[3] << 16, batch.firstMaterial, 0},
            {look.weights[0], look.weights[1], look.alpha, 0}});
}

// Rims use no materials: their slots stay 0, while color and width take fields that Draw leaves at
// 0.
void Painter::DrawRim(const Mesh& mesh, const Matrix& place, const MeshLook& look, float width, Color color) {
    const Matrix turned = glm::transpose(place);
    state->BatchFor(mesh, BatchKind::Rim, 0)
        .copies.push_back(
            {{turned[0], turned[1], turned[2]}, {0, 0, 0, Pack(color)}, {look.weights[0], look.weights[1], 1, width}});
}

void Painter::DrawGround(const GroundLook& look) {
    state->hasGround = true;
    state->ground = look;
}

// Makes one quad with room for the soft edge and the shift on all sides. With half .5, height 1
// and no turn, soft is .22 and the shift .49, so it reaches .5 + .71 = 1.21 along x. Lifted by 1,
// hover is .5 and it reaches .5 + .71 * 1.5 = 1.565.
void Painter::DrawShadow(const ShadowSpot& spot) {
    // The + 1 keeps flat things from dividing by zero.
    const float hover = std::max(0.0f, spot.lifted) / (spot.height + 1);
    const float soft = .06f + .16f * spot.height, cosine = std::cos(spot.turn), sine = std::sin(spot.turn);
    const Vector2 shift = Vector2(.49f, -.33f) * spot.height;  // away from the light
    // This is the inverse of the turn that places the corners below.
    const Vector2 reach(cosine * shift.x - sine * shift.y, sine * shift.x + cosine * shift.y);  // as the foot lies
    const Vector2 size = spot.half + (soft + glm::abs(reach)) * (1 + hover);
    // Four corners for each shadow, which SortStill and DrawShadows count on.
    for (const Vector2 corner : {Vector2(-1, 1), Vector2(1, 1), Vector2(1, -1), Vector2(-1, -1)}) {
        const Vector2 p = corner * size;
        const Vector3 place = spot.position + Vector3(cosine * p.x + sine * p.y, 0, -sine * p.x + cosine * p.y);
        state->shadows.push_back({place, p, {spot.half, spot.radius, spot.strength}, {reach, soft, hover}});
    }
}

void Painter::DrawPicture(const Texture& texture, const PictureQuad& quad, int order, bool testsDepth) {
    std::vector<PictureRun>& runs = state->pictures;
    // A new run goes to the end, so runs of one order are drawn as they were begun. A picture that
    // fits an earlier run is drawn with that one, even if others came in between.
    auto run = std::find_if(runs.begin(), runs.end(),
        [&](const PictureRun& r) { return r.order == order && r.testsDepth == testsDepth && r.texture == texture; });
    if (run == runs.end()) run = runs.insert(run, {texture, testsDepth, order, {}});
    const Vector2 uv[] = {
        {quad.area.x, quad.area.y}, {quad.area.z, quad.area.y}, {quad.area.z, quad.area.w}, {quad.area.x, quad.area.w}};
    for (int k = 0; k < 4; ++k) run->vertices.push_back({quad.corners[k], uv[k], Pack(quad.tint), quad.glow});
}

// Lays the copies of all batches one behind the other. Drawing finds a batch by adding up the
// sizes before it, so neither batches nor copies may change their order between this and the draw
// calls.
void Painter::State::SendCopies() {
    size_t bytes = 0;
    for (const Batch& batch : batches) bytes += batch.copies.size() * sizeof(MeshCopy);
    if (!copyBuffer) glGenBuffers(1, &copyBuffer);
    glBindBuffer(GL_ARRAY_BUFFER, copyBuffer);
    // Asks for new storage, so the driver needn't wait for draws that still read the old.
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(bytes), nullptr, GL_STREAM_DRAW);
    size_t offset = 0;
    for (const Batch& batch : batches) {
        const size_t size = batch.copies.size() * sizeof(MeshCopy);
        if (size) glBufferSubData(GL_ARRAY_BUFFER, GLintptr(offset), GLsizeiptr(size), batch.copies.data());
        offset += size;
    }
}

void Painter::State::SendMaterials() {
    // A texture row has 256 texels, room for 64 materials. With 65 of them (65 + 63) / 64 gives 2
    // rows, and the list is padded to 128 because the upload reads full rows. An empty list still
    // makes one row.
    const int rows = std::max(1, (int(materials.size()) + 63) / 64);
    materials.resize(size_t(rows) * 64);
    glActiveTexture(GL_TEXTURE15);
    if (!materialTexture) glGenTextures(1, &materialTexture);
    glBindTexture(GL_TEXTURE_2D, materialTexture);
    // New storage loses the old contents, but all rows are sent again below.
    if (rows > materialRows) {
        materialRows = rows;
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA32F, 256, rows, 0, GL_RGBA, GL_FLOAT, nullptr);
        // Texels are data and must not be mixed. The default filter would also ask for smaller
        // levels, which this texture doesn't have.
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_NEAREST);
        glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_NEAREST);
    }
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, 256, rows, GL_RGBA, GL_FLOAT, materials.data());
}

// firstCopy counts across all batches. It enters through the attribute pointers, which are
// therefore set anew for each call.
void Painter::State::DrawBatch(const Batch& batch, size_t firstCopy, size_t count) {
    Mesh::Buffers& mesh = batch.mesh->Get();
    mesh.Use();
    glBindBuffer(GL_ARRAY_BUFFER, copyBuffer);
    const size_t start = firstCopy * sizeof(MeshCopy);
    const auto at = [&](size_t member) { return reinterpret_cast<const void*>(start + member); };
    for (GLuint row = 0; row < 3; ++row)
        glVertexAttribPointer(6 + row, 4, GL_FLOAT, GL_FALSE, sizeof(MeshCopy), at(row * sizeof(Vector4)));
    glVertexAttribIPointer(9, 4, GL_UNSIGNED_INT, sizeof(MeshCopy), at(offsetof(MeshCopy, slots)));
    glVertexAttribPointer(10, 4, GL_FLOAT, GL_FALSE, sizeof(MeshCopy), at(offsetof(MeshCopy, look)));
    for (GLuint place = 6; place <= 10; ++place) {
        glEnableVertexAttribArray(place);
        // Steps on once per copy instead of once per vertex.
        glVertexAttribDivisor(place, 1);
    }
    glDrawElementsInstanced(GL_TRIANGLES, mesh.indexCount, GL_UNSIGNED_INT, nullptr, GLsizei(count));
    glBindVertexArray(0);
    Gpu::Get().drawCalls++;
}

// With 10 copies, kept 7 and again 2, Kept draws copies 0 and 1, Moving draws 7 to 9, and All
// draws the ten.
void Painter::State::DrawBatches(Shader& shader, BatchKind kind, Part part) {
    shader.Get().Use();
    shader.Get().UsePictures();
    size_t first = 0;
    for (const Batch& batch : batches) {
        const size_t from = part == Part::Moving ? batch.kept : 0,
                     to = part == Part::Kept ? batch.again : batch.copies.size();
        // Back faces are dropped for closed solids only, as an open mesh can be seen from behind.
        if (batch.kind == kind && from < to) {
            (kind == BatchKind::Solid && batch.mesh->GetShape().isClosed ? glEnable : glDisable)(GL_CULL_FACE);
            DrawBatch(batch, first + from, to - from);
        }
        // Skipped batches count too, since their copies lie in the buffer all the same.
        first += batch.copies.size();
    }
    glDisable(GL_CULL_FACE);
}

// First marks what the rimmed things cover, then draws them a little larger wherever nothing is marked.
void Painter::State::DrawRims() {
    if (std::none_of(batches.begin(), batches.end(),
            [](const Batch& batch) { return batch.kind == BatchKind::Rim && !batch.copies.empty(); }))
        return;
    Gpu& gpu = Gpu::Get();
    Shader& rim = RimShader();
    rim.Set("toClip", toClip);
    // Clip space is 2 wide and 2 high, so this is the size of one pixel in it.
    rim.Set("pixel", Vector2(2.0f / float(gpu.Width()), 2.0f / float(gpu.Height())));
    gpu.Apply({});
    glEnable(GL_STENCIL_TEST);
    glStencilMask(0xff);
    glStencilFunc(GL_ALWAYS, 1, 0xff);
    glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    rim.Set("wider", 0.0f);
    DrawBatches(rim, BatchKind::Rim);
    glStencilFunc(GL_EQUAL, 0, 0xff);  // and marks what it drew: clear rims overlap without a seam
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    rim.Set("wider", 1.0f);
    DrawBatches(rim, BatchKind::Rim);
    // The next call counts on a stencil of zeros.
    glClear(GL_STENCIL_BUFFER_BIT);
    gpu.Apply({});
}

// What lies in the shade has more of its own hue; only made darker, a warm ground would turn grey.
static Vector3 InShade(const Color& ground, float light, float depth) {
    const Vector3 color(ground.r, ground.g, ground.b), hue = color / std::max({color.x, color.y, color.z, .01f});
    return color * light * glm::max(Vector3(1) + (hue - 1.0f) * depth, 0.0f);
}

void Painter::State::DrawGround() {
    Shader& shader = GroundShader();
    shader.Set("toClip", toClip);
    // Made once and never freed. Its 0 is also what PaintShadowMap clears to, so the shader can
    // read a map in either case.
    static const Texture& noShadow = *new Texture(Pixels{1, 1, {0, 0, 0, 255}});
    shader.Set("map", ground.shadowMap ? ground.shadowMap : noShadow);
    shader.Set("mapArea", ground.mapArea);
    shader.Set("grid", ground.grid);
    shader.Set("cell", ground.cell);
    shader.Set("nearColor", Vector3(ground.nearColor.r, ground.nearColor.g, ground.nearColor.b));
    const Vector3 far(ground.farColor.r, ground.farColor.g, ground.farColor.b);
    shader.Set("farColor", far);
    shader.Set("shadowColor", InShade(ground.farColor, .721f, 1.3f));
    static const VertexLayout corners({{"corner", 2}});
    const Vector2 quad[] = {{-30, 30}, {30, 30}, {30, -30}, {-30, -30}};
    Gpu::Get().DrawQuads(shader, corners, quad, 1, {.blend = Blend::None, .testsDepth = true, .writesDepth = true});
}

void Painter::State::DrawShadows(Part part) {
    Shader& shader = ShadowShader();
    shader.Set("toClip", toClip);
    const Color& below = ground.farColor;
    shader.Set("color_", InShade(below, .474f, 2.4f));
    static const VertexLayout layout({{"position", 3}, {"place", 2}, {"foot", 4}, {"reach", 4}});
    // Counted in corners. There is no again for shadows: Kept draws all the kept ones, however
    // small the area to be painted.
    const size_t from = part == Part::Moving ? keptShadows : 0, to = part == Part::Kept ? keptShadows : shadows.size();
    Gpu::Get().DrawQuads(shader, layout, shadows.data() + from, int((to - from) / 4), {.testsDepth = true});
}

std::vector<int> Painter::State::Orders() const {
    std::vector<int> orders;
    for (const Batch& batch : batches)
        if (batch.kind == BatchKind::Clear && !batch.copies.empty()) orders.push_back(batch.order);
    for (const PictureRun& run : pictures) orders.push_back(run.order);
    // unique only drops neighbours, so the list must be sorted first. A double would make Draw
    // paint that order twice.
    std::sort(orders.begin(), orders.end());
    orders.erase(std::unique(orders.begin(), orders.end()), orders.end());
    return orders;
}

void Painter::State::DrawClear(int order) {
    size_t first = 0;
    for (const Batch& batch : batches) {
        if (batch.kind == BatchKind::Clear && batch.order == order && !batch.copies.empty()) {
            // Decided for the batch as a whole: one copy with a solid part makes all of them write
            // depth.
            Gpu::Get().Apply({.testsDepth = true, .writesDepth = batch.hidesItself});
            ToyShader().Get().Use();
            ToyShader().Get().UsePictures();
            DrawBatch(batch, first, batch.copies.size());
        }
        first += batch.copies.size();
    }
}

void Painter::State::DrawPictures(int order) {
    for (const PictureRun& run : pictures) {
        if (run.order != order) continue;
        Shader& shader = PictureShader();
        shader.Set("toClip", toClip);
        shader.Set("picture", run.texture);
        // Render targets count as multiplied, whatever their style says.
        const bool isMultiplied = run.texture && (run.texture.Get()->isTarget || run.texture.Get()->style.multiplied);
        shader.Set("isMultiplied", isMultiplied ? 1.0f : 0.0f);
        static const VertexLayout layout({{"position", 3}, {"uv", 2}, {"tint", 4, VertexField::Byte}, {"glow", 1}});
        Gpu::Get().DrawQuads(
            shader, layout, run.vertices.data(), int(run.vertices.size() / 4), {.testsDepth = run.testsDepth});
    }
}

void Painter::State::Send() {
    SendCopies();
    SendMaterials();
    Shader& toys = ToyShader();
    toys.Set("toClip", toClip);
    toys.Set("materials", 14);
    toys.Set("ambient", ambientLight);
    // SendMaterials fills the texture on unit 15, but the toy shader reads it from unit 14.
    glActiveTexture(GL_TEXTURE14);
    glBindTexture(GL_TEXTURE_2D, materialTexture);
}

// Holes come first: they write depth but no color, so solids and ground behind them fail the depth
// test. Moving leaves out the ground, because it is drawn only when the kept picture already has
// it. Shadows lie on the ground and follow it.
void Painter::State::DrawSolid(Part part) {
    Gpu& gpu = Gpu::Get();
    gpu.Apply({.testsDepth = true, .writesDepth = true, .isInvisible = true});
    DrawBatches(ToyShader(), BatchKind::Hole, part);
    gpu.Apply({.blend = Blend::None, .testsDepth = true, .writesDepth = true});
    DrawBatches(ToyShader(), BatchKind::Solid, part);
    if (hasGround && part != Part::Moving) DrawGround();
    if (!shadows.empty()) DrawShadows(part);
}

// ---- what stands still

// Whatever a copy's look depends on.
uint64_t Painter::State::NumberOf(const Batch& batch, const MeshCopy& copy, const std::vector<uint64_t>& looks) const {
    uint64_t number = MixIn(uint64_t(batch.kind), batch.mesh->id);
    number = MixIn(number, batch.mesh->Get().timesMoved);
    number = MixIn(number, copy.rows);
    number = MixIn(number, copy.look);
    // The unused slots of a small mesh can point past the last row; these are skipped.
    for (const uint32_t row :
        {copy.slots[0] & 0xffff, copy.slots[0] >> 16, copy.slots[1] & 0xffff, copy.slots[1] >> 16})
        if (row < looks.size()) number = MixIn(number, looks[row]);
    return number;
}

// The first argument sets the kinds apart: 1 for the ground, 2 for material rows, 3 for shadows.
uint64_t Painter::State::NumberOfGround() const {
    uint64_t number = MixIn(1, ground.nearColor);
    number = MixIn(number, ground.farColor);
    number = MixIn(number, ground.grid);
    number = MixIn(number, ground.cell);
    number = MixIn(number, ground.mapArea);
    return MixIn(number, ground.shadowMap.Get());
}

// What they cover of the target, within the camera's area.
PixelArea Painter::State::PlaceOf(const Vector3* points, int count, const PixelArea& area) const {
    // Starting at the opposite edges also cuts off what lies outside. For x from 2 to 3, least
    // stays 1 and most is cut to 1, which leaves a strip at the right edge only as wide as the
    // spare pixels.
    Vector2 least(1), most(-1);
    for (int k = 0; k < count; ++k) {
        const Vector4 place = toClip * Vector4(points[k], 1);
        if (place.w <= .001f) return area;      // behind the eye
        least = glm::min(least, Vector2(place) / place.w);
        most = glm::max(most, Vector2(place) / place.w);
    }
    least = glm::max(least, Vector2(-1)) * .5f + .5f;
    most = glm::min(most, Vector2(1)) * .5f + .5f;
    constexpr int spare = 2;
    const Vector2 size(area.width, area.height);
    // Pixels count y from the top, hence 1 - most.y. In an area 100 wide starting at 0, x from -.5
    // to .5 covers 25 to 75, which becomes a start of 23 and a width of 55. The extra pixels make
    // up for cutting to whole numbers.
    return {area.x + int(least.x * size.x) - spare, area.y + int((1 - most.y) * size.y) - spare,
        int((most.x - least.x) * size.x) + 2 * spare + 1, int((most.y - least.y) * size.y) + 2 * spare + 1};
}

PixelArea Painter::State::PlaceOf(const Batch& batch, const MeshCopy& copy, const PixelArea& area) const {
    const Bounds& bounds = batch.mesh->GetShape().bounds;
    Vector3 corners[8];
    for (int k = 0; k < 8; ++k) {
        const Vector4 corner(k & 1 ? bounds.max.x : bounds.min.x, k & 2 ? bounds.max.y : bounds.min.y,
            k & 4 ? bounds.max.z : bounds.min.z, 1);
        // Each row of the copy's matrix gives one coordinate of the placed corner.
        corners[k] = {glm::dot(copy.rows[0], corner), glm::dot(copy.rows[1], corner), glm::dot(copy.rows[2], corner)};
    }
    return PlaceOf(corners, 8, area);
}

// Works in two rounds: StillThings first sees every hole, solid, shadow and the ground with its
// number and area, and only after Update are the kept ones moved to the front. Rims and clear
// things take no part, so their kept stays 0. Counting starts from the zeros that Begin left.
void Painter::State::SortStill(const PixelArea& area) {
    std::vector<uint64_t> looks;
    for (const MaterialRow& row : materials) looks.push_back(MixIn(2, row));
    std::vector<std::vector<uint64_t>> numbers(batches.size());
    for (size_t k = 0; k < batches.size(); ++k) {
        if (batches[k].kind != BatchKind::Hole && batches[k].kind != BatchKind::Solid) continue;
        for (const MeshCopy& copy : batches[k].copies) {
            numbers[k].push_back(NumberOf(batches[k], copy, looks));
            still.See(numbers[k].back(), PlaceOf(batches[k], copy, area));
        }
    }
    using Corners = std::array<ShadowVertex, 4>;
    const auto numberOfShadow = [](const Corners& corners) { return MixIn(3, corners); };
    // The four corners of a shadow are moved as one piece.
    std::vector<Corners> spots(shadows.size() / 4);
    if (!spots.empty()) std::memcpy(spots.data(), shadows.data(), shadows.size() * sizeof(ShadowVertex));
    for (const Corners& spot : spots) {
        const Vector3 corners[] = {spot[0].position, spot[1].position, spot[2].position, spot[3].position};
        still.See(numberOfShadow(spot), PlaceOf(corners, 4, area));
    }
    if (hasGround) still.See(NumberOfGround(), area);

    still.Update();
    for (size_t k = 0; k < batches.size(); ++k) {
        Batch& batch = batches[k];
        // numbers needn't be swapped along: kept never passes copy, so a swap moves nothing that
        // is still to be judged. Copies A B C of which B and C are kept become B A C and then B C
        // A, with kept at 2.
        for (size_t copy = 0; copy < numbers[k].size(); ++copy)
            if (still.AreKept(numbers[k][copy])) std::swap(batch.copies[copy], batch.copies[batch.kept++]);
    }
    const auto moving = std::stable_partition(
        spots.begin(), spots.end(), [&](const Corners& spot) { return still.AreKept(numberOfShadow(spot)); });
    // Back from shadows to corners: 3 kept ones make 12.
    keptShadows = size_t(moving - spots.begin()) * 4;
    if (!spots.empty()) std::memcpy(shadows.data(), spots.data(), shadows.size() * sizeof(ShadowVertex));
}

// Only where something kept came or went, and only what reaches there.
void Painter::State::PaintStill(const Vector4& background, const PixelArea& area) {
    // Takes the changed area and leaves an empty one, so the same change isn't painted twice.
    const PixelArea place = std::exchange(still.changed, {});
    if (place.width <= 0) return;
    // Moves the kept copies that touch the area to the very front and counts them in again, with
    // the same kind of swap as in SortStill.
    for (Batch& batch : batches)
        for (size_t copy = 0; copy < batch.kept; ++copy)
            if (Meet(PlaceOf(batch, batch.copies[copy], area), place))
                std::swap(batch.copies[copy], batch.copies[batch.again++]);
    // Must follow the swaps, as the buffer has to hold the copies in their new order.
    Send();
    Gpu& gpu = Gpu::Get();
    gpu.Begin(stillPicture);
    gpu.DrawWithin(area);
    gpu.limit = &place;
    gpu.Clear(background);
    DrawSolid(Part::Kept);
    // limit points to a local, so it must be cleared before this returns.
    gpu.limit = nullptr;
    gpu.End();
    gpu.DrawWithin(area);
}

// Fills the present target with the kept picture. Ground and holes hide what is below, so they must all be in it.
bool Painter::State::HasKeptPicture(const Vector4& background, const PixelArea& area) {
    Gpu& gpu = Gpu::Get();
    const RenderTexture target = gpu.Target();  // the list of targets grows below
    if (!target || !gpu.IsSlow()) return false;
    // What the picture as a whole depends on. When it differs, nothing painted before can be used,
    // and the full target counts as changed.
    const uint64_t view = MixIn(MixIn(MixIn(MixIn(1, area), toClip), ambientLight), background);
    const bool fits = stillPicture.Width() == target.Width() && stillPicture.Height() == target.Height();
    if (!fits) stillPicture = RenderTexture(target.Width(), target.Height(), {.laid = true});
    // The exchange stands before !fits so that the new view is stored in any case; the other way
    // round a change of size would skip it.
    if (std::exchange(stillView, view) != view || !fits) {
        still.Forget();
        still.changed = {0, 0, target.Width(), target.Height()};
    }
    SortStill(area);
    // While the ground or a hole isn't kept yet, nothing is painted here and End draws everything
    // directly.
    const bool isWhole = (!hasGround || still.AreKept(NumberOfGround())) &&
                         std::all_of(batches.begin(), batches.end(), [](const Batch& batch) {
                             return batch.kind != BatchKind::Hole || batch.kept == batch.copies.size();
                         });
    if (isWhole) PaintStill(background, area);
    // If the copying fails, End falls back to Part::All, which draws every copy in whatever order
    // the sorting left them.
    return isWhole && stillPicture.CopyTo(target);
}

void Painter::End(const Vector4& background, const PixelArea& area) {
    Gpu& gpu = Gpu::Get();
    if (!gpu.IsDrawing()) return;
    // The kept picture already contains the background, so the target is cleared only without it.
    const bool isKept = state->HasKeptPicture(background, area);
    if (!isKept) gpu.Clear(background);
    state->Draw(isKept ? Part::Moving : Part::All);
}

// Draws on top of what the target holds, with no clearing and no kept picture.
void Painter::End() {
    if (Gpu::Get().IsDrawing()) state->Draw(Part::All);
}

// Sends again even after PaintStill, since without a kept picture nothing was sent before. Clear
// things go from the lowest order to the highest, and within one order meshes come before
// pictures.
void Painter::State::Draw(Part part) {
    Send();
    DrawSolid(part);
    DrawRims();
    for (const int order : Orders()) {
        DrawClear(order);
        DrawPictures(order);
    }
}

// Paints the solids gathered since Begin into a grey map, 32 pixels to a unit: an area from -4, -3
// to 4, 3 makes 256 by 192. Each of two layers is drawn into foot, blurred along x into half and
// then along y into map. The answer is an empty texture if foot can't be drawn into.
Texture Painter::PaintShadowMap(const Vector4& area) {
    const float pixels = 32;  // per unit
    const int width = int((area.z - area.x) * pixels), height = int((area.w - area.y) * pixels);
    Gpu& gpu = Gpu::Get();
    constexpr TextureStyle style{.grey = true, .plain = true};
    RenderTexture map(width, height, style), foot(width, height, style), half(width, height, style);
    const Vector2 all[] = {{-1, 1}, {1, 1}, {1, -1}, {-1, -1}};
    static const VertexLayout corners({{"position", 2}});
    struct Layer {
        float shift, blur, strength;
    };
    for (const Layer& layer : {Layer{0, .055f, .62f}, Layer{1, .10f, .60f}}) {  // where things stand; what they cast
        if (!gpu.Begin(foot)) return {};
        gpu.Clear({0, 0, 0, 0});
        // Only the copies are sent, not the materials.
        state->SendCopies();
        FootShader().Set("area", area);
        FootShader().Set("shift", layer.shift);
        gpu.Apply({.blend = Blend::None});
        state->DrawBatches(FootShader(), BatchKind::Solid);
        gpu.End();

        Shader& blur = BlurShader();
        gpu.Begin(half);
        // The blur is given in units, so it comes to 1.76 pixels for the first layer and 3.2 for
        // the second.
        blur.Set("width", layer.blur * pixels);
        // Strength belongs to the second step alone; set here as well, it would count twice.
        blur.Set("strength", 1.0f);
        blur.Set("step_", Vector2(1, 0));
        blur.Set("picture", foot);
        // The quad covers the whole target and replaces what was there, so half needs no clearing.
        gpu.DrawQuads(blur, corners, all, 1, {.blend = Blend::None});
        gpu.End();

        gpu.Begin(map);
        // Clearing for the second layer too would wipe out the first.
        if (layer.shift == 0) gpu.Clear({0, 0, 0, 0});
        blur.Set("strength", layer.strength);
        blur.Set("step_", Vector2(0, 1));
        blur.Set("picture", half);
        gpu.DrawQuads(blur, corners, all, 1);
        gpu.End();
    }
    // Takes half, a local of this call, out of the shader's hands.
    BlurShader().Set("picture", Texture());
    // The things gathered for the map must not turn up in the next picture.
    state->Forget();
    return map;
}
