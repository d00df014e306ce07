// Photographs the toys of the live events (gifts, coin tubs, lids, balls, the gate) in the game's own light.
// tools/make_sprites.py builds and runs it. Use: zubrik_toys FOLDER
#include "engine/render/Mesh.h"
#include "engine/render/MeshBuilder.h"
#include "engine/render/Painter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <glm/geometric.hpp>
#include <glm/gtc/matrix_transform.hpp>

using namespace shapes;

// Builds toys out of simple solids, draws them off screen and saves them as PNG pictures with a
// transparent background. The main function stores the target folder first, because the saving
// step reads it from a static, then runs five groups of pictures in turn. A group shapes its
// meshes, dresses them in materials and hands them over with a camera and optional shadows.
// Pictures meant to lie over one another share a camera and size, so their parts line up. One
// shared painter serves the pictures one after another, and a drawing or saving failure ends the
// program with code 1.
static Painter painter;
static std::string folder;

static const Material Blue(0x1a78ff, 0x0a3fc8, 1, 0x86beff), Yellow(0xffe008, 0xf5a200, 1, 0xfff8a8),
    White(0xf8f9fd, 0xbac8e3, 1, 0xffffff), Orange(0xfb6f05, 0xc93a06, 1, 0xffb87a),
    SeaGreen(0x1cb0a0, 0x08747f, 1, 0x8eeadc), Gold(0xffc326, 0xe58a00, 1, 0xfff3b0);

// The name becomes the end of a file name, so renaming an entry renames its ball and box pictures.
static const struct {
    const char* name;
    int color, shade, light;
} Colors[] = {{"blue", 0x1a78ff, 0x0a3fc8, 0x86beff}, {"red", 0xfa2e45, 0xb60a40, 0xff9d98},
    {"green", 0x2db85f, 0x06825a, 0x96eb9e}, {"yellow", 0xffe008, 0xf5a200, 0xfff8a8},
    {"purple", 0x8010e6, 0x4c08aa, 0xc893ff}, {"pink", 0xff84ae, 0xe04486, 0xffc9dc},
    {"lime", 0xc2fc7c, 0x74cc3c, 0xf0ffc8}, {"orange", 0xfb6f05, 0xc93a06, 0xffb87a},
    {"seagreen", 0x1cb0a0, 0x08747f, 0x8eeadc}, {"lightblue", 0x36b9f6, 0x127fd6, 0xaee8ff}};

// A camera in front of the toy that looks down on it. view: half the height seen; distance > 0 makes it a near one.
static Matrix Camera(float aspect, float pitchDegrees, float middle, float view, float distance = 0) {
    // Without a distance the projection is parallel, so 20 does not change the size of the toy; it
    // just keeps the toy between the clip planes at .1 and 60.
    const float pitch = pitchDegrees * Pi / 180, away = distance > 0 ? distance : 20;
    // The eye circles the point at height middle. With pitch 30, middle .42 and distance 5.1 it
    // stands at height 2.55 + .42 = 2.97 and z = -4.42.
    const Vector3 eye(0, std::sin(pitch) * away + middle, -std::cos(pitch) * away);
    // Here x grows to the right while z grows away from the camera. The right-handed glm::lookAt
    // would put minus x on the right for this direction and mirror the picture.
    const Vector3 right(1, 0, 0), forward(0, -std::sin(pitch), std::cos(pitch)),
        up(0, std::cos(pitch), std::sin(pitch));
    Matrix look(1);
    // glm stores columns first, so look[k][0] fills the first row. The three rows become right, up
    // and backward.
    for (int k = 0; k < 3; ++k) {
        look[k][0] = right[k];
        look[k][1] = up[k];
        look[k][2] = -forward[k];
    }
    // The last column moves the eye to the origin. Its third entry is positive because the third
    // row holds minus forward.
    look[3] = Vector4(-glm::dot(right, eye), -glm::dot(up, eye), glm::dot(forward, eye), 1);
    // view changes its meaning with distance: for the near camera it is the full vertical angle in
    // degrees, as the 24 in Gifts, and for the parallel one half the height in units, as the .711
    // in Boxes.
    return (distance > 0 ? glm::perspective(view * Pi / 180, aspect, .5f, 60.0f)
                         : glm::ortho(-view * aspect, view * aspect, -view, view, .1f, 60.0f)) *
           look;
}

// x and z are in the coordinates in which the parts of the toy are placed; Photograph flips the
// sign of z for the painter. One half serves both directions, so the footprint is as deep as it is
// wide.
struct Spot {
    float x, z, half, radius, height;
};

