/*
 * Text added since the last frame gathers in one string, which the input step swaps in for the
 * next.
 */
#include "engine/input/TypedText.h"

#include "engine/base/PerRun.h"
#include "engine/scene/FrameSteps.h"

static PerRun<std::string> waiting, present;
static FrameStep takeText(FramePhase::Input, 0, "typed text", [] {
    present->swap(*waiting);
    waiting->clear();
});

const std::string& TypedText::OfFrame() { return *present; }
void TypedText::Add(std::string_view text) { *waiting += text; }
