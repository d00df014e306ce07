#include "app/services/cloud_save/KnownRecord.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/base/TypeTable.h"
#include <algorithm>

RECORD_TABLE(VroskTemplate::NakamaIntegration::KnownRecord, FIELD(seen), FIELD(sent), FIELD(sequence), FIELD(unheard));

namespace VroskTemplate::NakamaIntegration {

static std::string KeyOf(const Identity& owner) { return "ZubrikEconomy.KnownRecord.v1." + owner.AccountHash(); }

std::optional<KnownRecord> KnownRecord::Of(const Identity& owner) {
    return Preferences::HasKey(KeyOf(owner)) ? ReadPreference<KnownRecord>(KeyOf(owner)) : std::nullopt;
}

void KnownRecord::Remember(const Identity& owner) const { Preferences::SetText(KeyOf(owner), ToJson(*this)); }

void KnownRecord::NoteUnheard(const EconomySnapshot& snapshot) {
    constexpr size_t most = 8;
    if (unheard.size() == most) unheard.erase(unheard.begin());
    unheard.push_back(snapshot);
}

bool KnownRecord::IsOwn(const ZubrikEconomyStorage& record) const {
    return record.economy == seen || record.economy == sent || std::ranges::count(unheard, record.economy) > 0;
}

}
