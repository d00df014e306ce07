#pragma once
#include "liveops/foundation/ui/EventReward.h"

// Hands over what an event gives. The mark that it was paid belongs into the same SavesTogether.
struct EventPayment {
    // In the order of payment.
    static constexpr EventRewardKind Kinds[] = {EventRewardKind::Coins, EventRewardKind::Booster1,
        EventRewardKind::Booster2, EventRewardKind::Booster3, EventRewardKind::EndlessLives};

    static bool CanPay(EventRewardKind kind);  // whoever takes it is there, and knows what the player has
    static bool CanPay(const EventReward& reward);
    static void Pay(EventRewardKind kind, int amount);
    static const char* ReportedName(EventRewardKind kind);
};
