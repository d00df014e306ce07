// Photographs of the board's looks, to lay beside the pictures of how they are meant to be.
// Use: zubrik_look board|close|colors|elements|elements2|effects FILE.png
#include "engine/platform/Display.h"
#include "engine/render/Camera.h"
#include "engine/render/Gpu.h"
#include "engine/render/Ground.h"
#include "engine/render/Mesh.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Particles.h"
#include "engine/render/Picture.h"
#include "engine/render/Texture.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Object.h"
#include "engine/scene/Run.h"
#include "engine/ui/WorldText.h"
#include "game/shapes/BoardShapes.h"

#include <cstdio>
#include <map>

using namespace shapes;

// Places count z toward the player, like the lists that these pictures were planned with.
static Object* Put(const std::string& look, float x = 0, float z = 0, Object* parent = nullptr) {
    // The place is added to the template's own position, so a look that is meant to float keeps
    // its height. With z = 1 the object stands at -1 in the scene.
    Object* object = LoadAsset<Template>("looks/" + look)->Create(parent);
    object->SetLocalPosition(object->LocalPosition() + Vector3(x, 0, -z));
    return object;
}

// Sets the position outright. Whatever is put below the group counts its places from the group's
// middle.
static Object* Group(float x, float z, Object* parent = nullptr) {
    Object* group = Object::Create("Group", parent);
    group->SetLocalPosition({x, 0, -z});
    return group;
}

// A bare name such as "Red" means "toys/Red", while "balls/Red" is taken as written. Without a
// part, each mesh below the object gets the material; with one, just the meshes of that name do.
// The object comes back so that calls can be chained.
static Object* Dye(Object* object, const std::string& color, const char* part = nullptr) {
    const Material* material = LoadAsset<Material>((color.find('/') == color.npos ? "toys/" : "") + color);
    for (MeshRenderer* renderer : object->GetAllInChildren<MeshRenderer>())
        if (!part || renderer->object->name == part) renderer->SetSharedMaterial(material);
    return object;
}

static Object* Bucket(
    const std::string& color, float x = 0, float z = 0, Object* parent = nullptr, bool isFree = false) {
    return Dye(Put(isFree ? "OpenBucket" : "Bucket", x, z, parent), color);
}

// The look must have a WorldText somewhere below it; the first one found gets the text.
static void Write(Object* object, const std::string& text) { object->GetInChildren<WorldText>()->SetText(text); }

static void Balls(const std::string& color, const std::vector<Vector3>& places) {
    for (const Vector3& place : places) {
        Object* ball = Put("Ball", place.x, place.z);
        // Put takes only x and z, so the height is added here, on top of the height that the
        // template gives.
        ball->SetLocalPosition(ball->LocalPosition() + Vector3(0, place.y, 0));
        Dye(ball, "balls/" + color);
    }
}

// The name matters: Board looks for "Walls" by it to move them afterwards.
static void MakeShape(const char* name, const MeshBuilder& builder, float z, bool shadows) {
    MeshRenderer* renderer = Object::Create(name)->AddComponent<MeshRenderer>();
    renderer->SetMesh(builder);
    renderer->shadowsGround = shadows;
    renderer->object->SetLocalPosition({0, 0, -z});
}

static void MakeCamera(float size, float x, float z) {
    Object* eye = Object::Create("Camera");
    eye->SetLocalEuler({50, 0, 0});
    // Stepping back along the line of sight keeps the point (x, z) in the middle of the picture.
    // As the camera is orthographic, the 25 units don't change the size of anything. At 50
    // degrees, depths on the ground look sin 50, about .77, times as long, which the sheets below
    // make up for by dividing.
    eye->SetLocalPosition(Vector3(x, 0, -z) - eye->Forward() * 25.0f);
    auto* camera = eye->AddComponent<Camera>();
    camera->isOrthographic = true;
    camera->orthographicSize = size;
}

// ---- the board

static const char* const map[] = {
    "Bo -- Oo bo Pu", "Ye Pi ## ic ky", "Gr Bl lk ## Pu", "tn Or Li cg Re", "Pi Re Gr Ye Or", "## Pu Lb Pi Bl"};
// A cell takes three characters, two letters and a space, so column 2 starts at character 6.
// Places off the map give "", which matches no code.
static std::string Cell(int row, int column) {
    return row < 0 || row > 5 || column < 0 || column > 4 ? "" : std::string(map[row]).substr(size_t(column) * 3, 2);
}
// The sides and the end nearest the player are closed, but rows below 0 are open: that is the side
// where the slots and the belt lie.
static bool IsWall(const void*, int row, int column) {
    return row >= 0 && (column < 0 || column >= 5 || row >= 6 || Cell(row, column) == "##");
}

