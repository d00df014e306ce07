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
void Display::SetSize(int width, int height) { surface->size = {width, height}; }
Display::Insets Display::Unsafe() { return surface->unsafe; }
void Display::SetUnsafe(const Insets& insets) { surface->unsafe = insets; }
