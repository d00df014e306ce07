#pragma once
#include <optional>

namespace Nakama {

// Keeps automatic sign-in off after a logout, also over restarts, until the player signs in himself.
struct NakamaAutoAuthSuppress {
    static constexpr const char* PrefsKey = "nakama.suppress_auto_auth";

    static void Prime();  // reads the stored flag
    static std::optional<bool> TryPeekSuppressed();  // none until it was read
    static bool IsSuppressed();
    static void SetSuppressed(bool suppressed);
    // False when it can't be stored; the flag is then whatever the store holds.
    static bool TrySetSuppressed(bool suppressed, void (*persist)(bool), bool (*readPersisted)());
};

}
