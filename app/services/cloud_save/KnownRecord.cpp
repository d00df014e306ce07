#include "app/services/cloud_save/KnownRecord.h"

#include "app/services/cloud_save/StoredText.h"
#include "engine/base/TypeTable.h"

RECORD_TABLE(VroskTemplate::NakamaIntegration::KnownRecord, FIELD(seen), FIELD(sent));

namespace VroskTemplate::NakamaIntegration {

static std::string KeyOf(const Identity& owner) { return "ZubrikEconomy.KnownRecord.v1." + owner.AccountHash(); }

std::optional<KnownRecord> KnownRecord::Of(const Identity& owner) {
    return Preferences::HasKey(KeyOf(owner)) ? ReadPreference<KnownRecord>(KeyOf(owner)) : std::nullopt;
}

void KnownRecord::Remember(const Identity& owner) const { Preferences::SetText(KeyOf(owner), ToJson(*this)); }

}