static void Board() {
    // Codes that stand for a plain bucket. The others are handled one by one in the loop over the
    // cells, or leave the cell empty, as "--" does.
    static const std::map<std::string, std::string> colors{{"Bo", "Blue"}, {"Bl", "Blue"}, {"Oo", "Orange"},
        {"Or", "Orange"}, {"Li", "Lime"}, {"Lb", "Lightblue"}, {"Pu", "Purple"}, {"Ye", "Yellow"}, {"Pi", "Pink"},
        {"Re", "Red"}, {"Gr", "Green"}};
    const float firstZ = -2.25f, beltZ = -6.34f, slotZ = -3.9f;
    auto* ground = Object::Create("Ground")->AddComponent<Ground>();
    // In scene coordinates, so z is turned round: row 0 has its middle at -firstZ and row 5 lies
    // five cells lower, and half a cell is added on each side.
    ground->cells = {-2.5f * CellSize, -firstZ - 5.5f * CellSize, 2.5f * CellSize, -firstZ + .5f * CellSize};
    const Contour path = Stadium(2.55f, .86f);
    MakeShape("Walls", Walls(0, 9, -2, 6, IsWall, nullptr), firstZ, true);
    // Replaces the place that MakeShape gave: the walls count from the middle of cell 0, and
    // column 0 stands two cells left of the centre.
    FindObject("Walls")->SetLocalPosition({-2 * CellSize, 0, -firstZ});
    MakeShape("Rails", BeltRails(path), beltZ, true);
    MakeShape("Belt", BeltSurface(path), beltZ, false);

    // Turns a way along the belt and a distance outward from its middle line into a place for a
    // ball. The order is front straight, left bend, back straight, right bend: 3.38 + 2.70 + 3.38
    // + 2.70, about 12.16 in all.
    const auto onBelt = [beltZ](float s, float out) {                        // starts at the front, running left
        const float straight = 2 * (2.55f - .86f), bend = Pi * .86f;
        // A way longer than one round starts over from the front.
        s = std::fmod(s, 2 * straight + 2 * bend);
        // Side -1 is the left bend, 1 the right. The angle runs from 0 to Pi: on the left, 0 meets
        // the end of the front straight and Pi the start of the back one, so the pieces join
        // without a gap.
        const auto end = [&](float side, float a) {
            return Vector3(side * (straight / 2 + std::sin(a) * (.86f + out)), BeltSurfaceHeight + BallRadius,
                beltZ - side * std::cos(a) * (.86f + out));
        };
        if (s < straight) return Vector3(straight / 2 - s, BeltSurfaceHeight + BallRadius, beltZ + .86f + out);
        s -= straight;
        // Length along the arc divided by the radius gives the angle; a ball further out keeps the
        // same angle and so stays in its row.
        if (s < bend) return end(-1, s / .86f);
        s -= bend;
        if (s < straight) return Vector3(-straight / 2 + s, BeltSurfaceHeight + BallRadius, beltZ - .86f - out);
        return end(1, (s - straight) / .86f);
    };
    // The groups below have 87 rows of five balls. At .14 a row that is 12.18, just about one full
    // round. The group without a color still moves s on, which leaves a gap of six rows.
    float s = 0;
    for (const auto& [color, rows] :
        std::vector<std::pair<std::string, int>>{{"Green", 4}, {"Red", 8}, {"", 6}, {"Yellow", 9}, {"Blue", 8},
            {"Pink", 9}, {"Green", 9}, {"Orange", 8}, {"Purple", 9}, {"Lightblue", 9}, {"Lime", 8}})
        for (int row = 0; row < rows; ++row, s += .14f)
            if (!color.empty())
                for (int k = -2; k <= 2; ++k) Balls(color, {onBelt(s, float(k) * .147f)});

    for (int row = 0; row < 6; ++row)
        for (int column = 0; column < 5; ++column) {
            const std::string cell = Cell(row, column);
            const float x = float(column - 2) * CellSize, z = firstZ + float(row) * CellSize;
            // Buckets in row 0 are open. So is the one in row 1, column 1, because the cell in
            // front of it is "--" and nothing blocks its way.
            if (const auto color = colors.find(cell); color != colors.end())
                Bucket(color->second, x, z, nullptr, row == 0 || (row == 1 && column == 1));
            if (cell == "bo") {
                Bucket("Lime", x, z, nullptr, true);
                Object* bomb = Put("Bomb", x, z);
                // Sets the whole position, so the bomb sits at .5 whatever height its template
                // has.
                bomb->SetLocalPosition({x, .5f, -z});
            }
            // The bucket and what covers it share one cell, here and in the lines below.
            if (cell == "ic") Bucket("Red", x, z), Put("Ice", x, z);
            if (cell == "ky") Bucket("Green", x, z), Put("Key", x, z);
            if (cell == "lk") Bucket("Yellow", x, z), Put("Lock", x, z);
            if (cell == "tn") Put("Tunnel", x, z);
            if (cell == "cg") Bucket("Blue", x, z), Put("Cage", x, z)->Find("Arrow")->SetLocalEuler({0, 90, 0});
        }
    // Four slots at -1.5, -.5, .5 and 1.5; the last two stay empty.
    for (int k = 0; k < 4; ++k) {
        const float x = float(k) - 1.5f;
        Put("Slot", x, slotZ);
        if (k > 1) continue;
        const char* color = k ? "Yellow" : "Red";
        Object* bucket = Bucket(color, x, slotZ, nullptr, true);
        bucket->SetLocalPosition({x, .03f, -slotZ});
        // A child of the bucket, so 0, 0 is the bucket's own place. It is put in after the bucket
        // was dyed and thus keeps its own materials.
        Write(Put("Percent", 0, 0, bucket), k ? "23%" : "64%");
        // A layer holds 25 balls, five by five, and only the top 50 are made, as those below are
        // out of sight. For 64, i runs from 14 to 63: the rest of layer 0, all of layer 1 and 14
        // balls of layer 2. For 23 it starts at 0.
        for (int fill = k ? 23 : 64, i = std::max(0, fill - 50); i < fill; ++i)
            Balls(color, {{x + float(i % 5 - 2) * .14f, .03f + .155f + float(i / 25) * .14f,
                             slotZ - float(i / 5 % 5 - 2) * .14f}});
    }
    // Five balls on their way from the belt to the first slot, shown at three moments of the
    // flight.
    for (const float t : {.16f, .48f, .80f})
        for (int k = 0; k < 5; ++k) {
            // Twelve rows along is where the red balls end and the gap begins, so these seem to
            // have just left the belt.
            const Vector3 from = onBelt(12 * .14f, float(2 - k) * .147f), to(-1.5f + float(k - 2) * .14f, .62f, slotZ);
            // The bend of a quadratic curve, which the nested Lerp below follows. Raised by 1.5,
            // it lifts the path by .75 halfway.
            const Vector3 middle = (from + to) / 2.0f + Vector3(0, 1.5f, 0);
            Balls("Red", {Lerp(Lerp(from, middle, t), Lerp(middle, to, t), t)});
        }
}

