#include "backend/session/NakamaAutoAuthSuppress.h"

#include "backend/core/Errors.h"
#include "backend/core/NakamaLogger.h"
#include "engine/base/PerRun.h"
#include "engine/platform/Preferences.h"

namespace Nakama {

static constinit PerRun<std::optional<bool>> cached;

static bool ReadPersisted() { return Preferences::GetInt(NakamaAutoAuthSuppress::PrefsKey) == 1; }

static void Persist(bool suppressed) {
    if (suppressed) Preferences::SetInt(NakamaAutoAuthSuppress::PrefsKey, 1);
    else Preferences::DeleteKey(NakamaAutoAuthSuppress::PrefsKey);
    Preferences::Save();
}

static std::optional<bool> TryReadPersisted(bool (*readPersisted)()) {
    try {
        return readPersisted();
    } catch (...) {
        return std::nullopt;
    }
}

void NakamaAutoAuthSuppress::Prime() {
    try {
        *cached = ReadPersisted();
    } catch (...) {
        NakamaLogger::Auth().Warn("Could not load the auto-auth suppress flag (" + MessageOf(std::current_exception()) +
                                  "). Until it loads on the main thread, suppression after a logout is not enforced.");
    }
}

std::optional<bool> NakamaAutoAuthSuppress::TryPeekSuppressed() { return *cached; }

bool NakamaAutoAuthSuppress::IsSuppressed() {
    if (!cached.Get()) *cached = TryReadPersisted(&ReadPersisted);
    return cached.Get().value_or(false);
}

void NakamaAutoAuthSuppress::SetSuppressed(bool suppressed) { TrySetSuppressed(suppressed, &Persist, &ReadPersisted); }

bool NakamaAutoAuthSuppress::TrySetSuppressed(bool suppressed, void (*persist)(bool), bool (*readPersisted)()) {
    if (!persist) throw ArgumentNullException("persist");
    if (!readPersisted) throw ArgumentNullException("readPersisted");
    try {
        persist(suppressed);
        *cached = suppressed;
        return true;
    } catch (...) {
        const std::optional<bool> stored = TryReadPersisted(readPersisted);
        if (stored) *cached = stored;
        const std::string tail = stored ? Format("using the value now held by the persistence store ({0})", *stored)
                                        : "keeping the previous cached value";
        NakamaLogger::Auth().Warn("Could not persist the auto-auth suppress flag (" +
                                  MessageOf(std::current_exception()) + "); " + tail + ".");
        return false;
    }
}

}
