/*
 * Draws particles without storing them: Play only records a round with its start, stop and seed,
 * and Draw works out anew which specks live now and what each looks like. Follow derives a speck
 * from its age and a BitChance made of seed and index, so the same moment gives the same picture.
 * OnLateFrame keeps the object's recent path, from which PlaceAt tells where a speck was born.
 * DrawSolid or DrawFlat then passes it to the Painter. Changing look therefore also changes specks
 * already in the air.
 */
#include "engine/render/Particles.h"

#include "engine/base/TypeTable.h"
#include "engine/render/Mesh.h"
#include "engine/render/Painter.h"
#include "engine/render/SceneDrawing.h"
#include "engine/scene/Time.h"

#include <algorithm>
#include <cmath>
#include <glm/gtc/matrix_transform.hpp>
#include <limits>

TYPE_TABLE(Particles, Component, FIELD(look), FIELD(color), FIELD(playsOnEnable), FIELD(unscaled), METHOD(Play),
    METHOD(Stop), METHOD(Restart), METHOD(Clear));
RECORD_TABLE(ParticleLook, FIELD(shape), FIELD(mesh), FIELD(materials), FIELD(delay), FIELD(burst), FIELD(rate),
    FIELD(duration), FIELD(loops), FIELD(life), FIELD(size), FIELD(speed), FIELD(spread), FIELD(area), FIELD(gravity),
    FIELD(drag), FIELD(turning), FIELD(tumbles), FIELD(lands), FIELD(endSize), FIELD(fadeFrom), FIELD(glow),
    FIELD(colors), FIELD(drift));

// The stop of a looping round. Adding a life to it leaves it infinite, so such a round stays alive
// and isn't erased until Stop sets a real time.
static constexpr double never = std::numeric_limits<double>::infinity();

namespace {
// Chance that depends only on which particle asks: the same moment always looks the same.
class BitChance {
public:
    // Negative indices, which bursts use, wrap to large unsigned numbers and so stay apart from
    // those of the steady stream.
    BitChance(uint32_t seed, int index) : state(seed ^ uint32_t(index) * 0x9e3779b9u) {
        state = (state ^ state >> 16) * 0x85ebca6bu;        // neighbours share nothing
        state = (state ^ state >> 13) * 0xc2b2ae35u;
        // The lowest bit keeps the state from being 0, at which Next would give 0 for ever.
        state = (state ^ state >> 16) | 1;
    }
    // Keeps the upper 24 bits, as many as a float holds exactly, so the result runs from 0 to just
    // below 1.
    float Next() {
        state ^= state << 13;
        state ^= state >> 17;
        state ^= state << 5;
        return float(state >> 8) / float(1 << 24);
    }
    float Between(Vector2 range) { return Lerp(range.x, range.y, Next()); }

private:
    uint32_t state;
};
}

// All times in plays and places come from this clock; switching unscaled while specks live would
// compare two different ones.
double Particles::Now() const { return unscaled ? Time::UnscaledNow() : Time::Now(); }

void Particles::OnEnable() {
    SceneDrawing::Add(this);
    if (playsOnEnable) Play();
}

void Particles::OnDisable() {
    SceneDrawing::Remove(this);
    Clear();
}

// The last round is enough, since Play adds none while it runs. A burst without delay stops as it
// starts, so Play can stack another at once.
bool Particles::IsPlaying() const { return !plays.empty() && Now() < plays.back().stop; }

bool Particles::IsAlive() const {
    return std::any_of(
        plays.begin(), plays.end(), [&](const Round& round) { return Now() < round.stop + double(look.life.y); });
}

void Particles::Play() {
    if ((look.burst <= 0 && look.rate <= 0) || IsPlaying()) return;
    const double now = Now();
    // Rounds whose last speck must be gone are dropped here, so repeated bursts don't pile up.
    std::erase_if(plays, [&](const Round& round) { return round.stop + double(look.life.y) < now; });
    if (plays.empty()) places.clear();          // else some still hang where it has been
    const Vector3 place = Position();
    // Milliseconds and hundredths of a unit: systems started together at different x or z look
    // different. Going through int64_t lets negative values wrap rather than be undefined.
    const auto seed = uint32_t(int64_t(now * 1000)) ^ uint32_t(int64_t(place.x * 100) * 73856093) ^
                      uint32_t(int64_t(place.z * 100) * 19349663);
    // At 5 s with a delay of .2 and a duration of 1, a rate runs from 5.2 to 6.2; a burst alone
    // has 5.2 for both, which Draw still accepts.
    plays.push_back({now + double(look.delay),
        look.loops ? never : now + double(look.delay + (look.rate > 0 ? look.duration : 0)), seed});
}

