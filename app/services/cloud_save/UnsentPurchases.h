#pragma once
#include "app/services/cloud_save/CloudAccount.h"
#include "app/services/cloud_save/ZubrikEconomyStorage.h"

namespace VroskTemplate::NakamaIntegration {

// What an account has bought on this device and no write has carried to the server yet. When another device is ahead
// and its record replaces the local economy, that comes on top: a payment isn't lost, and can't be in the record.
struct UnsentPurchases {
    static std::optional<EconomySnapshot> Of(const Identity& owner);
    static void Forget(const Identity& owner);  // durable; before the write leaves, so that nothing counts twice

    // What was bought while the device knew of no owner, because its own record was damaged, say, or while another
    // account than the owner's had signed in. An Identity without a name stands for nobody.
    static void GiveNobodysTo(const Identity& owner);

    // Notes what the player gains during its life. It stands within the grant's SavesTogether.
    class Grant {
    public:
        Grant();
        ~Grant();
        Grant(const Grant&) = delete;

    private:
        EconomySnapshot before;
    };
};

}
