/*
 * Turns points between world, viewport and screen, and builds the matrix for drawing. Screen
 * questions go through the viewport: Frame places the camera's area in pixels, and HalfView says
 * how much of the world fits at a distance. An enabled camera is listed with SceneDrawing, where
 * Main looks for it.
 */
#include "engine/render/Camera.h"

#include "engine/base/TypeTable.h"
#include "engine/platform/Display.h"
#include "engine/render/Gpu.h"
#include "engine/render/SceneDrawing.h"

#include <glm/gtc/matrix_transform.hpp>
#include <glm/gtc/quaternion.hpp>

TYPE_TABLE(Camera, Component, FIELD(isOrthographic), FIELD(orthographicSize), FIELD(fieldOfView), FIELD(nearest),
    FIELD(farthest), FIELD(order), FIELD(layers), FIELD(clearsPicture), FIELD(background), FIELD(area));

void Camera::OnEnable() { SceneDrawing::Add(this); }
void Camera::OnDisable() { SceneDrawing::Remove(this); }

Camera* Camera::Main() {
    for (Camera* camera : *SceneDrawing::shown<Camera>)
        if (camera->object->tag == "MainCamera") return camera;
    return nullptr;
}

namespace {
// Its picture in pixels: where it begins and how large it is.
struct Frame {
    Vector2 corner, size;
    // Measures the target if there is one, else the display. On 800 by 600, an area of (0.5, 0,
    // 0.5, 1) begins at (400, 0) and is 400 by 600 large.
    explicit Frame(const Camera& camera) {
        const Vector2 all = camera.target ? Vector2(camera.target.Width(), camera.target.Height()) : Display::Size();
        corner = all * Vector2(camera.area.x, camera.area.y);
        size = all * Vector2(camera.area.z, camera.area.w);
    }
};
}

float Camera::Aspect() const {
    const Frame frame(*this);
    // A picture without height counts as square, which avoids a division by zero.
    return frame.size.y > 0 ? frame.size.x / frame.size.y : 1;
}

// Half the width and height that it shows at a distance.
static Vector2 HalfView(const Camera& camera, float distance) {
    // Pi / 360 halves the angle and turns it into radians: 60 degrees at distance 10 give 10 *
    // tan(30°), about 5.77. An orthographic view is equally large at every distance.
    const float half =
        camera.isOrthographic ? camera.orthographicSize : distance * std::tan(camera.fieldOfView * Pi / 360);
    return {half * camera.Aspect(), half};
}

Vector3 Camera::WorldToViewport(Vector3 point) const {
    // The conjugate undoes a unit rotation. The object's scale plays no part.
    const Vector3 seen = glm::conjugate(object->Rotation()) * (point - object->Position());
    const Vector2 half = HalfView(*this, seen.z);
    return {seen.x / half.x * .5f + .5f, seen.y / half.y * .5f + .5f, seen.z};
}

// The way back from WorldToViewport: z must be the distance along the view, as it decides how wide
// a perspective view is there.
Vector3 Camera::ViewportToWorld(Vector3 point) const {
    const Vector2 half = HalfView(*this, point.z);
    return object->Position() +
           object->Rotation() * Vector3((point.x * 2 - 1) * half.x, (point.y * 2 - 1) * half.y, point.z);
}

Vector3 Camera::WorldToScreen(Vector3 point) const {
    const Frame frame(*this);
    const Vector3 place = WorldToViewport(point);
    return {frame.corner.x + place.x * frame.size.x, frame.corner.y + place.y * frame.size.y, place.z};
}

static Vector3 ToViewport(const Camera& camera, Vector3 screen) {
    const Frame frame(camera);
    return {(screen.x - frame.corner.x) / frame.size.x, (screen.y - frame.corner.y) / frame.size.y, screen.z};
}

Vector3 Camera::ScreenToWorld(Vector3 point) const { return ViewportToWorld(ToViewport(*this, point)); }
Ray Camera::ScreenToRay(Vector2 point) const { return ViewportToRay(Vector2(ToViewport(*this, Vector3(point, 0)))); }

// Starts on the near plane. In perspective the direction comes from the eye through that point, so
// nearest must be above 0; orthographic rays all run parallel.
Ray Camera::ViewportToRay(Vector2 point) const {
    const Vector3 start = ViewportToWorld(Vector3(point, nearest));
    const Vector3 along = isOrthographic ? object->Forward() : glm::normalize(start - object->Position());
    return {start, along};
}

Matrix Camera::WorldToClip() const {
    const Quaternion back = glm::conjugate(object->Rotation());
    Matrix view = glm::mat4_cast(back);
    // The inverse of the object's placing: the position is negated and turned into the camera's
    // axes.
    view[3] = Vector4(back * -object->Position(), 1);
    // Negates the z row, so a point 10 ahead gets z = -10, as glm's projections expect.
    for (int column = 0; column < 4; ++column) view[column].z = -view[column].z;        // OpenGL looks along -z
    const float aspect = Aspect();
    return (isOrthographic ? glm::ortho(-orthographicSize * aspect, orthographicSize * aspect, -orthographicSize,
                                 orthographicSize, nearest, farthest)
                           : glm::perspective(fieldOfView * Pi / 180, aspect, nearest, farthest)) *
           view;
}

void Camera::Draw() {
    Gpu& gpu = Gpu::Get();
    // Without a target nothing is drawn, and End is called only after a Begin that succeeded.
    if (!target || !gpu.Begin(target)) return;
    SceneDrawing::Draw(*this);
    gpu.End();
}
