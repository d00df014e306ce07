/*
 * Remembers for each run whether the cursor is hidden, and tells SDL only of changes while video
 * is up.
 */
#include "engine/platform/SystemCursor.h"

#include "engine/base/PerRun.h"
#include <SDL2/SDL.h>

static PerRun<bool> isHidden;

bool SystemCursor::IsVisible() { return !*isHidden; }

void SystemCursor::SetVisible(bool isVisible) {
    if (isVisible == IsVisible()) return;
    isHidden = !isVisible;
    if (SDL_WasInit(SDL_INIT_VIDEO)) SDL_ShowCursor(isVisible ? SDL_ENABLE : SDL_DISABLE);
}