// Specks already born live on. Stopping within the delay puts stop before start, and Draw skips
// the round.
void Particles::Stop() {
    if (IsPlaying()) plays.back().stop = Now();
}

// A looping look counts one duration only, though it has no end.
float Particles::LongestLife() const {
    return look.delay + look.life.y + (look.rate > 0 || look.loops ? look.duration : 0);
}

void Particles::StopAll(Object* tree, bool clear) {
    for (Particles* particles : tree->GetAllInChildren<Particles>(true)) {
        particles->Stop();
        if (clear) particles->Clear();
    }
}
void Particles::RestartAll(Object* tree) {
    for (Particles* particles : tree->GetAllInChildren<Particles>(true)) particles->Restart();
}
float Particles::LongestLifeOf(const Object* tree) {
    float longest = 0;
    for (const Particles* particles : tree->GetAllInChildren<Particles>(true))
        longest = std::max(longest, particles->LongestLife());
    return longest;
}

// Remembers its way, so that particles can stay where they left it.
void Particles::OnLateFrame() {
    // Without a recorded path PlaceAt gives the present position, so looks that only burst move
    // along with the object.
    if (look.rate <= 0 || look.drift >= 1 || !IsAlive()) return;
    const Vector3 now = Position();
    const auto stoodAt = [&](size_t back) {
        return places.size() >= back && places[places.size() - back].position == now;
    };
    // Resting at A from 1 to 3 and being at B at 3.02 leaves (1, A), (3, A), (3.02, B). Without
    // the middle entry a speck born at 2 would appear halfway to B. Old entries go only once the
    // next one is older than the longest life, so one stays for PlaceAt to start from.
    if (stoodAt(1) && stoodAt(2)) places.back().time = Now();   // a rest is its first and its last moment
    else places.push_back({Now(), now});
    while (places.size() > 2 && places[1].time < Now() - double(look.life.y)) places.pop_front();
}

Vector3 Particles::PlaceAt(double time) const {
    const auto next = std::lower_bound(
        places.begin(), places.end(), time, [](const Place& place, double t) { return place.time < t; });
    if (next == places.end()) return places.empty() ? Position() : places.back().position;
    if (next == places.begin()) return next->position;
    const Place& before = *(next - 1);
    // The search leaves before.time < time <= next->time, so the divisor is above 0. It relies on
    // places being in order of time.
    return Lerp(before.position, next->position, float((time - before.time) / (next->time - before.time)));
}

// Crumb has to stay the last shape, or the sheet lacks a tile for those after it.
static constexpr int shapeCount = int(ParticleShape::Crumb) + 1, shapeSide = 64;  // of the sheet; pixels

// How much a shape covers of a point; x to the right and y downwards, from −1 to 1.
static float Cover(ParticleShape shape, float x, float y) {
    const float r = std::hypot(x, y), angle = std::atan2(x, -y);
    // Distances are negative inside. One pixel is 2 / 64, so cover falls from 1 to 0 over 1 / 28,
    // a little more than a pixel.
    const auto edge = [](float distance) { return Clamp01(.5f - distance * 28); };  // soft over a pixel or two
    switch (shape) {
        case ParticleShape::Dot: return edge(r - .92f);
        case ParticleShape::Soft:
            return r < .45f ? Lerp(1, .75f, r / .45f) : r < 1 ? .75f * (1 - (r - .45f) / .55f) : 0;
        case ParticleShape::Star: {  // from a tip (.9 from the middle) to the notch beside it (.42)
            // Folds the angle onto the nearest tip and mirrors it, so one straight edge serves for
            // all ten.
            const float beside = std::abs(std::remainder(angle, 2 * Pi / 5)), notch = Pi / 5;
            const Vector2 point(r * std::cos(beside), r * std::sin(beside)),
                along = Vector2(std::cos(notch), std::sin(notch)) * .42f - Vector2(.9f, 0);
            // The cross product over the edge's length is the distance from that edge, negative
            // towards the middle; taking off .05 makes the star a little fatter.
            return edge((along.y * (point.x - .9f) - along.x * point.y) / glm::length(along) - .05f);
        }
        case ParticleShape::Square: return edge(std::max(std::abs(x), std::abs(y)) - .9f);
        case ParticleShape::Streak:
            return std::pow(std::max(0.0f, 1 - std::abs(x)), 2.0f) * std::max(0.0f, 1 - std::abs(y) * 6);
        case ParticleShape::Ring: return edge(std::abs(r - .78f) - .12f);
        case ParticleShape::Crumb: return edge(r - .72f - .12f * std::sin(angle * 3 + 1) - .08f * std::cos(angle * 5));
    }
    return 0;
}

