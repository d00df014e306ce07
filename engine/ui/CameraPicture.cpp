/*
 * Draws what a camera sees as a picture in the interface. The stage goes on and off with this
 * component, while Draw makes the render target on its first call, or when the size in display
 * pixels has changed, and shows it.
 */
#include "engine/ui/CameraPicture.h"

#include "engine/base/TypeTable.h"
#include "engine/render/Camera.h"
#include "engine/ui/Canvas.h"
#include "engine/ui/Pen.h"
#include "engine/ui/Sprite.h"

#include <cmath>

TYPE_TABLE(CameraPicture, Graphic, FIELD(camera), FIELD(stage), FIELD(isStill));

void CameraPicture::OnEnable() {
    if (camera && !picture) camera->SetEnabled(false);  // without a picture to draw into it would fill the display
    if (stage) stage->SetActive(true);
}
void CameraPicture::OnDisable() {
    if (stage) stage->SetActive(false);
}

void CameraPicture::Draw(Pen& pen) {
    if (!camera) return;
    // At a scale of 0.5 an area of 400 x 300 needs a target of 200 x 150.
    const int width = int(std::lround(pen.Size().x * Canvas::Scale())),
              height = int(std::lround(pen.Size().y * Canvas::Scale()));
    if (width <= 0 || height <= 0) return;
    if (camera->target.Width() != width || camera->target.Height() != height || !picture) {
        camera->target = RenderTexture(width, height);
        camera->background = Color(0, 0, 0, 0);
        pen.Finish();
        camera->Draw();  // from the next picture on it comes with the other cameras
        picture = std::make_unique<Sprite>(camera->target);
        // A still camera stays off after this one drawing, until a new size calls for another.
        camera->SetEnabled(!isStill);
    }
    PictureLook look;
    look.tint = color;
    pen.Picture(*picture, {0, 0, pen.Size()}, look);
}