// Draws at three times the size and mixes down; what comes out has straight alpha.
static void Photograph(const std::string& name, int width, int height, const Matrix& camera, const MeshBuilder& toy,
    const std::vector<Spot>& shadows = {}) {
    constexpr int Fine = 3;
    const Mesh mesh(toy);
    RenderTexture photo(width * Fine, height * Fine);
    // The order matters: mesh and shadows are handed to the painter first, and its End comes
    // between Begin and End of the Gpu, after the clear, so that the drawing lands in photo.
    painter.Begin(camera);
    painter.Draw(mesh, Matrix(1));
    for (const Spot& spot : shadows)
        painter.DrawShadow({.position = {spot.x, .004f, -spot.z},
            .half = {spot.half, spot.half},
            .radius = spot.radius,
            .height = spot.height});
    if (!Gpu::Get().Begin(photo)) std::exit(1);  // it has said why
    // Zero alpha as well as zero colour, so that uncovered samples add nothing to the sums below.
    Gpu::Get().Clear({0, 0, 0, 0});
    painter.End();
    Gpu::Get().End();

    const Pixels fine = photo.Read();
    Pixels picture{width, height, {}};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            int sum[4] = {};
            // k walks the 3 by 3 block of samples under one pixel, k / 3 being the row and k % 3
            // the column. For x = 10, y = 4 and k = 5 that is the fine pixel in column 32, row 13.
            for (int k = 0; k < Fine * Fine; ++k)
                for (int c = 0; c < 4; ++c)
                    sum[c] +=
                        fine.rgba[(size_t(y * Fine + k / Fine) * size_t(fine.width) + size_t(x * Fine + k % Fine)) * 4 +
                                  size_t(c)];
            // The samples count as already multiplied by alpha, so dividing by the alpha sum
            // restores the full colour at soft edges. Three opaque samples of nine with red 200
            // give 600 * 255 / 765 = 200, and the alpha below becomes 765 / 9 = 85. A fully clear
            // pixel would divide by zero and gets 0 instead.
            for (int c = 0; c < 3; ++c)
                picture.rgba.push_back(uint8_t(sum[3] ? std::min(255, (sum[c] * 255 + sum[3] / 2) / sum[3]) : 0));
            picture.rgba.push_back(uint8_t((sum[3] + Fine * Fine / 2) / (Fine * Fine)));
        }
    if (!SavePicture(folder + "/" + name + ".png", picture)) std::exit(1);
}

// Takes the part by value, so the caller's mesh stays undressed; Boxes relies on this to paint one
// lid in many colours.
static MeshBuilder Worn(MeshBuilder part, const Material& material) { return part.Wear(material); }

// The first two numbers of a profile point are the inset from the half size .475 and the height.
// The profile climbs the outside to the rim at .60, turns inwards and goes down the inner wall to
// a floor at .09. GiftTub's ribbons and the fillings in Gifts and Kits are fitted to these
// numbers.
static MeshBuilder Tub(const Material& material) {
    return Worn(Loft(.475f, .475f, .21f,
                    {{.075f, 0, 0, .62f}, {.045f, .10f, .05f, .9f}, {.022f, .47f, .02f}, {0, .485f, .02f, 1, Tone(.72)},
                        {0, .60f, .035f, 1, Tone(.72)}, {.085f, .60f, .035f, 1, Tone(.72)},
                        {.095f, .46f, .02f, .86f, Tone(.42)}, {.11f, .09f, .05f, .50f, Tone(.30)},
                        {.30f, .09f, 0, .50f, Tone(.30)}},
                    {.steps = 7, .cap = true}),
        material);
}

// ---- the gift: a tub with ribbons and a bow