// ---- sheets: things in rows, at so many pixels a unit

static void Colors() {
    static const char* const order[] = {"Red", "Cherry", "Plum", "Pink", "Lilac", "Purple", "Navy", "Blue", "Lightblue",
        "SeaGreen", "GreenDark", "Green", "Lime", "Yellow", "GreenOlive", "Amber", "Orange", "Apricot", "Brown", "Grey",
        "White"};
    Object::Create("Ground")->AddComponent<Ground>();
    for (int k = 0; k < 21; ++k) {
        // Pixels of the 540 by 960 picture, counted from its centre and then made units. The first
        // bucket is at pixel 62, so x = (62 - 270) / 80 = -2.6. The division by the sine stretches
        // z, so that rows look 135 pixels apart from the tilted camera.
        const float unit = 80, x = (62 + float(k % 3) * 180 - 270) / unit,
                    z = (48 + float(k / 3) * 135 - 480) / unit / std::sin(50 * Pi / 180);
        Bucket(order[k], x, z);
        // Four by four balls beside the bucket, to compare both materials of one color.
        for (int ball = 0; ball < 16; ++ball)
            Balls(order[k], {{x + .73f + float(ball % 4) * .15f, BallRadius, z + float(ball / 4) * .15f - .1f}});
    }
}

namespace {
// The lambdas catch nothing, which is what lets them be plain function pointers. The widths in a
// row add up to 4.
struct Sample {
    float width;                                // in quarters of the sheet
    void (*make)(Object* group);
};
}
static constexpr float S = CellSize;

