#pragma once

class Camera;

// Something that is drawn over each camera's picture, such as the texts of the scene. One static object in its .cpp.
struct CameraLayer {
    explicit CameraLayer(void (*draw)(const Camera& camera)) : draw(draw), next(first) { first = this; }
    void (*draw)(const Camera& camera);
    CameraLayer* next;
    static CameraLayer* first;
};
