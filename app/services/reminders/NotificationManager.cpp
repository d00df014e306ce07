/*
 * Schedules seven weekly reminders and renews them when the player has answered the permission
 * question, when the game is paused and when the language changes. These requests meet in
 * CheckAndScheduleEveningNotification, which lets one routine run at a time. The routine waits for
 * the texts, reads them in the current language and hands them on for scheduling. The ids are
 * fixed, so a renewal addresses the same seven reminders.
 */
#include "app/services/reminders/NotificationManager.h"

#include "app/startup/language/LocalizationManager.h"
#include "engine/async/Routine.h"
#include "engine/base/Log.h"
#include "engine/base/TypeTable.h"
#include "engine/platform/Notifications.h"
#include "engine/ui/Texts.h"

TYPE_TABLE(NotificationManager, Component);

PerRun<Ref<NotificationManager>> NotificationManager::instance;

// The reminders take 18000 for Monday to 18006 for Sunday. The keys below must keep that order,
// because one index picks id, text and weekday.
static constexpr int FirstId = 18000;
static constexpr const char* TextKeys[] = {"NOTIF_PERIODIC_MON", "NOTIF_PERIODIC_TUE", "NOTIF_PERIODIC_WED",
    "NOTIF_PERIODIC_THU", "NOTIF_PERIODIC_FRI", "NOTIF_PERIODIC_SAT", "NOTIF_PERIODIC_SUN"};

static Notification Make(int id, const std::string& title, const std::string& text, DateTime time) {
    return {.id = id,
        .channel = NotificationManager::CHANNEL_ID,
        .title = title,
        .text = text,
        .smallIcon = "game_icon_small",
        .largeIcon = "game_icon_large",
        .time = time};
}
// A delivered one stays as it is until it is taken off the screen.
static void CheckAndSchedule(Notification notification) {
    if (Notifications::Status(notification.id) != NotificationStatus::Delivered)
        Notifications::Schedule(std::move(notification));
}

void NotificationManager::OnWake() {
    // The first component stays the instance, and a later one removes itself.
    if (instance && instance != this) Destroy();
    else instance = this;
}
void NotificationManager::OnStart() { AskPlayer(); }
void NotificationManager::OnPause(bool paused) {
    if (paused) CheckAndScheduleEveningNotification();
}

bool NotificationManager::HasPermission() { return Notifications::IsAllowed(); }

Routine NotificationManager::AskPlayer() {
    Notifications::AskPlayer();
    // Permission is only known once the question is closed. A refusal needs no branch here, as the
    // call below checks for it.
    co_await Until([] { return !Notifications::IsAskingPlayer(); });
    CheckAndScheduleEveningNotification();
}

std::string NotificationManager::GetLocalizedNotificationText(std::string_view key, std::string_view fallback) {
    return LocalizationManager::GetLocalizedString(LOCALIZATION_TABLE, key, fallback);
}

void NotificationManager::CheckAndScheduleEveningNotification() {
    if (!HasPermission()) return;
    // While a routine runs, a request only sets the flag, and several of them lead to one more
    // round.
    if (_scheduleNotificationsRoutine) _rescheduleNotifications = true;
    else _scheduleNotificationsRoutine = ScheduleEveningNotificationsWhenLocalizationReady();
}

Routine NotificationManager::ScheduleEveningNotificationsWhenLocalizationReady() {
    do {
        // Cleared before the wait, so a request that comes during it brings another round, with
        // the texts of that time.
        _rescheduleNotifications = false;
        co_await Until([] { return Texts::IsReady(); });
        // In a do loop, continue goes to the condition at the end, so a request noted meanwhile is
        // still served.
        if (!HasPermission()) continue;
        if (!Texts::IsTableLoaded(LOCALIZATION_TABLE)) {
            LogWarning(
                "[NotificationManager] Notification localization table could not be loaded; scheduling was skipped.");
            continue;
        }
        std::array<std::string, 7> texts;
        for (size_t day = 0; day < texts.size(); day++) texts[day] = GetLocalizedNotificationText(TextKeys[day]);
        ScheduleEveningNotifications(GetLocalizedNotificationText(LOCALIZATION_TITLE, "Zubrik"), texts);
    } while (_rescheduleNotifications);
}

void NotificationManager::ScheduleEveningNotifications(
    const std::string& title, const std::array<std::string, 7>& texts) {
    if (!Notifications::HasChannel(CHANNEL_ID))
        Notifications::AddChannel({.id = CHANNEL_ID, .name = "Notification", .description = "Generic notifications"});
    // Must come before the loop: CheckAndSchedule passes over a delivered reminder, so one still
    // on the screen would not be renewed.
    Notifications::CancelDelivered();
    const TimeSpan evening = TimeSpan::FromHours(18);
    for (int day = 0; day < 7; day++) {
        Notification reminder = Make(FirstId + day, title, texts[size_t(day)],
            GetNextDayTimeOfWeek(DayOfWeek((day + 1) % 7), evening) + evening);
        reminder.repeat = TimeSpan::FromDays(7);
        CheckAndSchedule(std::move(reminder));
    }
    if (!std::exchange(logged, true)) LogWarning("ANDROID: 18:00 notifications are set!");
}

void NotificationManager::ReScheduleNotification(
    int id, const std::string& title, const std::string& text, DateTime localTime) {
    CheckAndSchedule(Make(id, title, text, localTime));
}
void NotificationManager::ScheduleNotification(const std::string& title, const std::string& text, DateTime localTime) {
    // Each of these has the id 0, and unlike ReScheduleNotification this doesn't look at whether
    // one was delivered.
    Notifications::Schedule(Make(0, title, text, localTime));
}

DateTime NotificationManager::GetNextDayOfWeek(DayOfWeek day) {
    const DateTime today = DateTime::Now().Date();
    // Adding 7 keeps the remainder from going negative: from Wednesday (3) to Monday (1) it is (1
    // - 3 + 7) % 7 = 5 days. Today's own weekday gives 0.
    return today.AddDays((int(day) - int(today.DayOfWeek()) + 7) % 7);
}

DateTime NotificationManager::GetNextDayTimeOfWeek(DayOfWeek day, TimeSpan timeOfDay) {
    const DateTime midnight = GetNextDayOfWeek(day);
    // A span of a day or more is logged as an error and gets the plain midnight, without the step
    // to next week.
    if (timeOfDay >= TimeSpan::FromDays(1)) {
        LogError("localSpan is bigger than 1 day. This method is meant to only use max of 24 hours span!");
        return midnight;
    }
    // The exact moment counts as past: for Monday 18:00, asking on Monday at 17:59 gives today's
    // midnight, and at 18:00 that of the Monday after. Otherwise the reminder would start at a
    // time already gone.
    return DateTime::Now() >= midnight + timeOfDay ? midnight.AddDays(7) : midnight;
}