// Sets the turn and drops the one that the template had, whereas Move adds its step to the current
// position.
static Object* Turned(Object* object, float degrees) {
    object->SetLocalEuler({0, degrees, 0});
    return object;
}
static Object* Move(Object* object, Vector3 step) {
    object->SetLocalPosition(object->LocalPosition() + step);
    return object;
}

static void Elements() {
    Object::Create("Ground")->AddComponent<Ground>();
    static const std::vector<std::vector<Sample>> rows{
        {{1, [](Object* g) { Bucket("Red", 0, 0, g), Put("Ice", 0, 0, g); }},
            {1, [](Object* g) { Bucket("Pink", 0, 0, g), Put("Crate", 0, 0, g); }},
            {1, [](Object* g) { Bucket("Lime", 0, 0, g), Put("Bomb", 0, 0, g); }},
            {1, [](Object* g) { Bucket("Orange", 0, 0, g, true), Put("Paint", 0, 0, g); }}},
        {{1, [](Object* g) { Bucket("Yellow", 0, 0, g), Put("Lock", 0, 0, g); }},
            {1, [](Object* g) { Bucket("Green", 0, 0, g), Put("Key", 0, 0, g); }},
            {2,
                [](Object* g) {
                    // Half a cell to each side puts the two buckets one cell apart, with the
                    // group's middle between them for what joins them.
                    Bucket("Lightblue", -S / 2, 0, g), Bucket("Red", S / 2, 0, g), Put("Rope", 0, 0, g);
                }}},
        {{2, [](Object* g) { Bucket("Pink", -S / 2, 0, g), Bucket("Lime", S / 2, 0, g), Put("Chain", 0, 0, g); }},
            {2,
                [](Object* g) {
                    Bucket("Green", -S / 2, 0, g), Bucket("Yellow", S / 2, 0, g), Put("Curtain", 0, 0, g);
                }}},
        {{2,
             [](Object* g) {
                 // Only the arrow inside the cage is turned; the cage itself stays straight.
                 Bucket("Orange", -S / 2, 0, g), Turned(Put("Cage", -S / 2, 0, g)->Find("Arrow"), 90),
                     Put("PathMark", .55f, 0, g);
             }},
            {2, [](Object* g) { Put("Pin", 0, 0, g); }}},
        {{1, [](Object* g) { Bucket("Lilac", 0, 0, g), Put("TrafficLight", 0, 0, g); }},
            {1, [](Object* g) { Put("Compass", 0, 0, g); }},
            {2,
                [](Object* g) {
                    Put("Carrier", -S / 2, 0, g), Put("Carrier", S / 2, 0, g),
                        Move(Bucket("Red", -S / 2, 0, g), {0, .06f, 0});
                }}},
        {{2,
             [](Object* g) {
                 // Write gives nothing back, so it goes round the outside of the chain.
                 Write(Dye(Put("Tunnel", -.62f, 0, g), "Green"), "4"),
                     Write(Dye(Turned(Put("Tunnel", .55f, 0, g), -90), "Purple"), "2");
             }},
            {1,
                [](Object* g) {
                    Put("Elevator", 0, 0, g), Move(Bucket("SeaGreen", 0, 0, g), {0, .12f, 0})->SetLocalScale(.86f);
                }},
            {1, [](Object* g) { Put("BoxingBox", 0, 0, g); }}}};
    for (size_t row = 0; row < rows.size(); ++row) {
        float column = 0;
        for (const Sample& sample : rows[row]) {
            // A sample stands in the middle of its own width: width 2 from column 2 gives (2 + 1)
            // * 135 - 270 = 135 pixels, or 1.44 units right of the centre.
            const float unit = 94, x = ((column + sample.width / 2) * 135 - 270) / unit,
                        z = (float(row) * 158 + 92 - 480) / unit / std::sin(50 * Pi / 180);
            sample.make(Group(x, z));
            column += sample.width;
        }
    }
}

// One object or scene among several that share an item's width; the offset counts from the middle
// of that width.
struct Part {
    float offset;                               // in cells
    void (*make)(Object* group);
};
namespace {
struct Items {
    float width;                                // pixels
    std::vector<Part> parts;
};
}
// Both in pixels: the height moves the next row down, and middle is how far below the row's top
// the things stand.
struct Row {
    float height, middle;
    std::vector<Items> items;
};

