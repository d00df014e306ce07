#include "engine/platform/Display.h"

#include "engine/base/PerRun.h"

namespace {
struct Surface {
    Vector2 size{1080, 1920};
    Display::Insets unsafe;
};
}
static PerRun<Surface> surface;

Vector2 Display::Size() { return surface->size; }
void Display::SetSize(int width, int height) {
    if (width > 0 && height > 0) surface->size = {width, height};  // a window that was put away may have no size
}
Display::Insets Display::Unsafe() { return surface->unsafe; }
void Display::SetUnsafe(const Insets& insets) { surface->unsafe = insets; }