// Four ribbons, each following a line of (distance from the middle, height).
static MeshBuilder Ribbons(const Contour& line, float width) {
    MeshBuilder ribbon;
    for (size_t k = 0; k < line.size(); ++k) {
        // The direction at a point comes from its two neighbours, or from the point itself and one
        // neighbour at the ends. out is that direction turned by a quarter: a line going up gives
        // outwards, and one going inwards gives up. So the line must run from the foot to the top,
        // or the ribbon would sink into the toy. Neighbours that coincide would leave normalize
        // without a direction.
        const Vector2 along = glm::normalize(line[std::min(k + 1, line.size() - 1)] - line[k > 0 ? k - 1 : 0]),
                      out(along.y, -along.x);
        // The edges stand .014 off the surface and the middle .018, which gives the ribbon a
        // slight crown.
        const Vector2 foot = line[k], top = foot + out * .014f, middle = top + out * .004f;
        const float half = width / 2;
        ribbon.Add({-half, foot.y, foot.x}, {-1, 0, 0}, Tone(.35), .9f);
        ribbon.Add({-half, top.y, top.x}, glm::normalize(Vector3(-.5f, out.y, out.x)));
        ribbon.Add({-half + .02f, middle.y, middle.x}, {0, out.y, out.x});
        ribbon.Add({half - .02f, middle.y, middle.x}, {0, out.y, out.x});
        ribbon.Add({half, top.y, top.x}, glm::normalize(Vector3(.5f, out.y, out.x)));
        ribbon.Add({half, foot.y, foot.x}, {1, 0, 0}, Tone(.35), .9f);
        const int now = int(k) * 6;
        // Joins the six vertices of this point to the six before them by five quads; the first
        // point has none before it. For k = 2 the first quad takes vertices 6, 7, 13 and 12, so
        // the number and order of the Add calls above must match the 6.
        for (int j = 0; k > 0 && j < 5; ++j) ribbon.Quad(now - 6 + j, now - 5 + j, now + j + 1, now + j);
    }
    MeshBuilder all;
    for (int side = 0; side < 4; ++side) all.Add(ribbon, TurnY(float(side) * Pi / 2));
    return all;
}

static MeshBuilder Bow() {
    MeshBuilder bow;
    for (const float side : {-1.0f, 1.0f}) {
        Points loop;
        for (int k = 0; k <= 22; ++k) {
            // out goes from 0 through 1 back to 0, so a loop starts and ends beside the knot at x
            // = .02 and reaches x = .326 halfway, at k = 11.
            const float angle = float(k) / 22 * 2 * Pi - Pi, out = (1 + std::cos(angle)) / 2;
            loop.push_back({side * (.02f + .306f * out),
                .02f + .1215f * std::sin(angle) * (1.15f - .35f * std::cos(angle)) + .11f * out, 0});
        }
        // Stretching z by 3.1 turns the round tube into a wide band. Its open ends are hidden by
        // the knot added below.
        bow.Add(Tube(loop, .028f, {.roundEnds = false}), At(0, 0, 0, 0, 0, 0, Vector3(1, 1, 3.1f)));
    }
    return bow.Add(Ball(.075f, Tone(.6), 18, 12), At(0, .055f, 0, 0, 0, 0, Vector3(1.15f, .95f, 1.25f)));
}

static MeshBuilder GiftTub() {
    MeshBuilder tub = Tub(Blue);
    // The line follows the outside of Tub at a gap of .002: the foot is at .475 - .075 = .40 and
    // the ribbon at .402. A change to that profile needs the same change here.
    return tub.Add(
        Worn(Ribbons({{.402f, 0}, {.432f, .1f}, {.455f, .47f}, {.477f, .485f}, {.477f, .597f}}, .17f), Gold));
}

static MeshBuilder GiftLid() {
    MeshBuilder lid = Worn(Loft(.49f, .49f, .225f,
                               {{.02f, -.085f, 0, .8f}, {0, -.07f, .02f, .9f}, {0, .05f, .055f}, {.085f, .085f, .05f},
                                   {.3f, .092f, .1f}, {.47f, .094f}},
                               {.steps = 8, .cap = true, .filletSteps = 5}),
        Blue);
    // This line follows the lid in the same way, up the side at .49 + .002, over the rounded edge
    // and on to the middle, where the four ribbons meet under the bow.
    lid.Add(Worn(Ribbons({{.478f, -.08f}, {.492f, -.06f}, {.492f, .04f}, {.474f, .074f}, {.44f, .087f}, {.3f, .094f},
                             {0, .096f}},
                     .17f),
        Gold));
    lid.Add(Worn(Bow(), Gold), 0, .09f, 0);
    // Lifts the lid from its own origin onto the tub. Its lower edge at -.085 comes to .589, a
    // little below the rim at .60, so no gap shows. Boxes uses the same .674.
    return MeshBuilder().Add(lid, 0, .674f, 0);
}

