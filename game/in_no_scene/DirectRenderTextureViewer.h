#pragma once
#include "engine/async/Routine.h"
#include "engine/scene/Component.h"
#include "engine/ui/Sprite.h"
#include <memory>

// In no scene: pictures of cameras are shown by engine/ui/CameraPicture.h.
// Shows what a camera has drawn in the image of its object, and can make one colour of it clear. A picture that it
// has made goes when the next one is shown.
class DirectRenderTextureViewer : public Component {
public:
    void AutoAssignRenderTexture();  // its target, else the likeliest of all cameras', else a test pattern
    void AssignRenderTexture();
    void AssignSpecificRenderTexture(const RenderTexture& texture);
    void RemoveMagentaColor();
    void RestoreOriginalTexture();
    void ClearTexture();
    void CreateTestTexture();
    void CheckRawImageStatus() { HasImage("CheckRawImageStatus - "); }
    void CheckRawImageVisibility() { HasImage("CheckRawImageVisibility - "); }
    bool IsKeyColor(Color pixel) const;  // alpha doesn't count

    RenderTexture targetRenderTexture;
    bool autoAssignOnStart = true, autoCreateTestIfNoTexture = true, removeMagentaColor = true;
    Color magentaColorToRemove{1, 0, 0.92f, 1};
    float colorTolerance = 0.3f;  // in each channel
    bool useHSVComparison = true;

protected:
    void OnWake() override;
    void OnEnable() override;
    void OnDestroy() override;

private:
    bool HasImage(const char* step) const;
    void Show(const Texture& texture, Pixels itsPixels = {});
    Routine RemoveKeyColorNextFrame();

    Ref<Image> rawImage;
    std::unique_ptr<Sprite> shown;
    Pixels shownPixels;  // of a picture that was made here; a camera's are read back
};