static void ColorSwitch(Object* g, const char* bucket, const char* next, bool isFree) {
    Bucket(bucket, 0, 0, g, isFree);
    // Over an open bucket it has to sit .09 higher.
    Move(Dye(Put("ColorSwitch", 0, 0, g), next), {0, isFree ? .09f : 0, 0});
}
static void MultiBox(Object* g, bool isFree) {
    Object* outer = Bucket("Yellow", 0, 0, g, isFree);
    // Changes the mesh of this one lid, so that other buckets keep theirs. The path is looked up
    // only on the closed look.
    if (!isFree) outer->Find("Box/Lid")->Get<MeshRenderer>()->mesh = LoadAsset<Mesh>("opening lid plain");
    Dye(Put(isFree ? "OpenInnerBucket" : "InnerBucket", 0, 0, g), "Red");
}
static void LittleBox(Object* g, bool isFree) {
    Put("Plate", 0, 0, g);
    // Narrower but not lower: height keeps its scale of 1, and the plate, which isn't below the
    // bucket, keeps its size.
    Bucket("Pink", 0, 0, g, isFree)->SetLocalScale({.7f, 1, .7f});
}
// Four buckets, two by two round the middle, under one crate. Each hit hides a plank from the
// front of the numbering: 2 hits hide Plank0 and Plank1.
static void Crated(Object* g, int hits) {
    const char* colors[] = {"Red", "Blue", "Green", "Yellow"};
    for (int k = 0; k < 4; ++k) Bucket(colors[k], (float(k % 2) - .5f) * S, (float(k / 2) - .5f) * S, g);
    Object* crate = Put("BoxCrate", 0, 0, g);
    for (int k = 0; k < hits; ++k) crate->Find("Plank" + std::to_string(k))->SetActive(false);
}
// The wrapper takes cell 0 and the pieces follow to its right, so three colors reach to cell 3.
static void Candy(Object* g, const std::vector<const char*>& colors) {
    Put("CandyWrapper", 0, 0, g);
    for (size_t k = 0; k < colors.size(); ++k)
        Bucket(colors[k], float(k + 1) * S, 0, g), Put("CandyPiece", float(k + 1) * S, 0, g);
}

