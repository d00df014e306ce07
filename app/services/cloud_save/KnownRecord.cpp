#include "app/services/cloud_save/KnownRecord.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/SaveOrLog.h"
#include <algorithm>

RECORD_TABLE(VroskTemplate::NakamaIntegration::KnownRecord, FIELD(seen), FIELD(sent), FIELD(sequence), FIELD(unheard),
    FIELD(device), FIELD(lastWrites), FIELD(mended));

namespace VroskTemplate::NakamaIntegration {

static std::string KeyOf(const Identity& owner) { return "ZubrikEconomy.KnownRecord.v1." + owner.AccountHash(); }

std::optional<KnownRecord> KnownRecord::Of(const Identity& owner) {
    return Preferences::HasKey(KeyOf(owner)) ? ReadPreference<KnownRecord>(KeyOf(owner)) : std::nullopt;
}

void KnownRecord::Remember(const Identity& owner) const { Preferences::SetText(KeyOf(owner), ToJson(*this)); }

void KnownRecord::See(const ZubrikEconomyStorage& record) {
    seen = record.economy;
    sequence = record.sequence;
    lastWrites = record.lastWrites;
    mended.reset();
}

static std::string DeviceKeyOf(const Identity& owner) { return "ZubrikEconomy.Device." + owner.AccountHash(); }

void KnownRecord::NameDevice(const Identity& owner) {
    device = Preferences::Backup().GetText(DeviceKeyOf(owner));
    if (!device.empty()) return;
    device = Crypto::NewGuid().substr(0, 8);
    Preferences::Backup().SetText(DeviceKeyOf(owner), device);
    SaveOrLog(Preferences::Backup());
}

void KnownRecord::NoteOlderState(const Identity& owner, const EconomySnapshot& now) {
    if (device.empty()) device = Preferences::Backup().GetText(DeviceKeyOf(owner));
    mended = now;
}

void KnownRecord::NoteUnheard(const EconomySnapshot& snapshot) {
    constexpr size_t most = 8;
    if (!unheard.empty() && unheard.back() == snapshot) return;         // sent again and again
    if (unheard.size() == most) unheard.erase(unheard.begin());
    unheard.push_back(snapshot);
}

int64_t KnownRecord::LastWriteIn(const std::map<std::string, int64_t>& writes) const {
    const auto write = writes.find(device);
    return write == writes.end() ? -1 : write->second;
}

const EconomySnapshot* KnownRecord::FindSent(int64_t checkpoint) const {
    if (sent != seen && sent.checkpoint == checkpoint) return &sent;
    const auto found = std::ranges::find(unheard, checkpoint, &EconomySnapshot::checkpoint);
    return found == unheard.end() ? nullptr : &*found;
}

// Of very many that were sent unheard the first ones are forgotten, and known by their signature.
bool KnownRecord::IsOwn(const ZubrikEconomyStorage& record) const {
    if (record.economy == seen || record.economy == sent || std::ranges::count(unheard, record.economy) > 0)
        return true;
    const int64_t last = LastWriteIn(record.lastWrites);
    return !mended && last == record.economy.checkpoint && last > LastWriteIn(lastWrites) && !FindSent(last);
}

// The number alone can't tell, for a damaged answer may have brought a lower one than the record has.
bool KnownRecord::IsOld(const ZubrikEconomyStorage& record) const {
    const auto isKnown = [this](const auto& write) {
        const auto seenWrite = lastWrites.find(write.first);
        return seenWrite != lastWrites.end() && seenWrite->second >= write.second;
    };
    const std::map<std::string, int64_t>& writes = record.lastWrites;
    return record.sequence <= sequence ||
           (!writes.empty() && writes != lastWrites && std::ranges::all_of(writes, isKnown));
}

const EconomySnapshot& KnownRecord::ContainedIn(const ZubrikEconomyStorage& record) const {
    if (record.lastWrites.empty()) return record.economy == seen ? seen : sent;     // by a game that doesn't tell
    const int64_t last = LastWriteIn(record.lastWrites);
    if (last <= LastWriteIn(lastWrites)) return seen;
    if (mended && last >= mended->checkpoint) return *mended;   // a write that this device has forgotten
    if (const EconomySnapshot* arrived = FindSent(last)) return *arrived;
    return unheard.empty() ? sent : unheard.front();        // the next one after it
}

void KnownRecord::Sign(ZubrikEconomyStorage& record) const {
    record.lastWrites = lastWrites;
    record.lastWrites[device] = record.economy.checkpoint;
}

}
