#include "engine/render/Picture.h"

#include "engine/base/Log.h"
#include "engine/platform/Display.h"
#include "engine/render/Gpu.h"
#include "engine/scene/FrameSteps.h"
#include "engine/scene/Run.h"

#include <algorithm>

constinit PictureLayer* PictureLayer::first = nullptr;

static void DrawLayers() {
    static const auto layers = [] {
        std::vector<const PictureLayer*> all;
        for (const PictureLayer* layer = PictureLayer::first; layer; layer = layer->next) all.push_back(layer);
        std::sort(
            all.begin(), all.end(), [](const PictureLayer* a, const PictureLayer* b) { return a->order < b->order; });
        return all;
    }();
    for (const PictureLayer* layer : layers) {
        try {
            layer->draw();
        } catch (...) {
            LogCaughtException(nullptr, layer->name);
        }
    }
}

// False: there is no window.
static bool BeginPicture() {
    Gpu& gpu = Gpu::Get();
    if (!gpu.Begin()) return false;
    Display::SetSize(gpu.Width(), gpu.Height());        // the player may have changed the window
    return true;
}

static void DrawFrame() {
    if (!BeginPicture()) return;
    DrawLayers();
    Gpu::Get().End();
    Gpu::Get().Show();
}
static FrameStep drawFrame(FramePhase::Drawing, 0, "picture", &DrawFrame);

// Screens are laid out and reports name the display before the first picture.
static StartupHook learnSize(StartupPhase::Earliest, 0, "size of the display", [] {
    if (BeginPicture()) Gpu::Get().End();
});

Pixels Photograph() {
    const Vector2 size = Display::Size();
    // Kept for the next one of this size: such large ones that come and go tear ever more holes into the heap.
    static RenderTexture& photo = *new RenderTexture;
    if (Vector2(photo.Width(), photo.Height()) != size)
        photo = RenderTexture(int(size.x), int(size.y), {.rough = Gpu::Get().IsSlow()});
    if (!Gpu::Get().Begin(photo)) return {};
    DrawLayers();
    Gpu::Get().End();
    return photo.Read();
}

bool Photograph(const std::string& pngPath) { return SavePicture(pngPath, Photograph()); }
