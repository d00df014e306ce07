// What the typed clients are made of. For their .cpp files only: it knows the wire messages.
#pragma once
#include "backend/core/NakamaServer.h"
#include <google/protobuf/empty.pb.h>
#include <google/protobuf/message.h>

namespace wire = nakama::api;

namespace Nakama {

using google::protobuf::Empty;

template <class Result> Task<Result> Refuse(const char* message, const char* parameter) {
    return Task<Result>::FromException(ArgumentException(message, parameter));
}

template <class Request> Request RequestFor(const std::string& containerId) {
    Request request;
    request.set_container_id(containerId);
    return request;
}

struct Nothing {
    template <class Wire> void operator()(const Wire&) const {}
};

// Implements a client's interface over the calls of one service.
template <class Interface> class GrpcClient : public Interface, public IInitializable {
public:
    explicit GrpcClient(const char* service, std::optional<double> timeoutSeconds = {})
        : service(service), timeoutSeconds(timeoutSeconds) {}              // "nakama.api.Nakama"
    void Initialize(const std::shared_ptr<INakamaServer>& newServer) override {
        server = newServer;
        channel = newServer->Channel();
        this->MarkReady();
    }

protected:
    // Sends the request; map makes the result from the answer. Without headers the call carries none.
    template <class Answer, class Map = Nothing>
    auto Send(const char* method, const Message& request, NakamaMetadata headers, CancellationToken token,
        Map map = {}) const -> Task<std::invoke_result_t<Map, const Answer&>> {
        using Result = std::invoke_result_t<Map, const Answer&>;
        if (!channel)
            return Task<Result>::FromException(
                InvalidOperationException(std::string(service) + " was called before the server was initialized."));
        std::shared_ptr<Message> copy(request.New());
        copy->MergeFrom(request);               // CopyFrom first reads how all messages are built
        UnaryCall call{"/" + std::string(service) + "/" + method, std::move(copy),
            []() -> std::shared_ptr<Message> { return std::make_shared<Answer>(); }, std::move(headers), timeoutSeconds,
            std::move(token)};
        try {
            return Await<Result, Answer>(channel(std::move(call)), map);
        } catch (...) {                         // a stage threw at once
            return Task<Result>::FromException(std::current_exception());
        }
    }
    template <class Answer, class Map = Nothing>
    auto SendAsUser(const char* method, const Message& request, CancellationToken token, Map map = {}) const {
        return Send<Answer>(method, request, UserHeaders(), std::move(token), map);
    }
    template <class Answer, class Map = Nothing>
    auto SendAsApp(const char* method, const Message& request, CancellationToken token, Map map = {}) const {
        const auto connection = server.lock();
        return Send<Answer>(
            method, request, connection ? connection->GetServerMetadata() : NakamaMetadata(), std::move(token), map);
    }
    NakamaMetadata UserHeaders(const std::optional<std::string>& sessionToken = {}) const {
        const auto connection = server.lock();
        return connection ? connection->GetUserMetadata(sessionToken) : NakamaMetadata();
    }
    std::shared_ptr<INakamaServer> Server() const { return server.lock(); }

private:
    template <class Result, class Answer, class Map> static Task<Result> Await(AsyncUnaryCall call, Map map) {
        const std::shared_ptr<const Message> answer = co_await call.response;
        if constexpr (std::is_void_v<Result>) map(static_cast<const Answer&>(*answer));
        else co_return map(static_cast<const Answer&>(*answer));
    }
    const char* service;
    std::optional<double> timeoutSeconds;       // of each call; none: the caller sees to it
    std::weak_ptr<INakamaServer> server;
    CallStage channel;
};

}