static void Gifts() {
    // One camera for the three pictures, so that tub and lid can be laid over each other and match
    // the whole gift.
    const Matrix camera = Camera(1, 30, .42f, 24, 5.1f);
    Photograph("gift", 1200, 1200, camera, GiftTub().Add(GiftLid()), {{0, 0, .46f, .2f, .72f}});
    // A glowing filling for the open tub. Its half size .38 fits the inner wall, and its top at
    // .44 stays below the rim.
    MeshBuilder light = Loft(.38f, .38f, .1f, {{0, .40f}, {0, .44f, .03f}, {.05f, .44f}}, {.cap = true});
    Photograph("gift-tub", 1200, 1200, camera, GiftTub().Add(light.Wear(Material(0xfff2b8, 0xffd95e, 0))),
        {{0, 0, .46f, .2f, .62f}});
    Photograph("gift-lid", 1200, 1200, camera, GiftLid());
}

// ---- tubs full of coins, in three metals

static MeshBuilder Coin() {
    // The profile rises to a rim at .03 and steps down to a face at .018. The underside is at
    // -.035, which is why a coin lying flat on the ground is placed at y = .035.
    MeshBuilder coin = Loft(.2f, .2f, .2f,
        {{.01f, -.035f, 0, .75f}, {0, -.02f, .012f, .9f}, {0, .03f, .016f}, {.04f, .03f, .008f},
            {.05f, .018f, .006f, .8f}, {.06f, .018f, 0, .95f}},
        {.steps = 9, .cap = true});
    Contour star;
    for (int k = 0; k < 10; ++k) {
        // Ten corners alternate between the radii .108 and .058. Starting at a quarter turn puts
        // the first tip at (0, .108).
        const float angle = float(k) / 10 * 2 * Pi + Pi / 2, radius = k % 2 ? .058f : .108f;
        star.push_back({std::cos(angle) * radius, std::sin(angle) * radius});
    }
    coin.Add(Plate(star, .026f, .012f, Tone(.95)), 0, .014f, 0);
    return coin.Wear(Material(0xffbe1a, 0xe07f00, 1, 0xfff0a0));
}

static void Kits() {
    using Places = std::vector<std::array<float, 6>>;           // position, then turns about x, y, z
    const Places few{{-.22f, .53f, .2f, .3f, .3f, .1f}, {.06f, .53f, .24f, .35f, 1.1f, 0},
        {.26f, .53f, .14f, .25f, .2f, -.3f}, {-.25f, .54f, -.08f, .15f, .5f, .35f},
        {.22f, .55f, -.14f, .15f, .7f, -.3f}, {-.02f, .55f, -.2f, .1f, .3f, .1f}, {0, .6f, .04f, .4f, .2f, .05f}};
    const Places many{{-.24f, .56f, .22f, .35f, .3f, .1f}, {.04f, .56f, .25f, .4f, 1.1f, 0},
        {.26f, .56f, .2f, .3f, .2f, -.3f}, {-.27f, .58f, -.02f, .2f, .5f, .4f}, {.27f, .6f, -.05f, .2f, .7f, -.4f},
        {-.17f, .64f, -.24f, .2f, .3f, .3f}, {.14f, .66f, -.22f, .3f, .9f, -.2f}, {0, .64f, .08f, .55f, .2f, .05f},
        {-.17f, .7f, -.02f, .5f, .1f, .25f}, {.18f, .71f, 0, .55f, .6f, -.2f}, {.01f, .8f, -.12f, .7f, .4f, .08f}};
    // The first three coins heap up on top of those in many; the last three lie beside the tub,
    // one of them partly on its neighbour and therefore at .1.
    const Places besides{{-.1f, .86f, -.02f, .8f, .2f, .3f}, {.17f, .84f, -.14f, .6f, .8f, -.3f},
        {.02f, .97f, -.1f, .9f, .5f, .1f}, {-.72f, .035f, .3f, 0, .4f, 0}, {-.62f, .1f, .46f, .05f, 1.2f, .08f},
        {.7f, .035f, .4f, 0, .8f, 0}};
    const Places one{{-.72f, .035f, .34f, 0, .4f, 0}};
    const auto kit = [](const char* name, const Material& metal, const std::vector<Places>& coins) {
        MeshBuilder toy = Tub(metal);
        // A gold filling up to .46, just under the lowest coins at .53, so that a few coins make
        // the tub look full.
        toy.Add(Worn(Loft(.37f, .37f, .1f, {{0, .36f}, {0, .46f, .04f}, {.05f, .46f}}, {.cap = true}),
            Material(0xf0a010, -1, 0)));
        std::vector<Spot> shadows{{0, 0, .46f, .2f, .62f}};
        for (const Places& places : coins)
            for (const auto& [x, y, z, turnX, turnY, turnZ] : places) {
                toy.Add(Coin(), At(x, y, z, turnX, turnY, turnZ));
                // Height tells the coins on the ground from those in the tub, which start at .53.
                // A coin in the tub gets no shadow of its own on the ground.
                if (y < .2f) shadows.push_back({x, z, .19f, .19f, .08f});
            }
        // The aspect must equal width / height, here 880 / 720 = 11 / 9, or the toy comes out
        // stretched. The other pictures keep the same rule.
        Photograph(name, 880, 720, Camera(11 / 9.0f, 37, .36f, 24, 4.6f), toy, shadows);
    };
    kit("kit-bronze", Material(0xd38a58, 0x97502f, 1, 0xffdcb8), {few});
    kit("kit-silver", Material(0xc3cfe8, 0x7f8fb8, 1, 0xffffff), {many, one});
    kit("kit-gold", Material(0xffc326, 0xe08a00, 1, 0xfff3b0), {many, besides});
}

