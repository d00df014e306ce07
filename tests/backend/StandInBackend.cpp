/*
 * Serves gRPC calls inside the test's process through one generic service, so a method with any
 * name arrives here without a generated service class. Each call gets a reactor that reads the
 * request, records it, and then either waits among the held ones or asks the backend for its
 * answer, where a refusal goes before a handler. The usual answers are filled in before the first
 * start, and a test can replace them by name. One lock covers the tables, the recorded calls and
 * the held reactors, which gRPC's threads and the test share. Handlers run while it is locked, so
 * they must not call a member that takes it again.
 */
#include "tests/backend/StandInBackend.h"

#include "engine/base/DateTime.h"
#include "engine/base/JsonValue.h"
#include "engine/platform/Crypto.h"
#include "feature_instance.pb.h"
#include "nakama.pb.h"
#include "updatecheck.pb.h"
#include <grpcpp/generic/async_generic_service.h>
#include <grpcpp/grpcpp.h>

namespace wire = nakama::api;

namespace Nakama {

// gRPC gives keys and values as pieces of text without a closing zero, so they are passed on with
// their lengths. Keys arrive in lower case, so plain comparison is enough.
static NakamaMetadata HeadersOf(const grpc::GenericCallbackServerContext& context) {
    NakamaMetadata headers;
    for (const auto& [key, value] : context.client_metadata())
        if (key != "user-agent" && !key.starts_with("grpc-"))
            headers.Add({key.data(), key.size()}, {value.data(), value.size()});
    return headers;
}

struct StandInBackend::Server final : grpc::CallbackGenericService {
    explicit Server(StandInBackend& owner) : owner(owner) {}

    // One call: read the request, answer it, end.
    struct Reactor final : grpc::ServerGenericBidiReactor {
        // Reading starts at once; from here on gRPC's callbacks drive the object, which belongs to
        // no one else and deletes itself in OnDone.
        Reactor(Server& server, grpc::GenericCallbackServerContext* context) : server(server), context(context) {
            StartRead(&request);
        }
        void OnReadDone(bool ok) override {
            if (!ok) return Finish(grpc::Status(grpc::StatusCode::INVALID_ARGUMENT, "no request"));
            grpc::Slice bytes;
            call.method = context->method();
            call.headers = HeadersOf(*context);
            // A message with only default values has no bytes at all. The text then stays empty,
            // which protobuf reads as that same message.
            if (request.Length() > 0 && request.DumpToSingleSlice(&bytes).ok())
                call.request.assign(reinterpret_cast<const char*>(bytes.begin()), bytes.size());
            // Once Keep has said yes, another thread may answer and even delete this reactor, so
            // nothing here may touch it afterwards.
            if (!server.Keep(this)) Answer();
        }
        void Answer() {
            try {
                // Headers have to be added before the write starts, as they go out ahead of the
                // message.
                if (!server.owner.cookie.empty()) context->AddInitialMetadata("set-cookie", server.owner.cookie);
                const std::string text = server.owner.Answer(call);
                grpc::Slice bytes(text);
                // Kept in a member because the write goes on after this method returns, and the
                // buffer must live until it is done.
                answer = grpc::ByteBuffer(&bytes, 1);
                StartWriteAndFinish(&answer, {}, grpc::Status::OK);
            } catch (const RpcException& refusal) {
                Finish(grpc::Status(grpc::StatusCode(refusal.Code()), refusal.Detail()));
            }
        }
        void OnCancel() override {
            // A call may be finished only once. If the reactor was still held, no one else will
            // finish it; otherwise Answer does, so the cancel is left alone.
            if (server.Forget(this)) Finish(grpc::Status::CANCELLED);
        }
        void OnDone() override { delete this; }

        Server& server;
        grpc::GenericCallbackServerContext* context;
        grpc::ByteBuffer request, answer;
        ReceivedCall call;
    };

    grpc::ServerGenericBidiReactor* CreateReactor(grpc::GenericCallbackServerContext* context) override {
        return new Reactor(*this, context);
    }