// The lambdas load assets, which needs a running engine. The table itself is built before main,
// but it only stores them; MoreElements calls them later.
static const std::vector<Row> secondSheet{
    {128, 62,
        {{104, {{0,
                   [](Object* g) {
                       Object* bucket = Bucket("Hidden", 0, 0, g);
                       // Comes after the dyeing and changes only the lid's shape, not its
                       // material.
                       bucket->Find("Box/Lid")->Get<MeshRenderer>()->mesh = LoadAsset<Mesh>("opening lid plain");
                       Put("Hidden", 0, 0, g);
                   }}}},
            {108, {{0, [](Object* g) { Bucket("Yellow", 0, 0, g), Put("CountedLock", 0, 0, g); }}}},
            {220, {{-.6f,
                       [](Object* g) {
                           Bucket("Red", 0, 0, g)->Find("Box/Lid")->SetActive(false), Put("Toggle", 0, 0, g);
                       }},
                      {.6f,
                          [](Object* g) {
                              // The same toggle as on the left, brought into its other pose by
                              // hand: lifted over the open bucket, with the cover's first shape at
                              // 100 and the slider moved.
                              Bucket("Red", 0, 0, g, true);
                              Object* toggle = Move(Put("Toggle", 0, 0, g), {0, .3f, 0});
                              toggle->Find("Cover")->Get<MeshRenderer>()->SetWeight(0, 100);
                              toggle->Find("Slider")->SetLocalPosition({-.35f, .135f, -.04f});
                          }}}},
            {108, {{0, [](Object* g) { Bucket("Orange", 0, 0, g), Put("ArrowBox", 0, 0, g); }}}}}},
    {134, 68,
        {{224, {{-.6f, [](Object* g) { ColorSwitch(g, "Blue", "Orange", false); }},
                   {.6f, [](Object* g) { ColorSwitch(g, "Orange", "Blue", true); }}}},
            {316, {{-1.07f, [](Object* g) { Put("LeftHalf", 0, 0, g); }},
                      {-.28f, [](Object* g) { Put("OpenRightHalf", 0, 0, g); }},
                      {1.12f, [](Object* g) { Put("OpenLeftHalf", 0, 0, g), Put("OpenRightHalf", 0, 0, g); }}}}}},
    {134, 68,
        {{270, {{-.6f, [](Object* g) { MultiBox(g, false); }}, {.6f, [](Object* g) { MultiBox(g, true); }}}},
            {270, {{-.6f, [](Object* g) { LittleBox(g, false); }}, {.6f, [](Object* g) { LittleBox(g, true); }}}}}},
    {134, 68,
        {{224, {{-.6f, [](Object* g) { Bucket("Lightblue", 0, 0, g), Put("Wings", 0, 0, g); }},
                   {.6f, [](Object* g) { Bucket("Lightblue", 0, 0, g, true), Put("SpreadWings", 0, 0, g); }}}},
            {316, {{0,
                      [](Object* g) {
                          Bucket("Purple", -S, 0, g), Bucket("Green", 0, 0, g), Bucket("Red", S, 0, g),
                              Put("Pencil", 0, 0, g);
                      }}}}}},
    {130, 64,
        {{370, {{-1,
                   [](Object* g) {
                       // The hand's bucket is at cell 0 and the lid at 1.5, between the two
                       // others. The offset of -1 cell brings the whole group back to the middle.
                       Bucket("Yellow", 0, 0, g, true), Put("Hand", 0, 0, g), Bucket("Pink", S, 0, g),
                           Bucket("Green", 2 * S, 0, g), Put("SendLid", 1.5f * S, 0, g);
                   }}}},
            {140, {{0, [](Object* g) { Bucket("Blue", 0, 0, g), Put("Target", 0, 0, g); }}}}}},
    {134, 68,
        {{540,
            {{-1.9f, [](Object* g) { Put("Fence", 0, 0, g); }}, {-.9f, [](Object* g) { Put("Chest", 0, 0, g); }},
                {.1f, [](Object* g) { Put("Fence", 0, 0, g), Bucket("Red", 0, 0, g); }},
                {1.9f,
                    [](Object* g) {
                        Put("OpenChest", 0, 0, g), Move(Bucket("Orange", 0, .05f, g), {0, .42f, 0})->SetLocalScale(.8f);
                    }}}}}},
    {218, 114,
        {{540, {{-2.1f, [](Object* g) { Crated(g, 0); }}, {0, [](Object* g) { Crated(g, 1); }},
                   {2.1f, [](Object* g) { Crated(g, 2); }}}}}},
    {200, 112,
        {{200, {{0, [](Object* g) { Put("ColorBox", 0, 0, g); }}}},
            {140, {{.1f, [](Object* g) { Put("Orb", 0, -.35f * S, g); }},
                      {0, [](Object* g) { Put("WhiteOrb", 0, .45f * S, g); }}}},
            {200, {{0, [](Object* g) { Put("NumberBox", 0, 0, g); }}}}}},
    {136, 70,
        {{540, {{-2.55f,
                    [](Object* g) {
                        // From -2.55 the three pieces end at .45 cells, which leaves room for the
                        // short candy that begins at 1.56.
                        Candy(g, {"Lime", "Orange", "Blue"});
                    }},
                   {1.56f, [](Object* g) { Candy(g, {"Lime"}); }}}}}},
    {208, 110,
        {{186,
             {{0,
                 [](Object* g) {
                     const char* colors[] = {"Red", "Yellow", "Blue", nullptr};
                     // Each arrow sits on the edge toward the next cell: 0 points right to 1, 1
                     // toward the player to 3, 3 left to 2, and 2 back to 0, which closes the
                     // loop.
                     const float turns[] = {90, 180, 0, -90}, x[] = {S / 2, 0, 0, -S / 2}, z[] = {0, S / 2, -S / 2, 0};
                     for (int k = 0; k < 4; ++k) {
                         Object* cell = Group((float(k % 2) - .5f) * S, (float(k / 2) - .5f) * S, g);
                         Put("LoopTile", 0, 0, cell), Turned(Put("LoopArrow", x[k], z[k], cell), turns[k]);
                         // The last cell has no color and stays an empty tile.
                         if (colors[k]) Bucket(colors[k], 0, 0, cell);
                     }
                 }}}},
            {182, {{0,
                      [](Object* g) {
                          // Counts from the bucket with the ring, so each link starts there at 0,
                          // 0. The turns of 0, -90 and -45 lead to the purple, the orange and the
                          // pink bucket.
                          const auto link = [&](const char* look, float x, float z, float turn) {
                              Turned(Put(look, x - S / 2, z + S / 2, g), turn);
                          };
                          Bucket("Green", -S / 2, S / 2, g), Put("ChainRing", -S / 2, S / 2, g);
                          Bucket("Purple", S / 2, S / 2, g), link("ChainLinks", 0, 0, 0);
                          Bucket("Orange", -S / 2, -S / 2, g), link("ChainLinks", 0, 0, -90);
                          Bucket("Pink", S / 2, -S / 2, g), link("DiagonalLinks", 0, 0, -45);
                      }}}},
            {172, {{0,
                      [](Object* g) {
                          Put("RainbowSlider", 0, -.62f * S, g);
                          Object* moving = Put("RainbowSlider", -.5f * S, .62f * S, g);
                          for (int k = 0; k < 6; ++k) {                   // in the middle of its way
                              // Rings 0 and 1 give 0, then .25, .5 and .75, and ring 5 gives 1. So
                              // two rings still lie at the start, three are in the air and one has
                              // landed.
                              const float part = Clamp01(float(k - 1) / 4), angle = part * Pi;
                              const bool lies = k < 2 || k > 4;
                              Object* ring = moving->Find("Ring" + std::to_string(k));
                              // Half a circle from one end to the other: ring 3 has an angle of Pi
                              // / 2 and is halfway, S / 2, at height .09 + .62 + .1 = .81. The
                              // rings at the start are stacked .125 apart.
                              ring->SetLocalPosition({S * (1 - std::cos(angle)) / 2,
                                  .09f + (k < 2      ? float(k) * .125f
                                             : k > 4 ? 0
                                                     : std::sin(angle) * .62f + .1f),
                                  0});
                              // Flying rings tip over along the way: ring 3 is turned by -90.
                              ring->SetLocalEuler({0, 0, lies ? 0 : -part * 180});
                          }
                      }}}}}},
    {138, 68,
        {{270, {{-.6f, [](Object* g) { Put("Barrier", 0, 0, g); }},
                   {.6f,
                       [](Object* g) {
                           Put("Barrier", 0, 0, g)->Find("Cone")->SetLocalPosition({0, -.645f, 0});
                       }}}},
            {270, {{-.6f, [](Object* g) { Bucket("Yellow", 0, 0, g), Put("ObstacleSocket", 0, 0, g); }},
                      {.6f, [](Object* g) { Put("Obstacle", 0, 0, g); }}}}}},
    {130, 64,
        {{540,
            {{-1.9f,
                 [](Object* g) {
                     Put("Bricks", 0, 0, g), Put("Bricks", S, 0, g);
                     Move(Put("Pin", .43f, 0, g), {0, .14f, 0})->SetLocalScale({1.06f, 1, 1});
                 }},
                {1, [](Object* g) { Put("Bricks", 0, 0, g); }},
                {2.2f, [](Object* g) { Put("Bricks", 0, 0, g)->GetInChildren<MeshRenderer>()->SetWeight(0, 100); }}}}}},
    {124, 58,
        {{135, {{0, [](Object* g) { Put("PaintedSlot", 0, 0, g); }}}},
            {135, {{0, [](Object* g) { Put("TemporarySlot", 0, 0, g); }}}},
            {270, {{-.6f, [](Object* g) { Put("AddSlotButton", 0, 0, g); }},
                      {.6f,
                          [](Object* g) {
                              Object* button = Put("AddSlotButton", 0, 0, g);
                              // The same button in its second state, with the count in place of
                              // the price.
                              button->Find("Price")->SetActive(false), button->Find("Count")->SetActive(true);
                          }}}}}},
};
// Pixels, and pixels a unit. The rows add up to 1948, so with the 8 at the top they end at 1956,
// inside the sheet. A new row needs a greater height here.
static constexpr float secondHeight = 1962, secondUnit = 78;

