#pragma once
#include "app/services/cloud_save/CloudAccount.h"
#include "app/services/cloud_save/ZubrikEconomyStorage.h"

namespace VroskTemplate::NakamaIntegration {

// What a device knows of an account's economy. Nobody's book, under an Identity without a name, holds what a player
// gains while the phone has no owner, and what a guest buys whose own economy is out of reach.
struct AccountBook {
    Identity owner;
    CountedEconomy held;                        // by the player, on this device
    CountedEconomy seen;                        // the account's record, as last read
    int64_t sequence = 0;                       // of that

    static std::optional<AccountBook> Of(const Identity& owner);
    static AccountBook Open(const Identity& owner);     // a new one where there is none
    static AccountBook FromEarlierGame(const Identity& owner, const EconomySnapshot& now);
    static std::optional<AccountBook> InSecondFile();
    void PutAside() const;                      // the caller saves
    void Remember() const;                      // in the second file, too, as what the player sees
    static void Close(const Identity& owner);

    void Count(const EconomySnapshot& now);     // what has changed since
    void CountAmounts(const std::vector<int64_t>& amounts, int64_t checkpoint);
    static std::string NameOf(const std::string& reason);       // of what is given once
    void TakeOver(const AccountBook& past);     // what its account hasn't been sent; what was spent was its own

    void See(const ZubrikEconomyStorage& record);
    void SeeSaved(const ZubrikEconomyStorage& record, const CountedEconomy& sent);      // read back after its write
    bool IsOldAnswer(const ZubrikEconomyStorage& record) const;
};

}