// All shapes side by side in one small texture, so that all particles of the scene draw in one go.
static const Texture& ParticleSheet() {
    static const Texture& sheet = *new Texture([] {
        constexpr int side = shapeSide, width = side * shapeCount;
        // All white; only alpha is written below, so blending between pixels brings no dark fringe
        // into the tint.
        Pixels pixels{width, side, std::vector<uint8_t>(size_t(width) * side * 4, 255)};
        for (int row = 0; row < side; ++row)
            for (int column = 0; column < width; ++column) {
                const float x = (float(column % side) + .5f) / side * 2 - 1, y = (float(row) + .5f) / side * 2 - 1;
                pixels.rgba[size_t(row * width + column) * 4 + 3] =
                    uint8_t(Clamp01(Cover(ParticleShape(column / side), x, y)) * 255 + .5f);
            }
        return pixels;
    }());
    return sheet;
}

// What one of them is like at one moment.
namespace {
struct Speck {
    Vector3 place;  // from where it began; in the world once it is drawn
    float size, turn, flat;  // flat: seen from its side at 0
    Vector3 axis;  // that a solid one turns about
    Color tint;
    float chance;  // for whoever draws it
};
}

// Fills the whole speck, or returns false and leaves it untouched. The order of the chance calls
// is part of the look: a new one in between changes every value after it.
static bool Follow(const ParticleLook& look, BitChance chance, float age, Speck& speck) {
    const float life = chance.Between(look.life), part = age / life;
    if (age < 0 || part >= 1) return false;
    // Straight up, leaning away by up to the spread, evenly over the directions.
    const float cosine = Lerp(1, std::cos(look.spread * Pi / 180), chance.Next()),
                sine = std::sqrt(std::max(0.0f, 1 - cosine * cosine));
    const float around = chance.Next() * 2 * Pi, speed = chance.Between(look.speed);
    const Vector3 velocity = Vector3(std::cos(around) * sine, cosine, std::sin(around) * sine) * speed;
    // The way covered at a speed that drag wears down: with drag 2 and age 1 it is (1 - .135) / 2
    // = .43 instead of 1. The lower limit avoids dividing by 0 and comes close to plain age.
    // Gravity below uses the same solution.
    const float drag = std::max(look.drag, .001f), slowed = (1 - std::exp(-drag * age)) / drag;
    const Vector3 start = look.area * Vector3(chance.Next() * 2 - 1, chance.Next() * 2 - 1, chance.Next() * 2 - 1);
    speck.place = start + velocity * slowed - Vector3(0, look.gravity * (age - slowed) / drag, 0);
    // The cube holds the change back: at half its life only an eighth of it has happened.
    speck.size = chance.Between(look.size) * Lerp(1, look.endSize, part * part * part);
    speck.turn = (chance.Next() * 360 + chance.Between(look.turning) * slowed) * Pi / 180;
    speck.flat = look.tumbles ? std::cos(speck.turn * 1.7f + chance.Next() * 6) : 1;
    // y is at least .1, so there is always a length to normalise.
    speck.axis = glm::normalize(Vector3(chance.Next() - .5f, chance.Next() * .4f + .1f, chance.Next() - .5f));
    Color tint = look.colors.empty()
                     ? Color()
                     : look.colors[size_t(chance.Next() * float(look.colors.size())) % look.colors.size()];
    const float light = look.tumbles ? .82f + .18f * std::abs(speck.flat) : 1;
    // With fadeFrom .5, three quarters through its life a speck shows .25 / .5 = half its alpha.
    // From 1 on there is no fading, nor a division by 0.
    const float seen = look.fadeFrom < 1 ? Clamp01((1 - part) / (1 - look.fadeFrom)) : 1;
    speck.tint = {tint.r * light, tint.g * light, tint.b * light, tint.a * seen};
    speck.chance = chance.Next();
    return true;
}

namespace {
struct Eye {
    Vector3 right, up, toward;                  // toward: from what it sees
};
}

