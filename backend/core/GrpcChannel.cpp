/*
 * Sends unary calls through gRPC and hands their results back as tasks. AsyncUnary fills a
 * CallState with headers, cookies and a time limit, enters it in Shared and starts it; gRPC's
 * callback then runs End, which stores new cookies and completes the tasks, and Leave, which lets
 * a shutdown finish. Shared can outlive its channel while calls still run, and its lock guards the
 * cookies and the set of running calls. A call's own lock guards its final status and trailers.
 */
#include "backend/core/GrpcChannel.h"

#include "backend/core/ScriptedCalls.h"
#include "engine/async/DelayClock.h"
#include "engine/async/MainThread.h"
#include "engine/async/MainThreadQueue.h"
#include "engine/async/Worker.h"
#include "engine/base/Text.h"
#include "sdk/AppServices.h"
#include "sdk/DravikServices.h"
#include <google/protobuf/message.h>
#include <grpcpp/generic/generic_stub.h>
#include <grpcpp/grpcpp.h>
#include <mutex>
#include <set>

namespace Nakama {

// gRPC ends the process over a header with other characters, such as those of a damaged token.
static bool CanBeSent(const std::string& headerValue) {
    // Printable ASCII from space to '~' passes, and so does an empty value.
    return std::all_of(
        headerValue.begin(), headerValue.end(), [](char letter) { return letter >= ' ' && letter <= '~'; });
}

// ---- Cookies

// A cookie for "example.com" belongs to that host and to those below it.
static bool IsWithin(const std::string& host, std::string_view domain) {
    if (domain.starts_with('.')) domain.remove_prefix(1);
    const bool isNumeric = host.find_first_not_of("0123456789.") == host.npos;
    // A domain without a dot, such as "com", matches just a host of exactly that name.
    return domain.empty() || EqualsIgnoringCase(host, domain) ||
           (!isNumeric && Contains(domain, ".") && EndsWithIgnoringCase(host, "." + std::string(domain)));
}

// A cookie that an attribute rules out returns before the jar is changed, so an older one of the
// same name and path stays.
void CookieJar::Store(std::string_view setCookie, const std::string& path) {
    const std::vector<std::string> parts = Split(setCookie, ";");
    const size_t equals = parts[0].find('=');
    if (equals == parts[0].npos) return;
    Cookie cookie;
    cookie.name = Trim(std::string_view(parts[0]).substr(0, equals));
    cookie.value = Trim(std::string_view(parts[0]).substr(equals + 1));
    // The default path is the method's up to its last slash: "/nakama.api.Nakama/Echo" gives
    // "/nakama.api.Nakama". At least one character is kept, so "/Echo" gives "/".
    cookie.path = path.substr(0, std::max<size_t>(path.rfind('/'), 1));
    for (size_t i = 1; i < parts.size(); i++) {
        // An attribute without '=', such as "Secure", is all key and has an empty value.
        const size_t at = std::min(parts[i].find('='), parts[i].size());
        const std::string_view key = Trim(std::string_view(parts[i]).substr(0, at)),
                               value = at < parts[i].size() ? Trim(std::string_view(parts[i]).substr(at + 1)) : "";
        int64_t seconds = 0;
        if (EqualsIgnoringCase(key, "secure") && !isEncrypted) return;
        if (EqualsIgnoringCase(key, "domain") && !IsWithin(host, value)) return;
        if (EqualsIgnoringCase(key, "path") && value.starts_with('/')) cookie.path = value;
        // Max-Age wins over Expires in either order: it overwrites an earlier date, and a date
        // that comes after it is ignored.
        if (EqualsIgnoringCase(key, "expires") && !cookie.expires)
            if (auto date = DateTime::TryParse(value)) cookie.expires = date->ToUtc();
        if (EqualsIgnoringCase(key, "max-age") && TryParseInt(value, seconds))
            cookie.expires = DateTime::UtcNow().AddSeconds(double(std::clamp<int64_t>(seconds, -1, 1'000'000'000)));
    }
    // The old cookie goes before the new one is judged. That is how a server deletes one: with
    // "id=; Max-Age=0" the old "id" is erased, and the new one, already expired, isn't added.
    std::erase_if(cookies, [&](const Cookie& old) { return old.name == cookie.name && old.path == cookie.path; });
    if (!cookie.name.empty() && CanBeSent(cookie.name + cookie.value) &&
        (!cookie.expires || *cookie.expires > DateTime::UtcNow()))
        cookies.push_back(std::move(cookie));
}

std::string CookieJar::HeaderFor(const std::string& path) const {
    std::string header;
    for (const Cookie& cookie : cookies) {
        // The match must end at a whole path segment: "/a" covers "/a" and "/a/b", but not "/ab".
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
// gRPC works on context, request and answer by pointer until its callback has run, so the callback
// holds a shared pointer to this state.
struct CallState {
    grpc::ClientContext context;                // one for each sending
    grpc::ByteBuffer request, answer;
    std::shared_ptr<Message> response;
    TaskSource<std::shared_ptr<const Message>> responseSource;
    TaskSource<NakamaMetadata> headersSource;
    CancellationCallback onCancel;
    uint64_t scriptedId = 0;                    // see ScriptedCalls; 0 in real time
    std::atomic<bool> isOverdue = false;        // by the held clock

    void Cancel() {
        ScriptedCalls::Cancelled(scriptedId);
        // Since End may run inside this call, the caller must hold neither the call's lock nor
        // that of Shared, both of which End takes.
        context.TryCancel();                    // may end the call right here
    }

    std::mutex lock;                            // of what follows
    std::optional<RpcStatus> status;
    NakamaMetadata trailers;
};

// What the channel and its calls share; callbacks of gRPC come from its own threads.
struct Shared {
    explicit Shared(CookieJar cookies) : cookies(std::move(cookies)) {}
    std::mutex lock;
    CookieJar cookies;
    std::set<std::shared_ptr<CallState>> underWay;
    bool isShutDown = false;
    TaskSource<void> drained;

    // Test and insertion share one lock with Shutdown, so a call is either refused here or found
    // there and cancelled.
    bool Enter(const std::shared_ptr<CallState>& call) {
        std::lock_guard guard(lock);
        if (!isShutDown) underWay.insert(call);
        return !isShutDown;
    }
    void Leave(const std::shared_ptr<CallState>& call) {
        std::lock_guard guard(lock);
        underWay.erase(call);
        // The last call to leave after a shutdown completes the task that ShutdownAsync gave out.
        if (isShutDown && underWay.empty()) drained.TrySetResult();
    }
    void Shutdown() {
        // The calls are cancelled from a copy and outside the lock, because a cancelled call may
        // come back through Leave at once, which takes the lock and changes the set.
        std::set<std::shared_ptr<CallState>> cancelled;
        {
            std::lock_guard guard(lock);
            isShutDown = true;
            cancelled = underWay;
            // With no calls under way nobody would come through Leave, so it is completed here. A
            // second shutdown, as by the destructor after ShutdownAsync, does no harm.
            if (underWay.empty()) drained.TrySetResult();
        }
        for (const std::shared_ptr<CallState>& call : cancelled) call->Cancel();
    }
};
}

static NakamaMetadata ToMetadata(const std::multimap<grpc::string_ref, grpc::string_ref>& entries) {
    NakamaMetadata metadata;
    for (const auto& [key, value] : entries) metadata.Add({key.data(), key.size()}, {value.data(), value.size()});
    return metadata;
}

// A missing or cut-off message isn't an empty one: that would read as a record of defaults.
static bool ReadAnswer(CallState& call) {
    if (!call.answer.Valid()) return false;
    grpc::Slice bytes;
    // Zero bytes are a sound message whose fields all have their defaults; there is nothing to
    // parse.
    return call.answer.Length() == 0 || (call.answer.DumpToSingleSlice(&bytes).ok() &&
                                            call.response->ParseFromArray(bytes.begin(), int(bytes.size())));
}

// The order matters to whoever awaits the response: cookies and status are stored before the tasks
// complete, so a next call can send the new cookies and getStatus doesn't throw.
static void End(CallState& call, const grpc::Status& status, Shared& shared, const std::string& method) {
    const NakamaMetadata headers = ToMetadata(call.context.GetServerInitialMetadata()),
                         trailers = ToMetadata(call.context.GetServerTrailingMetadata());
    {
        std::lock_guard guard(shared.lock);
        for (const NakamaMetadata* part : {&headers, &trailers})        // a bare refusal has trailers only
            for (const NakamaMetadata::Entry& entry : part->Entries())
                if (EqualsIgnoringCase(entry.key, "set-cookie")) shared.cookies.Store(entry.value, method);
    }
    RpcStatus end{StatusCode(status.error_code()), status.error_message()};
    // A number outside the enum, such as 42 from a server, becomes Unknown.
    if (end.code < StatusCode::OK || end.code > StatusCode::Unauthenticated) end.code = StatusCode::Unknown;
    if (status.ok() && !ReadAnswer(call)) end = {StatusCode::Internal, "The server's answer can't be read."};
    // Under the held clock a time limit works by cancelling, so the result is renamed to what
    // gRPC's own deadline would give. A call that ended otherwise just before keeps its status.
    if (call.isOverdue && end.code == StatusCode::Cancelled) end = {StatusCode::DeadlineExceeded, "Deadline Exceeded"};
    {
        std::lock_guard guard(call.lock);
        call.status = end;
        call.trailers = trailers;
    }
    // Completed for failed calls too, or whoever awaits the headers would wait for ever.
    call.headersSource.TrySetResult(headers);
    if (end.code == StatusCode::OK) call.responseSource.TrySetResult(std::move(call.response));
    else call.responseSource.TrySetException(RpcException(end, trailers));
}

static AsyncUnaryCall HandleOf(const std::shared_ptr<CallState>& call) {
    // Each function of the handle shares ownership of the call, so status and trailers can be read
    // long after gRPC has let go of it.
    const auto ended = [call](auto read) {
        std::lock_guard guard(call->lock);
        if (!call->status) throw InvalidOperationException("The call hasn't ended yet.");
        return read(*call);
    };
    return {call->responseSource.Task(), call->headersSource.Task(),
        [ended] { return ended([](const CallState& call) { return *call.status; }); },
        [ended] { return ended([](const CallState& call) { return call.trailers; }); }, [call] { call->Cancel(); }};
}

// A call that ends before anything is sent.
static AsyncUnaryCall Refused(const std::shared_ptr<CallState>& call, const RpcStatus& status) {
    // No lock is needed, as no other thread knows this call yet.
    call->status = status;
    call->headersSource.TrySetResult(NakamaMetadata());
    call->responseSource.TrySetException(RpcException(status));
    return HandleOf(call);
}

// In real time gRPC keeps the deadline itself: 1.5 seconds become 1,500,000 microseconds from now.
// Under the held clock a callback in the main thread's queue takes its place, with a weak pointer
// so that it doesn't keep an ended call alive.
static void SetTimeLimit(const std::shared_ptr<CallState>& call, double seconds) {
    if (!DelayClock::IsHeld())
        return call->context.set_deadline(
            std::chrono::system_clock::now() + std::chrono::microseconds(int64_t(seconds * 1e6)));
    MainThreadQueue::CallAt(DelayClock::Now() + seconds, [weak = std::weak_ptr(call)] {
        if (const auto running = weak.lock()) {
            // Set before cancelling, since End may run within Cancel and reads it.
            running->isOverdue = true;
            running->Cancel();
        }
    });
}

// ---- Channels

// What gRPC wants to know of "https://example.com:7349/".
namespace {
struct Address {
    explicit Address(std::string_view url) {
        // An address without a scheme counts as encrypted.
        isEncrypted = !StartsWithIgnoringCase(url, "http://");
        if (const size_t scheme = url.find("://"); scheme != url.npos) url.remove_prefix(scheme + 3);
        target = url.substr(0, url.find('/'));
        const size_t colon = target.rfind(':');
        if (colon == target.npos || target.ends_with(']')) target += isEncrypted ? ":443" : ":80";
        // The port is there by now, so "localhost:" can't match a longer name such as
        // "localhost.example.com".
        isLocal = target.starts_with("localhost:") || target.starts_with("127.") || target.starts_with("[::1]:");
    }
    std::string Host() const { return target.substr(0, target.rfind(':')); }
    std::string target;
    bool isEncrypted, isLocal;
};

class GrpcChannel final : public INakamaChannel {
public:
    explicit GrpcChannel(const Address& address)
        : address(address), shared(std::make_shared<Shared>(CookieJar(address.Host(), address.isEncrypted))) {
        Open();
    }
    ~GrpcChannel() override { shared->Shutdown(); }

    void OnConnectivityChanged(NetworkState state) {
        // Without this, a network that has returned could stay unused until the current back-off
        // runs out.
        if (state == NetworkState::Connected) grpc::experimental::ChannelResetConnectionBackoff(channel.get());
    }

    AsyncUnaryCall AsyncUnary(UnaryCall request) override {
        const auto call = std::make_shared<CallState>();
        if (request.token.IsCancelled()) return Refused(call, {StatusCode::Cancelled, "CANCELLED"});
        call->response = request.newResponse();
        for (const NakamaMetadata::Entry& header : request.headers.Entries()) {
            if (!CanBeSent(header.value))
                return Refused(
                    call, {StatusCode::Internal, "The header '" + header.key + "' has characters that can't be sent."});
            call->context.AddMetadata(header.key, header.value);
        }
        {
            std::lock_guard guard(shared->lock);
            // Read under the lock because calls that end on gRPC's threads store cookies
            // meanwhile.
            if (const std::string cookies = shared->cookies.HeaderFor(request.method); !cookies.empty())
                call->context.AddMetadata("cookie", cookies);
        }
        // Must come before the call is started, as gRPC takes the deadline from the context at
        // that point.
        if (request.timeoutSeconds) SetTimeLimit(call, *request.timeoutSeconds);
        grpc::Slice bytes(request.request->SerializeAsString());
        call->request = grpc::ByteBuffer(&bytes, 1);

        // Entered before it starts, so that Leave finds it however soon the call ends.
        if (!shared->Enter(call))
            return Refused(call, {StatusCode::Unavailable, "The channel was shut down."});     // nobody cancelled it
        if (DelayClock::IsHeld()) BeginScripted(*call);
        grpc::GenericStub(channel).UnaryCall(&call->context, request.method, {}, &call->request, &call->answer,
            [held = call, shared = shared, method = request.method](grpc::Status status) mutable {
                // Copied because the call is moved away before the id is used.
                const uint64_t scriptedId = held->scriptedId;
                End(*held, status, *shared, method);
                // Leaves after End, so that once a shutdown has drained, the calls that were under
                // way have their results.
                shared->Leave(held);
                // With the call may go the channel, which mustn't end on a thread of its own.
                MainThread::Post([last = std::move(held)] {});
                ScriptedCalls::Ended(scriptedId);
            });
        // The weak pointer keeps the token's callback from holding on to a call that has ended.
        call->onCancel = request.token.OnCancel([weak = std::weak_ptr(call)] {
            if (auto running = weak.lock()) running->Cancel();
        });
        return HandleOf(call);
    }

    Task<void> ShutdownAsync() override {
        shared->Shutdown();
        return shared->drained.Task();
    }

private:
    void Open() {
        standInLife = ScriptedCalls::StandInLife(address.target);
        grpc::ChannelArguments arguments;
        arguments.SetInt(GRPC_ARG_MAX_RECONNECT_BACKOFF_MS, 5000);          // who calls has a back-off of his own
        arguments.SetInt(GRPC_ARG_ENABLE_RETRIES, 0);       // with them, an answer without a status ends the process
        // A connection that died unseen, as when a phone leaves its Wi-Fi, would hold all calls for a quarter of an
        // hour. The second of these limits ends it once nobody confirms what was sent, but works only beside the
        // first: the interval of pings, which is long because servers cut off who pings often.
        arguments.SetInt(GRPC_ARG_KEEPALIVE_TIME_MS, 10 * 60 * 1000);
        arguments.SetInt(GRPC_ARG_KEEPALIVE_TIMEOUT_MS, 30 * 1000);
        // A proxy set in the environment couldn't reach a server on this machine.
        if (address.isLocal) arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
        // Channels otherwise share connections to the same address, and a reopened one would
        // inherit the failed connection with its back-off.
        if (DelayClock::IsHeld()) arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
        channel = grpc::CreateCustomChannel(address.target,
            address.isEncrypted ? grpc::SslCredentials({}) : grpc::InsecureChannelCredentials(), arguments);
    }

    // gRPC notices a lost server, and tries it again, in real time; a scripted run can't wait for that.
    void BeginScripted(CallState& call) {
        if (standInLife != ScriptedCalls::StandInLife(address.target) ||
            channel->GetState(false) == GRPC_CHANNEL_TRANSIENT_FAILURE)
            Open();
        call.scriptedId = ScriptedCalls::Began();
        if (standInLife) call.context.AddMetadata(ScriptedCalls::idHeader, std::to_string(call.scriptedId));
    }

    Address address;
    std::shared_ptr<Shared> shared;
    std::shared_ptr<grpc::Channel> channel;
    uint64_t standInLife = 0;
};
}

std::shared_ptr<INakamaChannel> GrpcChannelFactory::CreateChannel(const std::string& serverUrl) {
    const auto channel = std::make_shared<GrpcChannel>(Address(serverUrl));
    // Without a connectivity service the channel works as well, just without the early end of a
    // back-off.
    if (auto network = DravikServices::TryGet<IConnectivityService>())
        network->onConnectivityChanged.Add(channel, &GrpcChannel::OnConnectivityChanged);
    return channel;
}

Task<std::shared_ptr<void>> GrpcChannelFactory::StartThreads() {
    return Worker::Run([]() -> std::shared_ptr<void> {  // nothing connects before there is a call
        // The address is never called; the channel is kept only because it holds gRPC's threads.
        return grpc::CreateChannel("ipv4:127.0.0.1:1", grpc::InsecureChannelCredentials());
    });
}

}
