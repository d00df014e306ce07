#include "backend/core/GrpcChannel.h"

#include "engine/async/MainThread.h"
#include "engine/base/Text.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include <grpcpp/generic/generic_stub.h>
#include <grpcpp/grpcpp.h>
#include <google/protobuf/message.h>
#include <mutex>
#include <set>

namespace Nakama {

// gRPC ends the process over a header with other characters, such as those of a damaged token.
static bool CanBeSent(const std::string& headerValue) {
    return std::all_of(
        headerValue.begin(), headerValue.end(), [](char letter) { return letter >= ' ' && letter <= '~'; });
}

// ---- Cookies

void CookieJar::Store(std::string_view setCookie, const std::string& path) {
    const std::vector<std::string> parts = Split(setCookie, ";");
    const size_t equals = parts[0].find('=');
    if (equals == parts[0].npos) return;
    Cookie cookie;
    cookie.name = Trim(std::string_view(parts[0]).substr(0, equals));
    cookie.value = Trim(std::string_view(parts[0]).substr(equals + 1));
    cookie.path = path.substr(0, std::max<size_t>(path.rfind('/'), 1));
    for (size_t i = 1; i < parts.size(); i++) {
        const size_t at = std::min(parts[i].find('='), parts[i].size());
        const std::string_view key = Trim(std::string_view(parts[i]).substr(0, at)),
                               value = at < parts[i].size() ? Trim(std::string_view(parts[i]).substr(at + 1)) : "";
        int64_t seconds = 0;
        if (EqualsIgnoringCase(key, "path") && value.starts_with('/')) cookie.path = value;
        if (EqualsIgnoringCase(key, "expires") && !cookie.expires)
            if (auto date = DateTime::TryParse(value)) cookie.expires = date->ToUtc();
        if (EqualsIgnoringCase(key, "max-age") && TryParseInt(value, seconds))
            cookie.expires = DateTime::UtcNow().AddSeconds(double(std::clamp<int64_t>(seconds, -1, 1'000'000'000)));
    }
    std::erase_if(cookies, [&](const Cookie& old) { return old.name == cookie.name && old.path == cookie.path; });
    if (!cookie.name.empty() && CanBeSent(cookie.name + cookie.value) &&
        (!cookie.expires || *cookie.expires > DateTime::UtcNow()))
        cookies.push_back(std::move(cookie));
}

std::string CookieJar::HeaderFor(const std::string& path) const {
    std::string header;
    for (const Cookie& cookie : cookies) {
        const bool isBelow =
            path.starts_with(cookie.path) &&
            (path.size() == cookie.path.size() || cookie.path.ends_with('/') || path[cookie.path.size()] == '/');
        if (!isBelow || (cookie.expires && *cookie.expires <= DateTime::UtcNow())) continue;
        header += (header.empty() ? "" : "; ") + cookie.name + "=" + cookie.value;
    }
    return header;
}

// ---- Calls

namespace {
struct CallState {
    grpc::ClientContext context;                // one for each sending
    grpc::ByteBuffer request, answer;
    std::shared_ptr<Message> response;
    TaskSource<std::shared_ptr<const Message>> responseSource;
    TaskSource<NakamaMetadata> headersSource;
    CancellationCallback onCancel;

    std::mutex lock;                            // of what follows
    std::optional<RpcStatus> status;
    NakamaMetadata trailers;
};

// What the channel and its calls share; callbacks of gRPC come from its own threads.
struct Shared {
    std::mutex lock;
    CookieJar cookies;
    std::set<std::shared_ptr<CallState>> underWay;
    bool isShutDown = false;
    TaskSource<void> drained;

    bool Enter(const std::shared_ptr<CallState>& call) {
        std::lock_guard guard(lock);
        if (!isShutDown) underWay.insert(call);
        return !isShutDown;
    }
    void Leave(const std::shared_ptr<CallState>& call) {
        std::lock_guard guard(lock);
        underWay.erase(call);
        if (isShutDown && underWay.empty()) drained.TrySetResult();
    }
    void Shutdown() {
        std::set<std::shared_ptr<CallState>> cancelled;
        {
            std::lock_guard guard(lock);
            isShutDown = true;
            cancelled = underWay;
            if (underWay.empty()) drained.TrySetResult();
        }
        for (const std::shared_ptr<CallState>& call : cancelled)
            call->context.TryCancel();     // may end the call right here
    }
};
}

static NakamaMetadata ToMetadata(const std::multimap<grpc::string_ref, grpc::string_ref>& entries) {
    NakamaMetadata metadata;
    for (const auto& [key, value] : entries) metadata.Add({key.data(), key.size()}, {value.data(), value.size()});
    return metadata;
}

static void End(CallState& call, const grpc::Status& status, Shared& shared, const std::string& method) {
    const NakamaMetadata headers = ToMetadata(call.context.GetServerInitialMetadata()),
                         trailers = ToMetadata(call.context.GetServerTrailingMetadata());
    {
        std::lock_guard guard(shared.lock);
        for (const NakamaMetadata::Entry& entry : headers.Entries())
            if (EqualsIgnoringCase(entry.key, "set-cookie")) shared.cookies.Store(entry.value, method);
    }
    RpcStatus end{StatusCode(status.error_code()), status.error_message()};
    if (status.ok()) {
        grpc::Slice bytes;
        const bool isRead =
            call.answer.Length() == 0 || (call.answer.DumpToSingleSlice(&bytes).ok() &&
                                             call.response->ParseFromArray(bytes.begin(), int(bytes.size())));
        if (!isRead) end = {StatusCode::Internal, "The server's answer can't be read."};
    }
    {
        std::lock_guard guard(call.lock);
        call.status = end;
        call.trailers = trailers;
    }
    call.headersSource.TrySetResult(headers);
    if (end.code == StatusCode::OK) call.responseSource.TrySetResult(std::move(call.response));
    else call.responseSource.TrySetException(RpcException(end, trailers));
}

static AsyncUnaryCall HandleOf(const std::shared_ptr<CallState>& call) {
    const auto ended = [call](auto read) {
        std::lock_guard guard(call->lock);
        if (!call->status) throw InvalidOperationException("The call hasn't ended yet.");
        return read(*call);
    };
    return {call->responseSource.Task(), call->headersSource.Task(),
        [ended] { return ended([](const CallState& call) { return *call.status; }); },
        [ended] { return ended([](const CallState& call) { return call.trailers; }); },
        [call] { call->context.TryCancel(); }};
}

// A call that ends before anything is sent.
static AsyncUnaryCall Refused(const std::shared_ptr<CallState>& call, const RpcStatus& status) {
    call->status = status;
    call->headersSource.TrySetResult(NakamaMetadata());
    call->responseSource.TrySetException(RpcException(status));
    return HandleOf(call);
}

// ---- Channels

// What gRPC wants to know of "https://example.com:7349/".
namespace {
struct Address {
    explicit Address(std::string_view url) {
        isEncrypted = !StartsWithIgnoringCase(url, "http://");
        if (const size_t scheme = url.find("://"); scheme != url.npos) url.remove_prefix(scheme + 3);
        target = url.substr(0, url.find('/'));
        const size_t colon = target.rfind(':');
        if (colon == target.npos || target.ends_with(']')) target += isEncrypted ? ":443" : ":80";
        isLocal = target.starts_with("localhost:") || target.starts_with("127.") || target.starts_with("[::1]:");
    }
    std::string target;
    bool isEncrypted, isLocal;
};

class GrpcChannel final : public INakamaChannel {
public:
    explicit GrpcChannel(const Address& address) : channel(MakeChannel(address)), stub(channel) {}
    ~GrpcChannel() override { shared->Shutdown(); }

    void OnConnectivityChanged(NetworkState state) {
        if (state == NetworkState::Connected) grpc::experimental::ChannelResetConnectionBackoff(channel.get());
    }

    AsyncUnaryCall AsyncUnary(UnaryCall request) override {
        const auto call = std::make_shared<CallState>();
        call->response = request.newResponse();
        for (const NakamaMetadata::Entry& header : request.headers.Entries()) {
            if (!CanBeSent(header.value))
                return Refused(
                    call, {StatusCode::Internal, "The header '" + header.key + "' has characters that can't be sent."});
            call->context.AddMetadata(header.key, header.value);
        }
        {
            std::lock_guard guard(shared->lock);
            if (const std::string cookies = shared->cookies.HeaderFor(request.method); !cookies.empty())
                call->context.AddMetadata("cookie", cookies);
        }
        if (request.timeoutSeconds)
            call->context.set_deadline(
                std::chrono::system_clock::now() + std::chrono::microseconds(int64_t(*request.timeoutSeconds * 1e6)));
        grpc::Slice bytes(request.request->SerializeAsString());
        call->request = grpc::ByteBuffer(&bytes, 1);

        if (!shared->Enter(call))
            return Refused(call, {StatusCode::Unavailable, "The channel was shut down."});     // nobody cancelled it
        stub.UnaryCall(&call->context, request.method, {}, &call->request, &call->answer,
            [held = call, shared = shared, method = request.method](grpc::Status status) mutable {
                End(*held, status, *shared, method);
                shared->Leave(held);
                MainThread::Post([last = std::move(held)] {
                });      // with it may go the channel, which mustn't end on a thread of its own
            });
        call->onCancel = request.token.OnCancel([weak = std::weak_ptr(call)] {
            if (auto running = weak.lock()) running->context.TryCancel();
        });
        return HandleOf(call);
    }

    Task<void> ShutdownAsync() override {
        shared->Shutdown();
        return shared->drained.Task();
    }

private:
    static std::shared_ptr<grpc::Channel> MakeChannel(const Address& address) {
        grpc::ChannelArguments arguments;
        arguments.SetInt(GRPC_ARG_MAX_RECONNECT_BACKOFF_MS, 5000);          // who calls has a back-off of his own
        if (address.isLocal) arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
        return grpc::CreateCustomChannel(address.target,
            address.isEncrypted ? grpc::SslCredentials({}) : grpc::InsecureChannelCredentials(), arguments);
    }
    std::shared_ptr<grpc::Channel> channel;
    grpc::GenericStub stub;
    std::shared_ptr<Shared> shared = std::make_shared<Shared>();
};
}

std::shared_ptr<INakamaChannel> GrpcChannelFactory::CreateChannel(const std::string& serverUrl) {
    const auto channel = std::make_shared<GrpcChannel>(Address(serverUrl));
    if (auto network = DravikServices::TryGet<IConnectivityService>())
        network->onConnectivityChanged.Add(channel, &GrpcChannel::OnConnectivityChanged);
    return channel;
}

}