    // Records each call, held or not, so Calls also shows those still waiting. A call that is
    // already cancelled isn't held: its OnCancel may have come and gone, and nothing would end it
    // before Release.
    bool Keep(Reactor* reactor) {
        std::lock_guard guard(owner.lock);
        owner.calls.push_back(reactor->call);
        if (owner.heldMethod != reactor->call.method || reactor->context->IsCancelled()) return false;
        held.push_back(reactor);
        return true;
    }
    bool Forget(Reactor* reactor) {
        std::lock_guard guard(owner.lock);
        return std::erase(held, reactor) > 0;
    }

    StandInBackend& owner;
    std::vector<Reactor*> held;
    std::unique_ptr<grpc::Server> server;
};

StandInBackend::StandInBackend() {
    AddUsualAnswers();
    Start();
}
StandInBackend::~StandInBackend() { Stop(); }

std::string StandInBackend::Address() const { return "http://127.0.0.1:" + std::to_string(port); }

void StandInBackend::Start() {
    if (server) return;
    auto made = std::make_unique<Server>(*this);
    grpc::ServerBuilder builder;
    // The port goes in and comes out: 0 at first lets the system choose a free one, which is
    // stored here, so a start after a stop asks for the same port.
    builder.AddListeningPort("127.0.0.1:" + std::to_string(port), grpc::InsecureServerCredentials(), &port);
    builder.RegisterCallbackGenericService(made.get());
    made->server = builder.BuildAndStart();
    if (!made->server) throw IOException("The stand-in server can't start on port " + std::to_string(port));
    server = std::move(made);
}

void StandInBackend::Stop() {
    if (!server) return;
    // Held calls have to be answered first, since Wait doesn't return while a call is unfinished.
    // This also clears the held method, so a hold doesn't last beyond a stop.
    Release();
    // With the deadline already reached, calls that are still open get cancelled instead of being
    // waited for.
    server->server->Shutdown(std::chrono::system_clock::now());
    server->server->Wait();
    server = nullptr;
}

void StandInBackend::Hold(const std::string& method) {
    std::lock_guard guard(lock);
    // One method at a time: a second Hold replaces the first, but calls already waiting stay until
    // Release.
    heldMethod = FullMethod(method);
}
void StandInBackend::Release() {
    std::vector<Server::Reactor*> waiting;
    {
        std::lock_guard guard(lock);
        heldMethod.clear();
        // The list is taken out under the lock and answered after it, because Answer takes the
        // same lock and would block itself.
        if (server) waiting.swap(server->held);
    }
    for (Server::Reactor* reactor : waiting) reactor->Answer();
}
int StandInBackend::WaitingCalls() const {
    std::lock_guard guard(lock);
    return server ? int(server->held.size()) : 0;
}

void StandInBackend::OnBytes(const std::string& method, std::function<std::string(const ReceivedCall&)> handler) {
    std::lock_guard guard(lock);
    handlers[FullMethod(method)] = std::move(handler);
}
void StandInBackend::Refuse(const std::string& method, StatusCode code, std::string detail, int times) {
    std::lock_guard guard(lock);
    refusals[FullMethod(method)] = {code, std::move(detail), times};
}
void StandInBackend::SetCookie(std::string setCookie) {
    std::lock_guard guard(lock);
    cookie = std::move(setCookie);
}

std::vector<ReceivedCall> StandInBackend::Calls(const std::string& method) const {
    std::lock_guard guard(lock);
    std::vector<ReceivedCall> found;
    for (const ReceivedCall& call : calls)
        if (method.empty() || call.method == FullMethod(method)) found.push_back(call);
    return found;
}

// "Echo" becomes "/nakama.api.Nakama/Echo", "UpdateCheck/UpdateCheck" becomes
// "/nakama.api.UpdateCheck/UpdateCheck", and a name that begins with a slash stays as it is.
std::string StandInBackend::FullMethod(const std::string& method) {
    if (method.starts_with('/')) return method;
    return (method.find('/') == method.npos ? "/nakama.api.Nakama/" : "/nakama.api.") + method;
}

std::string StandInBackend::Answer(const ReceivedCall& call) {
    std::lock_guard guard(lock);
    if (const auto refusal = refusals.find(call.method); refusal != refusals.end()) {
        // A copy, because the entry may be erased before the exception is built. With times = 2
        // the first call leaves 1 and the second removes the entry; 0 still refuses once.
        const auto [code, detail, times] = refusal->second;
        if (times <= 1) refusals.erase(refusal);
        else refusal->second.times--;
        throw RpcException({code, detail});
    }
    const auto handler = handlers.find(call.method);
    if (handler == handlers.end())
        throw RpcException({StatusCode::Unimplemented, "The stand-in server doesn't know " + call.method});
    return handler->second(call);
}

// ---- What a server answers when a test says nothing else

std::string StandInBackend::MakeToken(const std::string& userId, int64_t seconds) const {
    // The URL form of Base64 that JWT uses: '-' and '_' in place of '+' and '/', without the '='
    // at the end.
    const auto encode = [](std::string text) {
        text = Crypto::Base64(text);
        for (char& letter : text) letter = letter == '+' ? '-' : letter == '/' ? '_' : letter;
        while (text.ends_with('=')) text.pop_back();
        return text;
    };
    // The fresh "jti" makes two tokens differ even when the same user gets them within one second.
    const JsonValue claims = JsonValue::Object(
        {{"exp", DateTime::UtcNow().UnixSeconds() + seconds}, {"uid", userId}, {"jti", Crypto::NewGuid()}});
    const std::string content = encode(R"({"alg":"HS256","typ":"JWT"})") + "." + encode(claims.ToText());
    return content + "." + encode(Crypto::HmacSha256(serverKey, content));
}

void StandInBackend::AddUsualAnswers() {
    // Handlers take this lambda by value, as it is gone when AddUsualAnswers returns.
    const auto signIn = [this](const std::string& userId, wire::Session& session) {
        session.set_token(MakeToken(userId, tokenSeconds));
        session.set_refresh_token(MakeToken(userId, 30 * 86400));
        session.set_user_id(userId);
    };
    On<google::protobuf::Empty, wire::EchoResponse>(
        "Echo", [](const auto&, wire::EchoResponse& answer, const auto&) { answer.add_ips("127.0.0.1"); });
    On<google::protobuf::Empty, google::protobuf::StringValue>(
        "Version", [](const auto&, google::protobuf::StringValue& answer, const auto&) { answer.set_value("3.22.0"); });
    On<google::protobuf::Empty, wire::ServerTime>("ServerTime", [](const auto&, wire::ServerTime& answer, const auto&) {
        answer.set_epoch_seconds(int(DateTime::UtcNow().UnixSeconds()));
    });
    On<wire::AuthenticateDeviceRequest, wire::Session>("AuthenticateDevice",
        [this, signIn](const wire::AuthenticateDeviceRequest& request, wire::Session& answer, const auto&) {
            // An unknown device gets an empty entry right here, so the size already counts it: the
            // first device becomes user-1, the second user-2. A known one keeps its user.
            std::string& userId = accounts[request.account().id()];
            if (userId.empty()) userId = "user-" + std::to_string(accounts.size());
            signIn(userId, answer);
        });
    On<wire::SessionRefreshRequest, wire::Session>(
        "SessionRefresh", [signIn](const wire::SessionRefreshRequest& request, wire::Session& answer, const auto&) {
            // For "a.b.c" start is 2 and end is 3, which cuts out "b". Without a dot, npos + 1
            // wraps to 0 and end is npos, so the token is refused below.
            const size_t start = request.token().find('.') + 1, end = request.token().find('.', start);
            const auto claims = end == std::string::npos
                                    ? std::nullopt
                                    : Crypto::FromBase64(request.token().substr(start, end - start));
            if (!claims) throw RpcException({StatusCode::Unauthenticated, "Refresh token invalid or expired."});
            signIn(JsonValue::Parse(*claims)["uid"].AsText(), answer);
        });
    On<wire::OnSessionInitReq, wire::OnSessionInitResp>("OnSessionInit", [](const auto&, auto&, const auto&) {});
    On<wire::UpdateCheckRequest, wire::UpdateCheckResponse>("UpdateCheck/UpdateCheck",
        [](const auto&, wire::UpdateCheckResponse& answer, const auto&) { answer.set_action(wire::NONE); });
    On<wire::FeatureInstanceListReq, wire::FeatureInstanceListResp>(
        "FeatureInstanceService/FeatureInstanceList", [](const auto&, auto&, const auto&) {});
}

}
