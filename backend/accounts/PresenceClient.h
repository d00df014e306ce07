#pragma once
#include "backend/core/NakamaServer.h"
#include "backend/core/Records.h"

namespace Nakama {

using PresenceMetadata = std::map<std::string, std::string>;

// The server's presence service.
class IPresenceClient : public INakamaClient {
public:
    virtual Task<PresencePingResult> PresencePingAsync(PresenceStatus status, PresenceMetadata metadata,
        std::string installationIdMutex, CancellationToken token = {}) = 0;
};

std::shared_ptr<IPresenceClient> MakePresenceClient();

}
