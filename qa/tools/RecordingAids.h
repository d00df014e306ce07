// For films of the game. They act only where a scene places them; the scene "Developer" has one of each.
#pragma once
#include "engine/scene/Component.h"

class Canvas;

// Notes where all that is below its object stands, at each fixed step, until Space is pressed.
class GroupMotionCaptureToAnim : public Component {
public:
    struct RecordedChild {
        std::string path;                       // from the recorder's object: "A/C"
        Ref<Object> transform;
        std::vector<Vector3> positions;         // local
    };
    std::vector<RecordedChild> recordedChildren;
    bool isRecording = true;

protected:
    void OnStart() override;
    void OnFixedStep() override;
    void OnFrame() override;

private:
    void AddChildrenOf(const Object* parent, const std::string& pathSoFar);
};

// A hand in place of the mouse's arrow, which dips at each click.
class CursorHand : public Component {
public:
    Ref<Object> handIcon;
    Ref<Canvas> canvas;                         // the parent of its object
    float clickScale = 0.9f;
    float clickDuration = 0.1f, releaseDuration = 0.15f;        // seconds

protected:
    void OnStart() override;
    void OnFrame() override;
    void OnDestroy() override;
};

// Keeps the mouse's arrow hidden for as long as it is enabled.
class RecorderCanvasHideSystemCursor : public Component {
protected:
    void OnWake() override { OnEnable(); }
    void OnEnable() override;
    void OnLateFrame() override { OnEnable(); }
    void OnDisable() override;
};

// Turns its object about the upright axis.
class Rotate : public Component {
protected:
    void OnStart() override { angle = object->LocalEuler(); }
    void OnFrame() override;

private:
    Vector3 angle{0};                           // degrees
};

// Does nothing.
class TestCompression : public Component {};
