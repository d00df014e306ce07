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

// Tells whether something that is drawn later hides the whole scene, which then needn't be drawn.
struct SceneCover {
    explicit SceneCover(bool (*isThere)()) { hides = isThere; }
    static bool (*hides)();
};

// Something that stands among the things of the scene, such as sprites: it is handed to the scene's painter.
struct SceneThings {
    explicit SceneThings(void (*paint)(Painter& painter, const Camera& camera)) : paint(paint), next(first) {
        first = this;
    }
    void (*paint)(Painter& painter, const Camera& camera);
    SceneThings* next;
    static SceneThings* first;
};
