#include "engine/render/Particles.h"

#include "engine/base/TypeTable.h"
#include "engine/render/Painter.h"
#include "engine/render/SceneDrawing.h"
#include "engine/scene/Time.h"

#include <algorithm>
#include <cmath>
#include <limits>

TYPE_TABLE(Particles, Component, FIELD(look), FIELD(color), FIELD(playsOnEnable), FIELD(unscaled), METHOD(Play), METHOD(Stop), METHOD(Restart), METHOD(Clear));
RECORD_TABLE(ParticleLook, FIELD(shape), FIELD(burst), FIELD(rate), FIELD(duration), FIELD(loops), FIELD(life), FIELD(size), FIELD(speed), FIELD(spread),
    FIELD(area), FIELD(gravity), FIELD(drag), FIELD(turning), FIELD(tumbles), FIELD(endSize), FIELD(fadeFrom), FIELD(glow), FIELD(colors), FIELD(drift));

static constexpr double never = std::numeric_limits<double>::infinity();

namespace {
// Chance that depends only on which particle asks: the same moment always looks the same.
class BitChance {
public:
    BitChance(uint32_t seed, int index) : state(seed * 2654435761u + uint32_t(index) * 40503u + 1) { Next(); }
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

double Particles::Now() const { return unscaled ? Time::UnscaledNow() : Time::Now(); }

void Particles::OnEnable() {
    SceneDrawing::Add(this);
    if (playsOnEnable) Play();
}

void Particles::OnDisable() {
    SceneDrawing::Remove(this);
    Clear();
}

bool Particles::IsPlaying() const { return !plays.empty() && Now() < plays.back().stop; }

bool Particles::IsAlive() const {
    return look && std::any_of(plays.begin(), plays.end(), [&](const Round& round) { return Now() < round.stop + double(look->life.y); });
}

void Particles::Play() {
    if (!look || IsPlaying()) return;
    const double now = Now();
    std::erase_if(plays, [&](const Round& round) { return round.stop + double(look->life.y) < now; });
    const Vector3 place = Position();
    const auto seed = uint32_t(int64_t(now * 1000)) ^ uint32_t(int64_t(place.x * 100) * 73856093) ^ uint32_t(int64_t(place.z * 100) * 19349663);
    plays.push_back({now, look->loops ? never : now + double(look->rate > 0 ? look->duration : 0), seed});
    places.clear();
}

void Particles::Stop() {
    if (IsPlaying()) plays.back().stop = Now();
}

float Particles::LongestLife() const { return look ? look->life.y + (look->rate > 0 || look->loops ? look->duration : 0) : 0; }

void Particles::PlayAll(Object* tree) {
    for (Particles* particles : tree->GetAllInChildren<Particles>(true)) particles->Play();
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
    for (const Particles* particles : tree->GetAllInChildren<Particles>(true)) longest = std::max(longest, particles->LongestLife());
    return longest;
}

// Remembers its way, so that particles can stay where they left it.
void Particles::OnLateFrame() {
    if (!look || look->rate <= 0 || look->drift >= 1 || !IsAlive()) return;
    const Vector3 now = Position();
    if (places.empty() || places.back().position != now) places.push_back({Now(), now});
    while (places.size() > 2 && places[1].time < Now() - double(look->life.y)) places.pop_front();
}

Vector3 Particles::PlaceAt(double time) const {
    const auto next = std::lower_bound(places.begin(), places.end(), time, [](const Place& place, double t) { return place.time < t; });
    if (next == places.end()) return places.empty() ? Position() : places.back().position;
    if (next == places.begin()) return next->position;
    const Place& before = *(next - 1);
    return Lerp(before.position, next->position, float((time - before.time) / (next->time - before.time)));
}

// All shapes side by side in one small texture, so that all particles of the scene draw in one go.
static const Texture& ParticleSheet() {
    static const Texture& sheet = *new Texture([] {
        constexpr int side = 64, count = 7;
        Pixels pixels{side * count, side, std::vector<uint8_t>(size_t(side) * count * side * 4, 255)};
        const auto edge = [](float distance) { return Clamp01(.5f - distance * 28); };         // distance in half sides
        for (int shape = 0; shape < count; ++shape)
            for (int row = 0; row < side; ++row)
                for (int column = 0; column < side; ++column) {
                    const float x = (float(column) + .5f) / side * 2 - 1, y = (float(row) + .5f) / side * 2 - 1, r = std::hypot(x, y), angle = std::atan2(x, -y);
                    float alpha = 0;
                    switch (ParticleShape(shape)) {
                    case ParticleShape::Dot: alpha = edge(r - .92f); break;
                    case ParticleShape::Soft: alpha = r < .45f ? Lerp(1, .75f, r / .45f) : r < 1 ? .75f * (1 - (r - .45f) / .55f) : 0; break;
                    case ParticleShape::Star: alpha = edge(r - .62f - .30f * std::cos(angle * 5)); break;
                    case ParticleShape::Square: alpha = edge(std::max(std::abs(x), std::abs(y)) - .9f); break;
                    case ParticleShape::Streak: alpha = std::pow(std::max(0.0f, 1 - std::abs(x)), 2.0f) * std::max(0.0f, 1 - std::abs(y) * 6); break;
                    case ParticleShape::Ring: alpha = edge(std::abs(r - .78f) - .12f); break;
                    case ParticleShape::Crumb: alpha = edge(r - .72f - .12f * std::sin(angle * 3 + 1) - .08f * std::cos(angle * 5)); break;
                    }
                    pixels.rgba[(size_t(row) * side * count + size_t(shape * side + column)) * 4 + 3] = uint8_t(Clamp01(alpha) * 255 + .5f);
                }
        return pixels;
    }());
    return sheet;
}

void Particles::Draw(Painter& painter, Vector3 right, Vector3 up) const {
    if (!look || plays.empty()) return;
    const double now = Now();
    const Vector3 scale = object->Scale();
    const float grown = (scale.x + scale.y + scale.z) / 3;
    for (const Round& round : plays) {
        const double end = std::min(round.stop, now);
        const int born = look->rate > 0 ? int((end - round.start) * double(look->rate)) : 0;
        const int gone = std::max(0, int((now - double(look->life.y) - round.start) * double(look->rate)));
        const int bursts = look->loops && look->burst > 0 && look->duration > 0 ? int((end - round.start) / double(look->duration)) + 1 : 1;
        const auto draw = [&](int index, double birth) {
            BitChance chance(round.seed, index);
            const float age = float(now - birth), life = chance.Between(look->life), part = age / life;
            if (age < 0 || part >= 1) return;
            // Straight up, leaning away by up to the spread, evenly over the directions.
            const float cosine = Lerp(1, std::cos(look->spread * Pi / 180), chance.Next()), sine = std::sqrt(std::max(0.0f, 1 - cosine * cosine));
            const float round_ = chance.Next() * 2 * Pi, speed = chance.Between(look->speed);
            const Vector3 velocity = Vector3(std::cos(round_) * sine, cosine, std::sin(round_) * sine) * speed;
            const float drag = std::max(look->drag, .001f), slowed = (1 - std::exp(-drag * age)) / drag;
            const Vector3 fall(0, -look->gravity * (age - slowed) / drag, 0);
            const Vector3 start = look->area * Vector3(chance.Next() * 2 - 1, chance.Next() * 2 - 1, chance.Next() * 2 - 1);
            const Vector3 origin = Lerp(PlaceAt(birth), Position(), look->drift);
            const Vector3 place = origin + (start + velocity * slowed + fall) * grown;

            const float size = chance.Between(look->size) * Lerp(1, look->endSize, part) * grown / 2;
            const float turn = (chance.Next() * 360 + chance.Between(look->turning) * age) * Pi / 180;
            const float flat = look->tumbles ? std::cos(turn * 1.7f + chance.Next() * 6) : 1;
            const Vector3 x = (right * std::cos(turn) + up * std::sin(turn)) * size, y = (up * std::cos(turn) - right * std::sin(turn)) * size * flat;
            Color tint = look->colors.empty() ? Color() : look->colors[size_t(chance.Next() * float(look->colors.size())) % look->colors.size()];
            const float light = look->tumbles ? .82f + .18f * std::abs(flat) : 1;
            const float seen = look->fadeFrom < 1 ? Clamp01((1 - part) / (1 - look->fadeFrom)) : 1;
            tint = {tint.r * color.r * light, tint.g * color.g * light, tint.b * color.b * light, tint.a * color.a * seen};
            const float left = float(look->shape) / 7, inset = .5f / (64 * 7);
            painter.DrawPicture(ParticleSheet(), {{place - x + y, place + x + y, place + x - y, place - x - y},
                {left + inset, 0, left + 1.0f / 7 - inset, 1}, tint, look->glow}, 20);
        };
        for (int burst = 0; burst < bursts; ++burst) {
            const double birth = round.start + burst * double(look->duration);
            if (now - birth > double(look->life.y)) continue;
            for (int k = 0; k < look->burst; ++k) draw(-1 - k - burst * look->burst, birth);
        }
        for (int k = gone; k <= born && look->rate > 0; ++k) draw(k, round.start + double(k) / double(look->rate));
    }
}
