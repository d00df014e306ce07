#pragma once
#include "engine/base/DateTime.h"
#include <string>
#include <vector>

struct NotificationChannel {
    std::string id, name, description;
    int importance = 3;                         // 1 to 5; 3 is the usual one
};

struct Notification {
    int id = 0;                                 // 0: one is chosen
    std::string channel, title, text, smallIcon, largeIcon;
    DateTime time;                              // local
    TimeSpan repeat;                            // none: it comes once
};

enum class NotificationStatus : uint8_t { Unknown, Scheduled, Delivered };

// Reminders that the device shows while the game is closed. A computer shows none: they stand in a
// list, and count as delivered when the device clock has passed their time.
class Notifications {
public:
    static bool IsAllowed();
    static bool IsAskingPlayer();
    static void AskPlayer();                    // for the permission; a computer's player agrees at once
    static void SetAllowed(bool allowed);       // what the player answers, and the present state

    static void AddChannel(NotificationChannel channel);    // replaces one of the same id
    static bool HasChannel(std::string_view id);

    static int Schedule(Notification notification);         // replaces one of the same id; gives the id
    static NotificationStatus Status(int id);
    static void Cancel(int id);
    static void CancelDelivered();              // takes those off the screen that were shown
    static const std::vector<Notification>& All();
};
