/*
 * Holds the rewards of offers by product id, as read from a JSON text, for the current run.
 * ApplyFromJson replaces the whole table and TryGet looks up one row. The source description is
 * kept apart: whoever loads the text sets it, and it serves only the summaries.
 */
#include "liveops/offers/OfferIapRemoteRewardRegistry.h"

#include "engine/base/Content.h"
#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/base/PerRun.h"
#include "engine/base/Text.h"
#include <algorithm>

namespace {
struct OfferIapRemoteRewardsRoot {
    std::vector<OfferIapRemoteRewardRow> offers;
};
}

RECORD_TABLE(OfferIapRemoteRewardRow, FIELD(productId), FIELD(coinAmount), FIELD(extraSlotAmount),
    FIELD(moveBlockedBucketAmount), FIELD(fillABucketAmount), FIELD(lifeMinute), FIELD(grantsNoAds),
    FIELD(badgePercentMore));
RECORD_TABLE(OfferIapRemoteRewardsRoot, FIELD(offers));

static PerRun<std::vector<OfferIapRemoteRewardRow>> rows;
static PerRun<std::string> source;

void OfferIapRemoteRewardRegistry::ApplyFromJson(const std::string& json) {
    // Emptied before anything is read, so a blank or broken text leaves no rows of the former
    // table behind.
    rows->clear();
    if (IsBlank(json)) return;
    try {
        auto root = FromJson<OfferIapRemoteRewardsRoot>(json);
        if (!root) return;
        for (OfferIapRemoteRewardRow& row : root->offers) {     // of two for one product the last one counts
            // Only the table's ids are trimmed; TryGet compares the id it is given as it stands,
            // so one with spaces around it finds nothing.
            row.productId = Trim(row.productId);
            if (row.productId.empty()) continue;
            // The later row also moves to the end: A, B, A becomes B and the second A. Each id
            // thus stands once, and the first match in TryGet is the only one.
            std::erase_if(*rows, [&](const auto& earlier) { return earlier.productId == row.productId; });
            rows->push_back(std::move(row));
        }
    } catch (const std::exception& error) {
        LogWarning(
            "[OfferIapRemoteRewardRegistry] JSON ayrıştırılamadı, offer remote ödülleri devre dışı: {0}", error.what());
    }
}

// The source description stays as it was.
void OfferIapRemoteRewardRegistry::Clear() { rows->clear(); }
bool OfferIapRemoteRewardRegistry::IsLoaded() { return !rows->empty(); }

const OfferIapRemoteRewardRow* OfferIapRemoteRewardRegistry::TryGet(const std::string& productId) {
    const auto found = std::find_if(
        rows->begin(), rows->end(), [&](const OfferIapRemoteRewardRow& row) { return row.productId == productId; });
    // The pointer leads into the table itself and holds only until the next ApplyFromJson or
    // Clear, so it must not be kept.
    return found == rows->end() ? nullptr : &*found;
}

std::string OfferIapRemoteRewardRegistry::LoadDefaultJsonFromResources() {
    std::string text;
    // Only returns the text; the caller has to pass it to ApplyFromJson for the rows to change.
    Content::Read(Format("settings/{0}.json", DefaultResourceName), text);
    return text;
}

void OfferIapRemoteRewardRegistry::SetLastLoadSourceDescription(const std::string& description) {
    source = description;
}
const std::string& OfferIapRemoteRewardRegistry::LastLoadSourceDescription() { return *source; }

std::string OfferIapRemoteRewardRegistry::GetDiagnosticsSummary() {
    if (!IsLoaded()) return "registry: boş (offer IAP ödülleri productRewards / jsonShop yoluna düşer)";
    std::vector<std::string> ids;
    for (const OfferIapRemoteRewardRow& row : *rows) ids.push_back(row.productId);
    return Format("registry: {0} satır [{1}]", rows->size(), Join(ids, ", "));
}

std::string OfferIapRemoteRewardRegistry::GetLastJsonLoadSourceSummary() {
    if (source->empty()) return "Nothing loaded yet";
    // The order matters: the exact match comes before the searches for a part, so it wins even if
    // its text contains one of them. A description that fits none is returned unchanged.
    if (*source == SourceRuntimeResourcesFallback) return "Built-in table, loaded by the purchase manager";
    if (Contains(*source, DefaultResourceName)) return "Built-in table, loaded at the start";
    if (Contains(*source, "Ombrel")) return "Remote configuration";
    if (source->starts_with("InitializeManager")) return "The first scene's own table";
    return *source;
}
