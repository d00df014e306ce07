#pragma once
#include "backend/core/Calls.h"
#include "engine/base/DateTime.h"
#include "engine/base/JsonValue.h"
#include <atomic>
#include <map>
#include <mutex>
#include <set>

class RandomStream;

namespace Nakama {

class StandInBackend;

// A call as the stand-in server received it.
struct ReceivedCall {
    std::string method;                         // "/nakama.api.Nakama/Echo"
    NakamaMetadata headers;                     // the client's, without gRPC's own
    std::string request;                        // bytes of the message
    std::string userId;                         // for handlers: whose token it carries; empty where none is needed
    std::string Header(std::string_view key) const {
        const std::string* value = headers.Find(key);
        return value ? *value : "none";
    }
};

// One service of the stand-in server, in a file of its own in this folder. Each server makes one of each, and
// its constructor takes the StandInBackend& to add its handlers.
//     static StandInServiceOf<StandInPresence> presence("presence");
class StandInService {
public:
    virtual ~StandInService() = default;
    virtual JsonValue Save() const { return {}; }           // what outlives the process, when the server has a file
    virtual void Load(const JsonValue&) {}
    virtual void OnAccountDeleted(const std::string& /*userId*/) {}
};
struct StandInServiceEntry {
    StandInServiceEntry(const char* name, StandInService* (*create)(StandInBackend&))
        : name(name), create(create), next(first) {
        first = this;
    }
    const char* name;
    StandInService* (*create)(StandInBackend&);
    StandInServiceEntry* next;
    static StandInServiceEntry* first;
};
template <class T> struct StandInServiceOf : StandInServiceEntry {
    explicit StandInServiceOf(const char* name)
        : StandInServiceEntry(name, [](StandInBackend& backend) -> StandInService* { return new T(backend); }) {}
};

// A backend server in this process, on a free port of the loopback address: for tests, plays and development
// builds. It checks keys and tokens as a real one does, and goes wrong as it is told to. Handlers run on its own
// threads, one at a time. Methods are named "UpdateCheck/UpdateCheck"; "Echo" is short for the core service's.
class StandInBackend {
public:
    explicit StandInBackend(std::string file = "");  // where it keeps its state; none: it remembers all calls instead
    ~StandInBackend();
    std::string Address() const;  // "http://127.0.0.1:PORT"; calls that come while it starts wait for that
    static constexpr const char* serverKey = "test-key";
    void ServeThisRun();  // its address goes into the settings where they name none
    void FollowNetworkOfThisRun();  // out of reach while the device is offline

    // ---- What it answers

    // handler(const Request&, Answer&, const ReceivedCall&) throws RpcException to refuse.
    template <class Request, class Answer, class Handler> void On(const std::string& method, Handler handler) {
        OnBytes(method, [handler](const ReceivedCall& call) mutable {
            Request request;
            if (!request.ParseFromString(call.request))
                throw RpcException({StatusCode::InvalidArgument, "The request can't be read."});
            Answer answer;
            handler(std::as_const(request), answer, call);
            return answer.SerializeAsString();
        });
    }
    void OnBytes(const std::string& method, Callback<std::string(const ReceivedCall& call)> handler);

    // Tests may touch a service between their waits, when no call is under way.
    template <class T> T& Service() {
        std::lock_guard guard(lock);
        for (const auto& [name, service] : services)
            if (T* found = dynamic_cast<T*>(service.get())) return *found;
        throw InvalidOperationException("The stand-in server has no such service.");
    }
    void TellAccountDeleted(const std::string& userId);  // to all services
    DateTime Now() const { return DateTime::UtcNow() + clockOffset.load(); }
    std::atomic<TimeSpan> clockOffset = TimeSpan();  // from the device's clock

    // ---- What goes wrong

    void Refuse(const std::string& method, StatusCode code, std::string detail = "", int times = 1);  // the next calls
    void LoseAnswer(const std::string& method, int times = 1);  // they are carried out, then fail as Unavailable
    void AnswerWithoutMessage(const std::string& method);  // the next one: the status OK and nothing else
    void Hold(const std::string& method);  // calls of it wait, not yet carried out…
    void HoldAnswer(const std::string& method);  // …or carried out…
    void Release(const std::string& method = "");  // …until now; without a method, all
    void Disturb(const std::string& method, RandomStream& chance);  // refuses, loses or holds some
    void Heal();  // forgets all of the above
    // Has the last word on each answer: it may change the status or the bytes, for all that a real server may send.
    using Spoiler = Callback<void(const ReceivedCall& call, RpcStatus& status, std::optional<std::string>& message)>;
    void SpoilAnswers(Spoiler spoiler);  // none: no longer
    void SetCookie(std::string setCookie);  // goes with every answer from now on
    void Stop();  // every connection breaks
    void Start();  // again, on the same port

    std::vector<ReceivedCall> Calls(const std::string& method = "") const;  // all, or those of one method
    int WaitingCalls() const;  // that are held

    // ---- Tokens

    enum class TokenUse { Any, Access, Refresh };
    std::string MakeToken(const std::string& userId, int64_t seconds, TokenUse use = TokenUse::Any) const;
    std::string UserOfToken(const std::string& token, TokenUse use) const;  // throws Unauthenticated
    void RevokeTokens(TokenUse use = TokenUse::Access);  // all that were given out until now
    int64_t tokenSeconds = 3600;  // that new access tokens last
    int64_t refreshTokenSeconds = 30 * 86400;

    static std::string FullMethod(const std::string& method);

private:
    struct Server;
    struct Outcome {
        RpcStatus status;
        std::optional<std::string> message;
    };
    struct Mishap {
        RpcStatus status;
        int times = 1;
        bool isCarriedOut = false;
    };
    // Its full name. Throws for one that nobody serves: to hold, refuse or count its calls would test nothing.
    std::string Served(const std::string& method) const;
    Outcome Answer(ReceivedCall call);
    std::string CarryOut(ReceivedCall& call);
    std::string CheckCredentials(const ReceivedCall& call) const;
    void Load();
    void Save();

    mutable std::recursive_mutex lock;
    std::string file, saved;
    bool isBehind = false;  // the file, after a failed write
    std::map<std::string, std::unique_ptr<StandInService>> services;
    std::map<std::string, Callback<std::string(const ReceivedCall&)>> handlers;

    std::map<std::string, Mishap> mishaps;
    Spoiler spoiler;
    std::map<std::string, bool> holds;  // by method: whether its calls are carried out first
    std::string cookie;
    std::vector<ReceivedCall> calls;
    std::shared_ptr<std::atomic<bool>> isReachable = std::make_shared<std::atomic<bool>>(true);

    std::string signingKey;
    int accessEra = 0, refreshEra = 0;  // tokens of an earlier one are revoked
    std::set<std::string> deletedUsers;

    std::unique_ptr<Server> server;
};

}
