#pragma once
#include "backend/core/NakamaServer.h"

namespace Nakama {

// Makes channels to real servers: "https://…" is encrypted, "http://…" isn't. Each keeps the server's
// cookies for itself; the connections below are shared.
class GrpcChannelFactory final : public INakamaChannelFactory {
public:
    std::shared_ptr<INakamaChannel> CreateChannel(const std::string& serverUrl) override;

    // The first channel starts gRPC's threads, which takes longer than a frame has, so a worker does it. They stay
    // while somebody has a channel or what this gives.
    static Task<std::shared_ptr<void>> StartThreads();
};

// The cookies of one server, as it sets them. It has no lock of its own: the channel's calls end on other threads.
class CookieJar {
public:
    CookieJar(std::string host, bool isEncrypted) : host(std::move(host)), isEncrypted(isEncrypted) {}
    void Store(std::string_view setCookie, const std::string& path);        // "id=7; Path=/; Max-Age=60"
    std::string HeaderFor(const std::string& path) const;                   // "id=7; theme=dark", or empty

private:
    struct Cookie {
        std::string name, value, path;
        std::optional<DateTime> expires;
    };
    std::string host;
    bool isEncrypted;
    std::vector<Cookie> cookies;
};

}
