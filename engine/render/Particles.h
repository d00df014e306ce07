#pragma once
#include "engine/render/ParticleLook.h"
#include "engine/scene/Component.h"
#include <deque>

// Small short-lived things: confetti, smoke, sparkles, crumbs, splashes. Where each one is follows from the time alone,
// so they cost nothing until they are drawn. Below a canvas they belong to the interface and count in its pixels. An
// effect is a template with one of these for each kind of thing in it.
class Particles : public Component {
public:
    ParticleLook look;
    Color color;  // multiplies the look's colours
    bool playsOnEnable = true;
    bool unscaled = false;  // real time, for effects while the game stands still

    void Play();  // does nothing while it plays
    void Stop();  // no new ones; those there live on
    void Clear() { plays.clear(); }  // takes all away at once
    void Restart() {
        Clear();
        Play();
    }
    bool IsPlaying() const;  // new ones still come
    bool IsAlive() const;  // some are still there, or will come
    float LongestLife() const;  // seconds from Play until the last one is gone; endless ones count one round

    // The same for all particles below an object, itself included.
    static void StopAll(Object* tree, bool clear = false);
    static void RestartAll(Object* tree);
    static float LongestLifeOf(const Object* tree);

protected:
    friend struct SceneDrawing;
    friend struct InterfaceDrawing;
    void OnEnable() override;
    void OnDisable() override;
    void OnLateFrame() override;

private:
    struct Round {  // from one Play to its Stop
        double start, stop;
        uint32_t seed;
    };
    struct Place {  // where the object was
        double time;
        Vector3 position;
    };
    double Now() const;
    Vector3 PlaceAt(double time) const;
    void Draw(class Painter& painter, Vector3 right, Vector3 up) const;

    std::vector<Round> plays;
    std::deque<Place> places;
};
