#pragma once
#include "engine/base/Callback.h"

namespace Mavrin::YELT {

// Carries work from the plug-in's thread to the main thread, once a frame and in order. Work that is queued before
// it was initialised waits for that.
class YeltMainThreadExecutor {
public:
    static void InitializeIfNeeded();
    static bool IsMainThread();                 // false until it is initialised
    static void Execute(Callback<void()> action);           // on the main thread at once
    static void ExecuteOnUpdate(Callback<void()> action);   // always in a frame to come
};
}
