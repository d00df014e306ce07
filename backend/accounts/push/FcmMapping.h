// Between push records and wire messages; for .cpp files only. A number that the other side doesn't know is an
// ArgumentOutOfRangeException.
#pragma once
#include "backend/accounts/push/FcmClient.h"
#include "fcm.pb.h"

namespace wire = nakama::api;

namespace Nakama {

// Holds no state. The first two groups read answers and the last one fills requests.
struct GrpcFcmProtoMapper {
    // Calls the two below for the blocks that are present, and passes on what they throw.
    static FcmTokenData MapTokenData(const wire::FcmTokenData& data);
    static FcmTokenAction MapTokenAction(const wire::FcmTokenAction& action);
    static FcmToken MapToken(const wire::FcmToken& token);

    static FcmSendEvent MapSendEvent(const wire::FcmSendEvent& event);
    static FcmConsumedEvent MapConsumedEvent(const wire::FcmConsumedEvent& event);
    // Combines the two above with the queue times, each of them optional.
    static FcmPushEvent MapPushEvent(const wire::FcmPushEvent& event);
    static std::vector<FcmPushEvent> MapPushEvents(
        const google::protobuf::RepeatedPtrField<wire::FcmPushEvent>& events);
    static FcmPush MapPush(const wire::FcmPush& push);

    // These throw before anything is sent, so the caller has to turn that into a failed task.
    static wire::MobilePlatform MapMobilePlatform(MobilePlatform platform);
    static wire::FcmConsumptionType MapConsumptionType(FcmConsumptionType consumptionType);
    static wire::FcmNotificationConsumption MapNotificationConsumption(const FcmNotificationConsumption& consumption);
};

}
