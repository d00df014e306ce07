#pragma once
#include "app/services/cloud_save/CloudAccount.h"
#include "app/services/cloud_save/ZubrikEconomyStorage.h"

namespace VroskTemplate::NakamaIntegration {

// An account's record as this device has last read it, and as it has last sent it, which may have arrived unheard.
// One that is neither comes from another device; what has changed here since belongs on top of it.
struct KnownRecord {
    EconomySnapshot seen, sent;

    static std::optional<KnownRecord> Of(const Identity& owner);
    void Remember(const Identity& owner) const;  // the caller saves
    bool IsOthers(const EconomySnapshot& record) const { return record != seen && record != sent; }
};

}
