#include "backend/accounts/PresenceClient.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"
#include "presence.pb.h"

namespace Nakama {

namespace {
class GrpcPresenceClient final : public GrpcClient<IPresenceClient> {
public:
    GrpcPresenceClient() : GrpcClient("nakama.api.Presence") {}

    Task<PresencePingResult> PresencePingAsync(PresenceStatus status, PresenceMetadata metadata,
        std::string installationIdMutex, CancellationToken token) override {
        wire::PresencePingReq request;
        request.set_status(wire::PresenceStatus(KnownOrFirst(int(status), PresenceStatus::InGame)));
        if (!installationIdMutex.empty()) request.set_installation_id_mutex(installationIdMutex);
        request.mutable_metadata()->insert(metadata.begin(), metadata.end());
        return CancelledAsCancellation(
            SendAsUser<wire::PresencePingResp>("PresencePing", request, token, &MapPingResult), token);
    }

private:
    static PresencePingResult MapPingResult(const wire::PresencePingResp& answer) {
        return {KnownOrFirst(answer.installation_mutex_status(), PresenceInstallationMutexStatus::Conflict),
            answer.next_ping_in_secs()};
    }
};
}

std::shared_ptr<IPresenceClient> MakePresenceClient() { return std::make_shared<GrpcPresenceClient>(); }

}
