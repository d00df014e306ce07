#include "app/services/cloud_save/UnsentPurchases.h"

#include "app/services/cloud_save/FreshInstall.h"
#include "app/services/cloud_save/StoredText.h"
#include "app/services/cloud_save/ZubrikEconomyCoordinator.h"

namespace VroskTemplate::NakamaIntegration {

static std::string KeyOf(const Identity& owner) { return "ZubrikEconomy.UnsentPurchases.v1." + owner.AccountHash(); }

static const Identity Nobody;

// Another account that has signed in may take the device over soon, and has paid.
static Identity Buyer() {
    const auto& owner = ZubrikEconomyCoordinator::Get().Owner();
    const auto user = SignedInIdentity();
    return owner && (!user || user == owner) ? *owner : Nobody;
}

static EconomySnapshot Holdings() {
    LocalEconomy economy;
    economy.boundFields = FreshInstall::FieldsInUse() & (StarterBundlePurchased | InfiniteLivesExpiry);
    return economy.CaptureLocalSnapshot(0, {});
}

std::optional<EconomySnapshot> UnsentPurchases::Of(const Identity& owner) {
    const auto bought =
        Preferences::HasKey(KeyOf(owner)) ? ReadPreference<EconomySnapshot>(KeyOf(owner)) : std::nullopt;
    return bought && bought->IsValid() ? bought : std::nullopt;
}

// Before the account gets them: those that the disk still holds would be added again after a kill.
void UnsentPurchases::Forget(const Identity& owner) {
    if (!Preferences::HasKey(KeyOf(owner))) return;
    const std::string bought = Preferences::GetText(KeyOf(owner));
    Preferences::DeleteKey(KeyOf(owner));
    try {
        Preferences::Save();
    } catch (...) {
        Preferences::SetText(KeyOf(owner), bought);
        throw;
    }
}

UnsentPurchases::Grant::Grant() : before(Holdings()) {}

UnsentPurchases::Grant::~Grant() {
    const EconomySnapshot after = Holdings();
    if (after == before || FreshInstall::IsRemembered()) return;        // which counts all that is gained
    const Identity owner = Buyer();
    EconomySnapshot bought = Of(owner).value_or(EconomySnapshot());
    bought.AddGains(before, after);
    Preferences::SetText(KeyOf(owner), ToJson(bought));
}

void UnsentPurchases::GiveNobodysTo(const Identity& owner) {
    const auto nobodys = Of(Nobody);
    if (!nobodys) return;
    EconomySnapshot bought = Of(owner).value_or(EconomySnapshot());
    bought.AddGains({}, *nobodys);
    Preferences::SetText(KeyOf(owner), ToJson(bought));
    Preferences::DeleteKey(KeyOf(Nobody));
}

}
