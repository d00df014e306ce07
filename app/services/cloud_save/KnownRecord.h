#pragma once
#include "app/services/cloud_save/CloudAccount.h"
#include "app/services/cloud_save/ZubrikEconomyStorage.h"

namespace VroskTemplate::NakamaIntegration {

// An account's record as this device has last read it, and as it has last sent it, which may have arrived unheard.
// One that it never sent comes from another device, and what has changed here since belongs on top of it; unless the
// server has given it no higher number than the one seen, or it lacks writes which that one had: then the answer is an
// old one, or damaged.
struct KnownRecord {
    EconomySnapshot seen, sent;
    int64_t sequence = 0;                       // of the one seen
    std::vector<EconomySnapshot> unheard;       // sent earlier, since the last write that was confirmed
    std::string device;                         // what this one is called in the record
    std::map<std::string, int64_t> lastWrites;  // of the one seen
    std::optional<EconomySnapshot> mended;  // what was left when the preferences had fallen back to an older state

    static std::optional<KnownRecord> Of(const Identity& owner);
    void Remember(const Identity& owner) const;  // the caller saves
    void See(const ZubrikEconomyStorage& record);
    void NameDevice(const Identity& owner);     // anew, unless the preferences have forgotten its name
    void NoteOlderState(const Identity& owner, const EconomySnapshot& now);
    void NoteUnheard(const EconomySnapshot& snapshot);
    bool IsOthers(const ZubrikEconomyStorage& record) const { return !IsOwn(record) && !IsOld(record); }
    bool IsOldAnswer(const ZubrikEconomyStorage& record) const { return !IsOwn(record) && IsOld(record); }
    // What another device's record has of this one's economy: a write may have been lost on its way.
    const EconomySnapshot& ContainedIn(const ZubrikEconomyStorage& record) const;
    void Sign(ZubrikEconomyStorage& record) const;  // as the write of this device

private:
    bool IsOwn(const ZubrikEconomyStorage& record) const;
    bool IsOld(const ZubrikEconomyStorage& record) const;
    int64_t LastWriteIn(const std::map<std::string, int64_t>& writes) const;  // of this device: its checkpoint, or -1
    const EconomySnapshot* FindSent(int64_t checkpoint) const;
};

}
