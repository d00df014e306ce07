#include "app/services/cloud_save/KnownRecord.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/base/TypeTable.h"
#include <algorithm>

RECORD_TABLE(VroskTemplate::NakamaIntegration::KnownRecord, FIELD(seen), FIELD(sent), FIELD(sequence), FIELD(unheard),
    FIELD(device), FIELD(lastWrites));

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
}

void KnownRecord::NoteUnheard(const EconomySnapshot& snapshot) {
    constexpr size_t most = 8;
    if (unheard.size() == most) unheard.erase(unheard.begin());
    unheard.push_back(snapshot);
}

bool KnownRecord::IsOwn(const ZubrikEconomyStorage& record) const {
    return record.economy == seen || record.economy == sent || std::ranges::count(unheard, record.economy) > 0;
}

const EconomySnapshot& KnownRecord::ContainedIn(const ZubrikEconomyStorage& record) const {
    if (record.lastWrites.empty()) return record.economy == seen ? seen : sent;     // by a game that doesn't tell
    const auto checkpointIn = [&](const std::map<std::string, int64_t>& writes) {
        const auto write = writes.find(device);
        return write == writes.end() ? -1 : write->second;
    };
    const int64_t last = checkpointIn(record.lastWrites);
    if (last == checkpointIn(lastWrites)) return seen;
    if (sent != seen && sent.checkpoint == last) return sent;
    const auto arrived = std::ranges::find(unheard, last, &EconomySnapshot::checkpoint);
    return arrived == unheard.end() ? seen : *arrived;
}

void KnownRecord::Sign(ZubrikEconomyStorage& record) const {
    record.lastWrites = lastWrites;
    record.lastWrites[device] = record.economy.checkpoint;
}

}
