#pragma once
#include "engine/async/Routine.h"
#include "engine/base/DateTime.h"
#include "engine/base/PerRun.h"
#include "engine/scene/Component.h"
#include <array>

// Keeps a reminder for each weekday at 18:00 scheduled on the device, in the player's language. Asks for the
// permission at the start and renews the schedule whenever the game goes to the background. One for the run.
class NotificationManager : public Component {
public:
    static PerRun<Ref<NotificationManager>> instance;
    static constexpr const char* CHANNEL_ID = "gamedefault_id";
    static constexpr const char* LOCALIZATION_TABLE = "Notifications";
    static constexpr const char* LOCALIZATION_TITLE = "Zubrik";         // key of the title

    static bool HasPermission();
    void CheckAndScheduleEveningNotification();
    void LocalizationChanged(const std::string&) { CheckAndScheduleEveningNotification(); }
    static std::string GetLocalizedNotificationText(std::string_view key, std::string_view fallback = "");
    // Once, under that id.
    void ReScheduleNotification(int id, const std::string& title, const std::string& text, DateTime localTime);
    void ScheduleNotification(const std::string& title, const std::string& text, DateTime localTime);
    static DateTime GetNextDayOfWeek(DayOfWeek day);        // its midnight; today counts
    static DateTime GetNextDayTimeOfWeek(DayOfWeek day, TimeSpan timeOfDay);  // the midnight before the next such time

protected:
    void OnWake() override;
    void OnStart() override;
    void OnPause(bool paused) override;

private:
    Routine AskPlayer();
    Routine ScheduleEveningNotificationsWhenLocalizationReady();
    // Monday first.
    void ScheduleEveningNotifications(const std::string& title, const std::array<std::string, 7>& texts);

    Routine _scheduleNotificationsRoutine;
    bool _rescheduleNotifications = false;  // it was asked for while one ran
    bool logged = false;
};
