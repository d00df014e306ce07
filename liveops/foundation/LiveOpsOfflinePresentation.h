#pragma once
#include "engine/base/Event.h"
#include "engine/base/PerRun.h"
#include "engine/fwd.h"

namespace VroskTemplate {

enum class LiveOpsPreviewFeature : int32_t { Pass, Weekly, Rush, Race };

// Remembers the last run of each event that the server confirmed, so that its button can be seen, though not pressed,
// while the server is out of reach. Only on the same device, and never for another account.
class LiveOpsOfflinePresentation {
public:
    static constexpr const char* KeyPrefix = "LiveOpsOfflinePresentation.v1.";
    static PerRun<Event<>> OnChanged;

    static bool TryGetPreview(LiveOpsPreviewFeature feature, int& unlockLevel);     // by the device's clock

    // These need a player who is signed in.
    static void RecordVerified(LiveOpsPreviewFeature feature, const std::string& containerId,
        const std::string& instanceId, const DateTime& start, const DateTime& end, int unlockLevel);
    static void ClearVerified(LiveOpsPreviewFeature feature);
    static void InvalidateOtherAccounts();

    static std::string KeyFor(LiveOpsPreviewFeature feature, const std::string& environment);
    static std::string HashAccount(const std::string& accountId);
};

}
