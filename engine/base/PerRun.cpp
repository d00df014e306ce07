#include "engine/base/PerRun.h"

constinit uint32_t currentRun = 1;
void (*endCoroutines)() = nullptr;
static constinit PerRunValue* newest = nullptr;

void PerRunValue::Created(void (*newEnd)(PerRunValue*)) {
    exists = true;
    end = newEnd;
    older = newest;
    newest = this;
}

void PerRunValue::Destroyed() {
    exists = false;
    for (PerRunValue** at = &newest; *at; at = &(*at)->older)
        if (*at == this) {
            *at = older;
            return;
        }
}

void BeginNewRun() {
    if (endCoroutines) endCoroutines();
    while (newest) newest->end(newest);         // one that is used by another's end is made and ended again
    currentRun++;
}
