// The stand-in server's side of the network.
#include "backend/standin/StandInBackend.h"

#include "backend/core/ScriptedCalls.h"
#include "engine/base/Text.h"
#include <arpa/inet.h>
#include <grpcpp/generic/async_generic_service.h>
#include <grpcpp/grpcpp.h>
#include <grpcpp/server_posix.h>
#include <netinet/tcp.h>
#include <thread>
#include <unistd.h>

namespace Nakama {

// The port is its own from first to last, so the address is known before gRPC has started, and nobody takes it
// while the server is stopped.
struct StandInBackend::Server {
    // One call: read the request, answer it, end.
    struct Reactor final : grpc::ServerGenericBidiReactor {
        Reactor(Server& server, grpc::GenericCallbackServerContext* context) : server(server), context(context) {
            StartRead(&request);
        }
        void OnReadDone(bool ok) override {
            if (!ok) return Finish(grpc::Status(grpc::StatusCode::INVALID_ARGUMENT, "no request"));
            Read();
            // A call that finds the network down gets its outcome here and never reaches Keep, so
            // it is neither recorded nor held. When Keep returns true, the reactor waits in held
            // and another thread ends it later.
            if (!*server.owner.isReachable) outcome = {{StatusCode::Unavailable, "The network is down."}};
            else if (server.Keep(this)) return;
            Answer();
        }
        void OnCancel() override {
            // Whoever takes the reactor out of held is the one to finish it. If Release or
            // SetStopped was quicker, Forget finds nothing and this does nothing, so the call
            // isn't finished twice.
            if (server.Forget(this)) Finish(grpc::Status::CANCELLED);
        }
        // gRPC's last call on a reactor, which CreateReactor made with new; nothing may touch it
        // afterwards.
        void OnDone() override { delete this; }

        void Read() {
            call.method = context->method();
            for (const auto& [key, value] : context->client_metadata()) {
                if (key == ScriptedCalls::idHeader) TryParseInt({value.data(), value.size()}, scriptedId);
                else if (key != "user-agent" && !key.starts_with("grpc-"))
                    call.headers.Add({key.data(), key.size()}, {value.data(), value.size()});
            }
            // An empty request skips this and leaves call.request empty. The buffer may come in
            // several slices, which are joined here.
            if (grpc::Slice bytes; request.Length() > 0 && request.DumpToSingleSlice(&bytes).ok())
                call.request.assign(reinterpret_cast<const char*>(bytes.begin()), bytes.size());
        }
        void Answer() {
            // The outcome may be set already: by a network that is down, by a hold that answers on
            // arrival, or by a caller that gave up.
            if (!outcome) outcome = server.owner.Answer(call);
            if (const std::string cookie = server.Cookie(); !cookie.empty()) {
                // Initial metadata goes out with the message. Without one the call ends with its
                // status alone, so the cookie travels in the trailers.
                if (outcome->message) context->AddInitialMetadata("set-cookie", cookie);
                else context->AddTrailingMetadata("set-cookie", cookie);
            }
            const grpc::Status status(grpc::StatusCode(outcome->status.code), outcome->status.detail);
            if (!outcome->message) return Finish(status);
            grpc::Slice bytes(*outcome->message);
            // A member, not a local: gRPC reads the buffer after this method has returned.
            answer = grpc::ByteBuffer(&bytes, 1);
            StartWriteAndFinish(&answer, {}, status);
        }

        Server& server;
        grpc::GenericCallbackServerContext* context;
        grpc::ByteBuffer request, answer;
        ReceivedCall call;
        int64_t scriptedId = 0;
        std::optional<Outcome> outcome;
    };

    explicit Server(StandInBackend& owner) : owner(owner), listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        // The port is left at zero, so the system picks a free one and getsockname reads it back
        // into the address. Loopback keeps the server on this machine.
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        auto* anyAddress = reinterpret_cast<sockaddr*>(&address);
        if (bind(listener, anyAddress, size) || listen(listener, 64) || getsockname(listener, anyAddress, &size)) {
            close(listener);
            throw IOException("The stand-in server finds no free port.");
        }
        target = "127.0.0.1:" + std::to_string(ntohs(address.sin_port));
        ScriptedCalls::RenewStandIn(target);
        acceptor = std::thread([this] { Accept(); });
    }
    ~Server() {
        ScriptedCalls::ForgetStandIn(target);
        // Wakes the acceptor out of accept4, which then fails and ends the loop; without it join
        // would wait forever. The socket is closed after the join, so the thread can't meet a
        // reused descriptor.
        shutdown(listener, SHUT_RDWR);
        acceptor.join();
        close(listener);
    }