static void MoreElements() {
    Object::Create("Ground")->AddComponent<Ground>();
    // Runs down the sheet in pixels, after a small margin at the top.
    float y = 8;
    for (const Row& row : secondSheet) {
        float x = 0;
        for (const Items& items : row.items) {
            for (const Part& part : items.parts)
                part.make(Group((x + items.width / 2 - 270) / secondUnit + part.offset * S,
                    (y + row.middle - secondHeight / 2) / secondUnit / std::sin(50 * Pi / 180)));
            x += items.width;
        }
        y += row.height;
    }
    // Trails show only behind something that moves, so the parents of the trails are collected
    // here to be sent on a short flight.
    std::vector<Object*> orbs;
    for (Particles* particles : FindAll<Particles>())
        if (particles->object->name == "Trail") orbs.push_back(particles->object->Parent());
    // The first step throws each orb off by the full way, and the 30 that follow bring it back by
    // a thirtieth each. A frame runs after each step, about half a second in all, so the trail is
    // drawn when the picture is taken.
    for (int step = 30; step >= 0; --step) {    // both arrive where they were put
        for (size_t k = 0; k < orbs.size(); ++k)
            Move(orbs[k], Vector3(k ? -1.0f : 1.0f, 0, -1.2f) * (step == 30 ? 1.0f : -1.0f / 30));
        Run::Current()->Frame(.016f);
    }
}

