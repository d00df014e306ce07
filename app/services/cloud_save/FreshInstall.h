#pragma once
#include "app/services/cloud_save/LocalEconomy.h"

namespace VroskTemplate::NakamaIntegration {

// An installation from its first start until its economy has an owner, or one from before the cloud save. It remembers
// the starting gifts, for they tell what the player has earned or bought since: that is theirs on top of whatever their
// account holds.
struct FreshInstall {
    static void Detect();  // before the first scene writes anything
    static bool IsRemembered();
    static void Forget();

    static void NoteStartingGrants(EconomySnapshot now);
    static EconomySnapshot Gifts();
    static int FieldsInUse();  // the recovery fields that hold something of the player's
    static EconomySnapshot AddGains(EconomySnapshot account, const EconomySnapshot& local);

    // An installation whose owner's backup was lost begins anew with what is left: the account's record knows that
    // better, but not what has changed since. What was bought meanwhile must be in the account already.
    static void NoteLoss();
    static void NoteOlderState();  // the same once more, with the coins that have been mended since
    static EconomySnapshot AddChangesSinceLoss(
        EconomySnapshot account, const Identity& identity, const std::optional<EconomySnapshot>& bought);
};

}
