/*
 * Keeps notifications and channels in memory and hands nothing to the device. Whether one was
 * delivered isn't stored but worked out from the clock whenever it is asked.
 */
#include "engine/platform/Notifications.h"

#include "engine/base/PerRun.h"
#include <algorithm>

namespace {
struct NotificationState {
    // The answer is what AskPlayer will turn isAllowed into; after SetAllowed(false) asking
    // changes nothing.
    bool isAllowed = false, answer = true;
    std::vector<NotificationChannel> channels;
    std::vector<Notification> all;
    int lastId = 0;
};
}
static PerRun<NotificationState> state;

bool Notifications::IsAllowed() { return state->isAllowed; }
bool Notifications::IsAskingPlayer() { return false; }
void Notifications::AskPlayer() { state->isAllowed = state->answer; }
void Notifications::SetAllowed(bool allowed) { state->isAllowed = state->answer = allowed; }

void Notifications::AddChannel(NotificationChannel channel) {
    std::erase_if(state->channels, [&](const NotificationChannel& old) { return old.id == channel.id; });
    state->channels.push_back(std::move(channel));
}
bool Notifications::HasChannel(std::string_view id) {
    return std::any_of(state->channels.begin(), state->channels.end(),
        [&](const NotificationChannel& channel) { return channel.id == id; });
}

static auto Find(int id) {
    return std::find_if(
        state->all.begin(), state->all.end(), [&](const Notification& notification) { return notification.id == id; });
}

// An id of 0 takes the next free number: with 1 and 2 in the list and lastId at 0, the loop passes
// both and gives 3. The id is read before the notification is moved away.
int Notifications::Schedule(Notification notification) {
    while (!notification.id)
        if (Find(++state->lastId) == state->all.end()) notification.id = state->lastId;
    const int id = notification.id;
    const auto old = Find(id);
    if (old != state->all.end()) *old = std::move(notification);
    else state->all.push_back(std::move(notification));
    return id;
}

// A repeating one never counts as shown, so CancelDelivered leaves it in the list.
static bool WasShown(const Notification& notification) {
    return notification.repeat == TimeSpan() && notification.time <= DateTime::Now();
}

NotificationStatus Notifications::Status(int id) {
    const auto found = Find(id);
    if (found == state->all.end()) return NotificationStatus::Unknown;
    return WasShown(*found) ? NotificationStatus::Delivered : NotificationStatus::Scheduled;
}
void Notifications::Cancel(int id) {
    std::erase_if(state->all, [&](const Notification& notification) { return notification.id == id; });
}
void Notifications::CancelDelivered() { std::erase_if(state->all, WasShown); }
// The live list, not a copy: scheduling or cancelling while going through it can invalidate the
// iterators.
const std::vector<Notification>& Notifications::All() { return state->all; }
