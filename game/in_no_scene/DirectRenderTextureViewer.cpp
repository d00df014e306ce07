/*
 * Shows what a camera has drawn in the Image on the same object, and can make one colour of it
 * transparent. Enabling it picks a render texture, or a test pattern if there is none, and Show
 * puts either on the image. The component owns the sprite that the image points to. The pixels
 * kept beside it are empty while a camera's live texture is shown, and that is how the colour
 * removal tells the two cases apart.
 */
#include "game/in_no_scene/DirectRenderTextureViewer.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/ui/Image.h"
#include <algorithm>

// In no scene: the game's own pictures of cameras are CameraPictures, which need no key colour.
TYPE_TABLE(DirectRenderTextureViewer, Component, FIELD(autoAssignOnStart), FIELD(autoCreateTestIfNoTexture),
    FIELD(removeMagentaColor), FIELD(magentaColorToRemove), FIELD(colorTolerance), FIELD(useHSVComparison));

namespace {
// Hue, saturation and value, each from 0 to 1. Magenta (1, 0, 1) gives -1 sixths, and fract turns
// -1/6 into a hue of 0.833. Greys and black leave early, since they would divide by zero.
Vector3 ToHsv(Color color) {
    const float most = std::max({color.r, color.g, color.b}), range = most - std::min({color.r, color.g, color.b});
    if (range <= 0) return {0, 0, most};
    const float sixths = most == color.r   ? (color.g - color.b) / range
                         : most == color.g ? 2 + (color.b - color.r) / range
                                           : 4 + (color.r - color.g) / range;
    return {glm::fract(sixths / 6), range / most, most};
}

// A picture goes by its camera's name.
int Score(const Camera* camera) {
    const int width = camera->target.Width(), height = camera->target.Height();
    const auto named = [&](const char* word) { return camera->object->name.find(word) != std::string::npos; };
    // The name adds at most 7, so a 512 by 512 target with all three words gets 12 and beats a 256
    // by 256 one with none, which gets 10.
    const int size = width == 256 && height == 256 ? 10 : std::min(width, height) >= 128 ? 5 : 0;
    return size + 3 * named("Camera") + 2 * named("Render") + 2 * named("Main");
}

void Warn(const char* problem) { LogWarning("DirectRenderTextureViewer: {0}", problem); }
}

void DirectRenderTextureViewer::OnWake() {
    rawImage = Get<Image>();
    if (rawImage) return;
    LogError("DirectRenderTextureViewer: RawImage bileşeni bulunamadı! {0}", object->name);
    SetEnabled(false);
}

// Runs at every enabling, not just the first.
void DirectRenderTextureViewer::OnEnable() {
    if (autoAssignOnStart) AutoAssignRenderTexture();
}

// The image may outlive this component, and the sprite goes with the component.
void DirectRenderTextureViewer::OnDestroy() {
    if (rawImage) rawImage->sprite = nullptr;
}

bool DirectRenderTextureViewer::HasImage(const char* step) const {
    if (!rawImage) LogWarning("DirectRenderTextureViewer: {0}RawImage null!", step);
    return bool(rawImage);
}

// The old sprite dies at the assignment, so the image is given the new one in the same call. The
// part goes back to the whole picture; who wants another sets it afterwards.
void DirectRenderTextureViewer::Show(const Texture& texture, Pixels itsPixels) {
    shown = texture ? std::make_unique<Sprite>(texture) : nullptr;
    shownPixels = std::move(itsPixels);
    rawImage->sprite = shown.get();
    rawImage->part = {0, 0, 1, 1};
}

void DirectRenderTextureViewer::AutoAssignRenderTexture() {
    if (!rawImage) return Warn("RawImage bulunamadı!");
    if (!targetRenderTexture) {
        const Camera* best = nullptr;
        // With equal scores the camera found first stays. A texture that was set before is not
        // replaced.
        for (const Camera* camera : FindAll<Camera>(true))
            if (camera->target && (!best || Score(camera) > Score(best))) best = camera;
        if (best) targetRenderTexture = best->target;
    }
    if (targetRenderTexture) AssignRenderTexture();
    else if (autoCreateTestIfNoTexture) CreateTestTexture();
}