    void Accept() {
        while (true) {
            const int connection = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC);
            // These two concern a single connection or an interrupted wait, so the loop goes on;
            // any other error ends it.
            if (connection < 0 && (errno == EINTR || errno == ECONNABORTED)) continue;
            if (connection < 0) return;
            std::lock_guard guard(switching);
            // While stopped, the port still accepts, but each connection is closed at once, so the
            // caller sees a server that is gone.
            if (isStopped) close(connection);
            else Serve(connection);
        }
    }
    void Serve(int connection) {
        // Starts gRPC with the first connection, and again with the first one after a stop, since
        // SetStopped clears it.
        if (!running) {
            service = std::make_unique<Service>(*this);
            running = grpc::ServerBuilder().RegisterCallbackGenericService(service.get()).BuildAndStart();
        }
        const int on = 1;
        setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        grpc::AddInsecureChannelFromFd(running.get(), connection);
    }
    void SetStopped(bool stopped) {
        std::lock_guard guard(switching);
        if (std::exchange(isStopped, stopped) != stopped) ScriptedCalls::RenewStandIn(target);
        if (!stopped || !running) return;
        // Must come before Shutdown, which cancels what is still open: held calls would then end
        // as CANCELLED through OnCancel instead of UNAVAILABLE. The mutex stays locked through
        // Wait, so no connection starts a new server meanwhile.
        for (Reactor* reactor : TakeHeld("")) reactor->Finish({grpc::StatusCode::UNAVAILABLE, "The server stops."});
        running->Shutdown(std::chrono::system_clock::now());
        running->Wait();
        running = nullptr;
    }

    bool Keep(Reactor* reactor) {
        std::lock_guard guard(owner.lock);
        if (owner.file.empty()) owner.calls.push_back(reactor->call);
        const auto hold = owner.holds.find(reactor->call.method);
        if (hold == owner.holds.end()) return false;
        // True means that the answer is worked out on arrival and only its sending waits; false
        // leaves both for Release. A change of the state in between shows in the second kind only.
        if (hold->second) reactor->outcome = owner.Answer(reactor->call);
        // Covers a cancel that came before the reactor was in held, when OnCancel found nothing to
        // forget. Later ones wait for this lock and then find it.
        if (reactor->context->IsCancelled()) {
            reactor->outcome = {{StatusCode::Cancelled, ""}};
            return false;
        }
        held.push_back(reactor);
        ScriptedCalls::SetHeld(uint64_t(reactor->scriptedId), true);
        return true;
    }
    bool Forget(Reactor* reactor) {
        std::lock_guard guard(owner.lock);
        return std::erase(held, reactor) > 0;
    }
    std::vector<Reactor*> TakeHeld(const std::string& method) {
        std::lock_guard guard(owner.lock);
        std::vector<Reactor*> taken;
        std::erase_if(held, [&](Reactor* reactor) {
            if (!method.empty() && reactor->call.method != method) return false;
            // The news that its caller gave up may still be on the way here.
            if (!ScriptedCalls::SetHeld(uint64_t(reactor->scriptedId), false) && reactor->scriptedId)
                reactor->outcome = {{StatusCode::Cancelled, ""}};
            taken.push_back(reactor);
            return true;
        });
        return taken;
    }
    std::string Cookie() const {
        std::lock_guard guard(owner.lock);
        return owner.cookie;
    }

    struct Service final : grpc::CallbackGenericService {       // serves one grpc::Server only
        explicit Service(Server& server) : server(server) {}
        grpc::ServerGenericBidiReactor* CreateReactor(grpc::GenericCallbackServerContext* context) override {
            return new Reactor(server, context);
        }
        Server& server;
    };

    StandInBackend& owner;
    std::vector<Reactor*> held;                 // under the owner's lock
    int listener;
    std::string target;
    std::thread acceptor;

    std::mutex switching;                       // of what follows
    bool isStopped = false;
    std::unique_ptr<Service> service;
    std::unique_ptr<grpc::Server> running;      // from the first connection on
};

StandInBackend::StandInBackend(std::string newFile) : file(std::move(newFile)) {
    for (const StandInServiceEntry* entry = StandInServiceEntry::first; entry; entry = entry->next)
        services[entry->name].reset(entry->create(*this));
    Load();
    // Comes last, because its thread accepts connections at once and a call needs the services
    // with their loaded state.
    server = std::make_unique<Server>(*this);
}
// Ends the running calls while the services they use still exist.
StandInBackend::~StandInBackend() { Stop(); }

std::string StandInBackend::Address() const { return "http://" + server->target; }
void StandInBackend::Start() { server->SetStopped(false); }
void StandInBackend::Stop() { server->SetStopped(true); }

void StandInBackend::Release(const std::string& method) {
    std::vector<Server::Reactor*> waiting;
    {
        // Dropping the hold and taking the waiting calls under one lock leaves no gap in which a
        // new call could be held and forgotten. TakeHeld locks again on the same thread, so the
        // lock has to be recursive.
        std::lock_guard guard(lock);
        if (method.empty()) holds.clear();
        else holds.erase(FullMethod(method));
        waiting = server->TakeHeld(method.empty() ? "" : FullMethod(method));
    }
    // Outside the lock, so that sending doesn't block other calls. A reactor may delete itself
    // once it is answered.
    for (Server::Reactor* reactor : waiting) reactor->Answer();
}

int StandInBackend::WaitingCalls() const {
    std::lock_guard guard(lock);
    // Calls without a scripted id count as waiting; for the others SetHeld tells whether the
    // caller is still there.
    return int(std::count_if(server->held.begin(), server->held.end(), [](const Server::Reactor* reactor) {
        return !reactor->scriptedId || ScriptedCalls::SetHeld(uint64_t(reactor->scriptedId), true);
    }));
}

}
