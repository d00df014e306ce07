#pragma once
#include "backend/core/Calls.h"
#include <functional>
#include <map>
#include <mutex>

namespace Nakama {

// A call as the stand-in server received it.
struct ReceivedCall {
    std::string method;                         // "/nakama.api.Nakama/Echo"
    NakamaMetadata headers;                     // the client's, without gRPC's own
    std::string request;                        // bytes of the message
    std::string Header(std::string_view key) const {
        const std::string* value = headers.Find(key);
        return value ? *value : "none";
    }
};

// A backend server for tests, in this process, on a free port of this machine. It has accounts by device
// id, gives out tokens that end, refuses what it is told to, and remembers every call. Handlers run on
// its own threads, one at a time.
class StandInBackend {
public:
    StandInBackend();
    ~StandInBackend();
    std::string Address() const;                // "http://127.0.0.1:PORT"
    static constexpr const char* serverKey = "test-key";

    // Answers a method; throw RpcException to refuse. "Echo" is short for the core service's method.
    template <class Request, class Answer>
    void On(const std::string& method,
        std::function<void(const Request& request, Answer& answer, const ReceivedCall& call)> handler) {
        OnBytes(method, [handler](const ReceivedCall& call) {
            Request request;
            if (!request.ParseFromString(call.request))
                throw RpcException({StatusCode::InvalidArgument, "The request can't be read."});
            Answer answer;
            handler(request, answer, call);
            return answer.SerializeAsString();
        });
    }
    void OnBytes(const std::string& method, std::function<std::string(const ReceivedCall& call)> handler);

    void Refuse(const std::string& method, StatusCode code, std::string detail = "", int times = 1);  // the next calls
    void Hold(const std::string& method);  // calls of it wait…
    void Release();  // …until now
    void SetCookie(std::string setCookie);  // goes with every answer from now on
    void Stop();  // every connection breaks
    void Start();  // again, on the same port

    std::vector<ReceivedCall> Calls(const std::string& method = "") const;  // all, or those of one method
    int WaitingCalls() const;  // that are held
    int64_t tokenSeconds = 3600;  // that new access tokens last; refresh tokens last 30 days

    std::string MakeToken(const std::string& userId, int64_t seconds) const;
    static std::string FullMethod(const std::string& method);

private:
    struct Server;
    friend struct Server;
    std::string Answer(const ReceivedCall& call);
    void AddUsualAnswers();

    mutable std::mutex lock;
    std::unique_ptr<Server> server;
    int port = 0;
    std::map<std::string, std::function<std::string(const ReceivedCall&)>> handlers;
    struct Refusal {
        StatusCode code;
        std::string detail;
        int times;
    };
    std::map<std::string, Refusal> refusals;
    std::string heldMethod, cookie;
    std::vector<ReceivedCall> calls;
    std::map<std::string, std::string> accounts;  // user ids by device id
};

}