// ---- effects at six moments, one after the other

static const char* const effects[] = {"HiddenUnlock", "BoxingBoxParticle", "StarExplosion", "ConfettiBlastRainbow",
    "carrier_particle", "tunnel_particle", "PinParticle", "BombParticle", "CrateParticle", "IceParticle",
    "DecreaseCurtainCount", "CurtainParticle", "ChainParticle", "Particle_ChainExplode"};
static constexpr float effectsHeight = 14 * 150, effectsUnit = 77;

// All effects are in one picture, so they are started at different times: the right column first,
// to be 1.2 seconds old in the end, and the left one last, to be .05 old.
static void Effects() {
    Object::Create("Ground")->AddComponent<Ground>();
    const float moments[] = {1.2f, .8f, .5f, .3f, .15f, .05f};
    float passed = 0;
    for (int column = 5; column >= 0; --column) {
        // The time between two columns is the difference of their ages: after column 5 come 1.2 -
        // .8 = .4 seconds, then column 4 starts.
        const float wait = column == 5 ? 0 : moments[5 - column - 1] - moments[5 - column];
        // Half a step of slack keeps rounding from adding or losing a frame: .4 seconds are 40
        // frames.
        for (passed = 0; passed + .005f < wait; passed += .01f) Run::Current()->Frame(.01f);
        for (int row = 0; row < 14; ++row)
            if (const auto* effect = LoadAsset<Template>(std::string("particles/") + effects[row]))
                effect->Create()->SetPosition({(float(column) * 180 + 90 - 540) / effectsUnit, .4f,
                    -(float(row) * 150 + 95 - effectsHeight / 2) / effectsUnit / std::sin(50 * Pi / 180)});
    }
    // Brings the youngest column to its age; the others reach theirs at the same time.
    for (passed = 0; passed + .005f < moments[5]; passed += .01f) Run::Current()->Frame(.01f);
}

int main(int count, char** words) {
    // Stays empty unless both words are given, so words[2] is read below only when it exists.
    const std::string what = count > 2 ? words[1] : "";
    // Size is half the picture's height in units; x and z are the point on the ground that the
    // camera looks at.
    struct Picture {
        const char* name;
        int width, height;
        float size, x, z;
        void (*make)();
    };
    // For the sheets, size is half the height in pixels divided by the pixels a unit, such as 480
    // / 94. It has to change together with the unit in the function that lays out the sheet, or
    // things miss their places.
    static const Picture pictures[] = {{"board", 540, 960, 6.2f, 0, -2.09f, &Board},
        {"close", 720, 720, 2.1f, -.95f, -3.5f, &Board}, {"colors", 540, 960, 6, 0, 0, &Colors},
        {"elements", 540, 960, 480 / 94.0f, 0, 0, &Elements},
        {"elements2", 540, int(secondHeight), secondHeight / 2 / secondUnit, 0, 0, &MoreElements},
        {"effects", 1080, int(effectsHeight), effectsHeight / 2 / effectsUnit, 0, 0, &Effects}};
    for (const Picture& picture : pictures) {
        if (what != picture.name) continue;
        // Made before the camera and the objects, which live in it, and it lasts until the picture
        // is saved.
        Run run({.firstScene = "", .isHeadless = true});
        Display::SetSize(picture.width, picture.height);
        MakeCamera(picture.size, picture.x, picture.z);
        picture.make();
        Photograph();                           // paints the shadows of still things
        // Read after the first photograph, so the printed number covers only the one that goes to
        // the file.
        const int before = Gpu::Get().drawCalls;
        const bool isGood = Photograph(words[2]);
        std::printf("%d drawing calls\n", Gpu::Get().drawCalls - before);
        return isGood ? 0 : 1;
    }
    // Reached when a word is missing or no picture has that name.
    std::fputs("Use: zubrik_look board|close|colors|elements|elements2|effects FILE.png\n", stderr);
    return 1;
}