static void DrawSolid(Painter& painter, const Eye& eye, const ParticleLook& look, const Speck& speck) {
    Vector3 place = speck.place;
    if (look.lands) place.y = std::max(place.y, look.mesh->GetShape().bounds.max.y * speck.size * .5f);
    const size_t count = look.materials.size();
    // A null material leaves the mesh's own. The look points at this local variable, so Draw can
    // use that pointer only during the call.
    const Material* material = count ? look.materials[size_t(speck.chance * float(count)) % count] : nullptr;
    // Its top to the eye.
    const Matrix facing(Vector4(eye.right, 0), Vector4(eye.toward, 0), Vector4(eye.up, 0), Vector4(0, 0, 0, 1));
    const Matrix turn = look.tumbles ? glm::rotate(Matrix(1), speck.turn, speck.axis)
                                     : facing * glm::rotate(Matrix(1), speck.turn, Vector3(0, 1, 0));
    const Matrix where = glm::scale(glm::translate(Matrix(1), place) * turn, Vector3(speck.size));
    painter.Draw(*look.mesh, where, {.materials = &material, .materialCount = 1, .alpha = speck.tint.a});
}

static void DrawFlat(Painter& painter, const Eye& eye, const ParticleLook& look, const Speck& speck) {
    constexpr int order = 20;                   // over pictures and trails
    const float half = speck.size / 2;
    Vector3 place = speck.place;
    if (look.lands) place.y = std::max(place.y, half);
    place += eye.toward * half;                 // a toy that it lights up doesn't cut it
    // How far the lower edge of an unturned quad lies under the ground. With half .1, up.y .6 and
    // height .02 it is .04; with toward.y .8 the quad moves .05 to the eye and so rises by .04.
    // The limit of .2 keeps a level view from pushing it far.
    const float sunk = half * std::abs(eye.up.y) - place.y;
    place += eye.toward * std::max(0.0f, sunk / std::max(eye.toward.y, .2f));   // nor does the ground
    const Vector3 x = (eye.right * std::cos(speck.turn) + eye.up * std::sin(speck.turn)) * half,
                  y = (eye.up * std::cos(speck.turn) - eye.right * std::sin(speck.turn)) * (half * speck.flat);
    // Half a texel off each side keeps filtering from reaching the neighbouring shape.
    const float left = float(look.shape) / shapeCount, inset = .5f / (shapeSide * shapeCount);
    painter.DrawPicture(ParticleSheet(),
        {{place - x + y, place + x + y, place + x - y, place - x - y},
            {left + inset, 0, left + 1.0f / shapeCount - inset, 1}, speck.tint, look.glow},
        order);
}

void Particles::Draw(Painter& painter, Vector3 right, Vector3 up) const {
    if (plays.empty()) return;
    const double now = Now(), longest = double(look.life.y), rate = double(look.rate);
    const Vector3 scale = object->Scale();
    const Quaternion turned = object->Rotation();
    const float grown = (scale.x + scale.y + scale.z) / 3;
    const Eye eye{right, up, glm::cross(up, right)};

    const auto draw = [&](const Round& round, int index, double birth) {
        Speck speck;
        if (!Follow(look, BitChance(round.seed, index), float(now - birth), speck)) return;
        // Drift slides the birthplace towards where the object is now. The offset turns and grows
        // with the object as it is at this moment, not as it was at birth.
        speck.place = Lerp(PlaceAt(birth), Position(), look.drift) + turned * speck.place * grown;
        speck.size *= grown;
        speck.tint = {speck.tint.r * color.r, speck.tint.g * color.g, speck.tint.b * color.b, speck.tint.a * color.a};
        if (look.mesh) DrawSolid(painter, eye, look, speck);
        else DrawFlat(painter, eye, look, speck);
    };
    for (const Round& round : plays) {
        const double end = std::min(round.stop, now);
        if (end < round.start) continue;
        const auto roundsUntil = [&](double time) {
            return look.loops && look.duration > 0 ? std::max(0, int((time - round.start) / double(look.duration))) : 0;
        };
        // Starts at the earliest pass that may still have live specks; Follow rejects those
        // already gone. Indices run down from -1, so they never meet the stream's, which start at
        // 0: with bursts of 5, pass 2 begins at -11.
        for (int burst = roundsUntil(now - longest); burst <= roundsUntil(end); ++burst)
            for (int k = 0; k < look.burst; ++k)
                draw(round, -1 - k - burst * look.burst, round.start + burst * double(look.duration));
        if (look.rate <= 0) continue;
        // Only births within the longest life are tried. At rate 10 and life up to 1, 3.25 s after
        // the start, that is numbers 22 to 32, however long the round has run.
        const int born = int((end - round.start) * rate), gone = std::max(0, int((now - longest - round.start) * rate));
        for (int k = gone; k <= born; ++k) draw(round, k, round.start + double(k) / rate);
    }
}