// ---- what the ball people stand on, and they themselves

static void LidsAndBalls() {
    const auto lid = [](const char* name, const Material& material) {
        Photograph(name, 720, 540, Camera(4 / 3.0f, 40, 0, .62f),
            Worn(Loft(.49f, .49f, .225f,
                     {{.05f, -.12f, 0, .6f}, {0, -.07f, .03f, .9f}, {0, .04f, .06f}, {.085f, .075f, .05f},
                         {.12f, .075f, .012f, .86f}, {.14f, .06f, .012f, .86f}, {.4f, .064f}},
                     {.steps = 9, .cap = true, .filletSteps = 5}),
                material));
    };
    lid("step-white", White);
    lid("step-orange", Orange);
    lid("step-yellow", Yellow);

    // The button is built in three parts: an outer ring, a dark floor that begins where the ring
    // ends at .49 - .09 = .40, and a yellow knob of half size .33, which leaves a dark gap of .07
    // around it.
    MeshBuilder button =
        Worn(Loft(.49f, .49f, .22f, {{0, 0, 0, .8f}, {0, .075f, .03f}, {.07f, .075f, .03f}, {.09f, .02f, 0, .7f}},
                 {.steps = 7}),
            Material(0xfff9ef, 0xbdb3d6, .25f));
    button.Add(
        Worn(Loft(.40f, .40f, .13f, {{0, .02f, 0, .62f}, {.10f, .02f, 0, .9f}, {.2f, .02f}}, {.steps = 7, .cap = true}),
            Material(0x8c9cc4, -1, 0)));
    button.Add(Worn(Loft(.33f, .33f, .33f, {{0, .02f, 0, .55f}, {0, .16f, .06f}, {.09f, .215f, .1f}, {.3f, .235f}},
                        {.steps = 12, .cap = true, .filletSteps = 6}),
        Yellow));
    Photograph("push-button", 390, 330, Camera(13 / 11.0f, 40, .06f, .72f), button, {{0, 0, .49f, .22f, .08f}});

    // The radius is .5, so lifting the ball by .5 rests it on height 0 and centres it in the view.
    // Half the view is .56, which leaves a margin of .06.
    for (const auto& [name, color, shade, light] : Colors)
        Photograph(std::string("ball-") + name, 256, 256, Camera(1, 25, .5f, .56f),
            MeshBuilder().Add(Worn(Ball(.5f, {}, 48, 36), Material(color, shade, .8f, light)), 0, .5f, 0));
}

// ---- the boxes of the daily bonus, as they stand on the board: tub and lid lie over one another

static void Boxes() {
    const Matrix camera = Camera(1, 50, .33f, .711f);
    MeshBuilder lid;
    // Fetched once and left undressed; the loop paints a copy of it for each colour.
    AddNamedMesh("lid", lid);
    for (const auto& [name, color, shade, light] : Colors) {
        // Nine of the ten colours remain, which makes eighteen pictures.
        if (std::string_view(name) == "seagreen") continue;
        const Material paint(color, shade, 1, light);
        Photograph(std::string("box-") + name, 256, 256, camera, Tub(paint), {{0, 0, .46f, .2f, .45f}});
        Photograph(std::string("box-lid-") + name, 256, 256, camera, MeshBuilder().Add(Worn(lid, paint), 0, .674f, 0));
    }
}

// ---- the gate of the journey: four pictures that lie over one another