void DirectRenderTextureViewer::AssignRenderTexture() {
    if (!targetRenderTexture) return Warn("Target RenderTexture null!");
    if (!HasImage("")) return;
    Show(targetRenderTexture);
    if (removeMagentaColor) RemoveKeyColorNextFrame();
}

void DirectRenderTextureViewer::AssignSpecificRenderTexture(const RenderTexture& texture) {
    if (!texture) return Warn("AssignSpecificRenderTexture - RenderTexture null!");
    if (!HasImage("AssignSpecificRenderTexture - ")) return;
    targetRenderTexture = texture;
    AssignRenderTexture();
}

// Removing the colour leaves a still copy on the image; this goes back to the live texture.
void DirectRenderTextureViewer::RestoreOriginalTexture() {
    if (!targetRenderTexture) return Warn("RestoreOriginalTexture - Target RenderTexture null!");
    if (HasImage("RestoreOriginalTexture - ")) Show(targetRenderTexture);
}

void DirectRenderTextureViewer::ClearTexture() {
    if (HasImage("ClearTexture - ")) Show({});
}

void DirectRenderTextureViewer::CreateTestTexture() {
    if (!HasImage("CreateTestTexture - ")) return;
    constexpr uint8_t quarters[4][4] = {{0, 0, 255, 255}, {255, 235, 4, 255}, {255, 0, 0, 255}, {0, 255, 0, 255}};
    Pixels pattern{256, 256, {}};
    for (int i = 0; i < 256 * 256; i++) {
        // Row 130, column 200 gives 1 * 2 + 1 = 3, the green quarter.
        const uint8_t* color = quarters[i / 256 / 128 * 2 + i % 256 / 128];
        pattern.rgba.insert(pattern.rgba.end(), color, color + 4);
    }
    Show(Texture(pattern), pattern);
}

// ---- the key colour

Routine DirectRenderTextureViewer::RemoveKeyColorNextFrame() {
    // Gives the camera a frame to draw, for an empty read would end the removal without effect.
    co_await NextFrame();
    RemoveMagentaColor();
}

bool DirectRenderTextureViewer::IsKeyColor(Color pixel) const {
    const auto channels = [this](Color color) {
        return useHSVComparison ? ToHsv(color) : Vector3(color.r, color.g, color.b);
    };
    Vector3 distance = glm::abs(channels(pixel) - channels(magentaColorToRemove));
    // Hues 0.95 and 0.05 are 0.1 apart, not 0.9.
    if (useHSVComparison) distance.x = std::min(distance.x, 1 - distance.x);  // hues lie on a circle
    return std::max({distance.x, distance.y, distance.z}) <= colorTolerance;
}

void DirectRenderTextureViewer::RemoveMagentaColor() {
    if (!HasImage("RemoveMagentaColor - ")) return;
    if (!shown) return Warn("RemoveMagentaColor - Texture null!");
    const bool isOfCamera = shownPixels.rgba.empty();
    // A camera's picture is cut to the band from 0.3 to 0.5 of its height. Pixels already kept
    // hold on to their present part, so a second removal doesn't cut again.
    const Vector4 part = isOfCamera ? Vector4(0, 0.3f, 1, 0.5f) : rawImage->part;
    Pixels pixels = isOfCamera ? targetRenderTexture.Read() : shownPixels;
    if (pixels.rgba.empty()) return;  // nothing has been drawn
    for (auto pixel = pixels.rgba.begin(); pixel != pixels.rgba.end(); pixel += 4)
        if (IsKeyColor(Color(pixel[0] / 255.0f, pixel[1] / 255.0f, pixel[2] / 255.0f))) std::fill_n(pixel, 4, 0);
    Show(Texture(pixels), pixels);
    // Show has just reset the part to the whole picture, so this has to come after it.
    rawImage->part = part;
}
