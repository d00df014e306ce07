#pragma once

class Camera;
class Painter;

// Something that is drawn over each camera's picture, such as the texts of the scene. One static object in its .cpp.
struct CameraLayer {
    explicit CameraLayer(void (*draw)(const Camera& camera)) : draw(draw), next(first) { first = this; }
    void (*draw)(const Camera& camera);
    CameraLayer* next;
    static CameraLayer* first;
};

// The same for things that stand among those of the scene, such as sprites: they are handed to its painter.
struct SceneThings {
    explicit SceneThings(void (*paint)(Painter& painter, const Camera& camera)) : paint(paint), next(first) {
        first = this;
    }
    void (*paint)(Painter& painter, const Camera& camera);
    SceneThings* next;
    static SceneThings* first;
};
