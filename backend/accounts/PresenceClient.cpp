#include "backend/accounts/PresenceClient.h"

#include "backend/accounts/AccountCalls.h"
#include "backend/core/GrpcClient.h"
#include "backend/core/WireRecords.h"

namespace Nakama {

namespace {
class GrpcPresenceClient final : public GrpcClient<IPresenceClient> {
public:
    GrpcPresenceClient() : GrpcClient("nakama.api.Presence") {}

    Task<PresencePingResult> PresencePingAsync(PresenceStatus status, PresenceMetadata metadata,
        std::string installationIdMutex, CancellationToken token) override {
        wire::PresencePingReq request;
        request.set_status(GrpcPresenceProtoMapper::MapStatus(status));
        if (!installationIdMutex.empty()) request.set_installation_id_mutex(installationIdMutex);
        request.mutable_metadata()->insert(metadata.begin(), metadata.end());
        return CancelledAsCancellation(
            SendAsUser<wire::PresencePingResp>("PresencePing", request, token, &GrpcPresenceProtoMapper::MapPingResult),
            token);
    }
};
}

std::shared_ptr<IPresenceClient> MakePresenceClient() { return std::make_shared<GrpcPresenceClient>(); }

}
