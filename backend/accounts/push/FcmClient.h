// Push notifications on the server: the device's token, and what became of messages. Times are Unix seconds.
#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/core/Records.h"

namespace Nakama {

enum class FcmTokenActionType { None, Create, Resend, Delete, Revoke };
enum class FcmConsumptionType { Clicked, AppAlreadyOpen };
enum class FcmSendStatus { Failure, Success, NoToken, RateLimited, NoPushData, Disabled, Revoked };
using FcmTexts = std::map<std::string, std::string>;

struct FcmToken {
    std::string token;
    MobilePlatform platform = MobilePlatform::Android;
    int64_t createdUnix = 0;
};
struct FcmTokenAction {
    FcmTokenActionType actionType = FcmTokenActionType::None;
    int64_t unixTime = 0;
};
struct FcmTokenData {
    std::optional<FcmTokenAction> lastAction;
    std::optional<FcmToken> token;
};
struct FcmNotificationConsumption {
    std::string messageId;
    int64_t openedUnix = 0;
    FcmConsumptionType consumptionType = FcmConsumptionType::Clicked;
};

struct FcmPush {
    std::string id;
    FcmTexts titles, contents, data;
    std::string notificationType;
};
struct FcmQueueEvent {
    int64_t enqueuedUnix = 0, scheduledUnix = 0;
};
struct FcmSendEvent {
    FcmSendStatus status = FcmSendStatus::Failure;
    int64_t unixTime = 0;
    std::string messageId, userId;
};
struct FcmConsumedEvent {
    FcmConsumptionType consumptionType = FcmConsumptionType::Clicked;
    int64_t serverUnix = 0, clientUnix = 0;
};
struct FcmPushEvent {
    std::string pushId;
    std::optional<FcmQueueEvent> queueEvent;
    std::optional<FcmSendEvent> sendEvent;
    std::optional<FcmConsumedEvent> consumedEvent;
};

// One call for each operation. A wrong argument fails the task, unsent, and so does a number in the answer
// that this build doesn't know; only an update or delete, which has happened by then, answers none for it.
class IFcmClient : public INakamaClient {
public:
    virtual Task<std::optional<FcmTokenData>> GetToken(CancellationToken token = {}) = 0;
    virtual Task<std::optional<FcmTokenData>> UpdateToken(
        std::string pushToken, MobilePlatform platform, CancellationToken token = {}) = 0;
    virtual Task<std::optional<FcmTokenData>> DeleteToken(CancellationToken token = {}) = 0;
    virtual Task<void> NotificationConsumed(std::string messageId, int64_t openedUnix,
        FcmConsumptionType consumptionType, CancellationToken token = {}) = 0;
    // Gives the ids that the server took.
    virtual Task<std::vector<std::string>> NotificationsConsumed(
        std::vector<FcmNotificationConsumption> consumptions, CancellationToken token = {}) = 0;
    virtual Task<std::optional<FcmSendEvent>> SendPushDebug(
        std::string userId, std::string title, std::string body, FcmTexts data = {}, CancellationToken token = {}) = 0;
    virtual Task<std::vector<FcmPushEvent>> GetUserEventsDebug(std::string userId, CancellationToken token = {}) = 0;
    virtual Task<std::optional<FcmPush>> GetPushDebug(std::string pushId, CancellationToken token = {}) = 0;
};

// The game doesn't register one: a build that gets tokens from the platform does.
std::shared_ptr<IFcmClient> MakeFcmClient();

}