static void Gate() {
    // The posts run .13 outside the doors. With a tube radius of .15 they reach in to .72, so they
    // overlap the door edges at .74 by .02.
    const float half = .74f, straight = 1.2f, post = half + .13f;
    // Fixes size and camera for the four pictures, so that arch, doors and plank fit when laid
    // over one another.
    const auto photograph = [](const char* name, const MeshBuilder& toy) {
        Photograph(name, 700, 777, Camera(1 / 1.11f, 14, 1.02f, 1.34f), toy);
    };

    Points arch{{-post, 0, 0}, {-post, straight * .35f, 0}, {-post, straight * .7f, 0}};
    // A flattened half circle from the left post to the right one. k = 0 gives (-.87, 1.2), k = 10
    // the top at (0, 1.95) and k = 20 gives (.87, 1.2).
    for (int k = 0; k <= 20; ++k) {
        const float angle = Pi - float(k) / 20 * Pi;
        arch.push_back({std::cos(angle) * post, straight + std::sin(angle) * post * .86f, 0});
    }
    arch.insert(arch.end(), {{post, straight * .7f, 0}, {post, straight * .35f, 0}, {post, 0, 0}});
    MeshBuilder frame;
    frame.Add(Worn(Tube(arch, .15f, {.sides = 18, .roundEnds = false}), Material(0xfff9ef, 0xbdb3d6, .35f)),
        At(0, 0, 0, 0, 0, 0, Vector3(1, 1, 1.1f)));
    for (const float side : {-1.0f, 1.0f})
        frame.Add(Worn(Box(.42f, .16f, .46f, .1f, .05f), SeaGreen), side * post, 0, 0);
    // The ball shrinks to a radius of .16 and sits on the top of the arch, with its centre .02
    // above the middle of the tube.
    frame.Add(Worn(Ball(.5f, {}, 32, 24), Yellow), At(0, straight + post * .86f + .02f, .1f, 0, 0, 0, .32f));
    photograph("gate-arch", frame);

    for (const float side : {-1.0f, 1.0f}) {
        // The outline keeps .006 from the middle, which leaves a slit of .012 between the closed
        // doors. At k = 12 the cosine reaches 0, so the .006 is added there by hand.
        Contour outline{{side * .006f, 0}, {side * half, 0}};
        for (int k = 0; k <= 12; ++k) {
            const float angle = float(k) / 12 * Pi / 2;
            outline.push_back(
                {side * (std::cos(angle) * half + (k == 12 ? .006f : 0)), -(straight + std::sin(angle) * half * .86f)});
        }
        // Mirroring turns the direction of the outline round. Reversing the right door's points
        // makes both doors run the same way, as the star on the coin does.
        if (side > 0) outline = Contour(outline.rbegin(), outline.rend());
        MeshBuilder door;
        // The outline is drawn lying down with heights as negative numbers; the quarter turn about
        // x stands it up with the heights positive.
        door.Add(Plate(outline, .1f, .03f), TurnX(Pi / 2));
        for (const auto& [x, y] : {std::pair(.5f, .36f), std::pair(.48f, 1.06f)})
            door.Add(
                Box(half * .62f, .04f, .42f, .09f, .02f, {.paint = Tone(.62)}), At(side * half * x, y, .1f, Pi / 2));
        // The door is dressed before the handle is added, so that the handle keeps its gold.
        door.Wear(SeaGreen);
        door.Add(Worn(Ball(.5f, {}, 24, 18), Gold), At(side * .11f, .98f, .16f, 0, 0, 0, .13f));
        photograph(side < 0 ? "gate-left" : "gate-right", door);
    }

    MeshBuilder plank;
    plank.Add(Worn(Box(1.62f, .2f, .1f, .05f, .03f), Material(0xd99a58, -1, .2f)), 0, .6f, .2f);
    // A bolt at either end, at .7, which is half the plank's height of .2 above its place at .6.
    for (const float side : {-1.0f, 1.0f})
        plank.Add(Worn(Ball(.5f, {}, 20, 14), Material(0x9fb0d8)), At(side * .68f, .7f, .26f, 0, 0, 0, .1f));
    photograph("gate-plank", plank);
}

int main(int count, char** words) {
    if (count < 2) return std::fputs("Use: zubrik_toys FOLDER\n", stderr), 1;
    // Must come before the first group, since Photograph builds its paths from it.
    folder = words[1];
    Gifts();
    Kits();
    LidsAndBalls();
    Boxes();
    Gate();
}
