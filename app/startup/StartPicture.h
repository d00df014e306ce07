#pragma once
#include "engine/scene/Component.h"

// What the player sees while the game starts: balls hop into a tub one after the other; full, it closes and the next
// one comes. Stands on the camera of the boot scene. Switched off, all stands still.
class StartPicture : public Component {
public:
    Ref<Object> tub;                            // open; its child "Lid" waits above it

    void MakeRoom() { wantsRoom = true; }       // half as large and further up, for a message below

protected:
    friend struct TypeTableOf<StartPicture>;
    void OnStart() override;
    void OnFrame() override;
    void OnLateFrame() override;

private:
    struct Ball {
        Ref<Object> object;
        Vector3 place{0};                       // in the tub
        float age = 0;                          // seconds since it left the ground
    };
    void BeginTub();
    bool IsFull() const;
    void ThrowDueBalls(float delta);
    void Throw();
    void MoveBalls(float delta);
    void CloseAndLeave(float delta);

    std::vector<Ball> balls;
    int tubs = 0;
    float untilNext = 0;                        // seconds
    float closedFor = 0;
    float room = 0;                             // 0 to 1
    bool wantsRoom = false;
};
