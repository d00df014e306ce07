// One call to the backend server on its way through the stages between a typed client and the network.
#pragma once
#include "engine/async/Cancellation.h"
#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace google::protobuf {
class Message;
}

namespace Nakama {

using Message = google::protobuf::Message;

// How a call ended, as gRPC numbers it.
enum class StatusCode {
    OK,
    Cancelled,
    Unknown,
    InvalidArgument,
    DeadlineExceeded,
    NotFound,
    AlreadyExists,
    PermissionDenied,
    ResourceExhausted,
    FailedPrecondition,
    Aborted,
    OutOfRange,
    Unimplemented,
    Internal,
    Unavailable,
    DataLoss,
    Unauthenticated
};

// Headers and trailers of a call, in their order; keys are lower case.
class NakamaMetadata {
public:
    struct Entry {
        std::string key, value;
        bool operator==(const Entry&) const = default;
    };
    void Add(std::string key, std::string value) { entries.push_back({std::move(key), std::move(value)}); }
    void Set(const std::string& key, std::string value);  // in place of the first with this key, else at the end
    const std::string* Find(std::string_view key) const;  // the first with this key, or none
    const std::vector<Entry>& Entries() const { return entries; }

private:
    std::vector<Entry> entries;
};

struct RpcStatus {
    StatusCode code = StatusCode::OK;
    std::string detail;
};

// A call that the server or the network refused.
class RpcException : public Exception {
public:
    explicit RpcException(RpcStatus status, NakamaMetadata trailers = {});
    const char* TypeName() const override { return "RpcException"; }
    StatusCode Code() const { return status.code; }
    const std::string& Detail() const { return status.detail; }
    const RpcStatus& Status() const { return status; }
    const NakamaMetadata& Trailers() const { return trailers; }

private:
    RpcStatus status;
    NakamaMetadata trailers;
};

// True for the caller's own cancellation, in whatever form it arrives.
struct GrpcCallCancellation {
    static bool IsCancellation(const std::exception_ptr& error);
};

// What is asked. A stage may change a copy, or send it again.
struct UnaryCall {
    std::string method;  // "/nakama.api.Nakama/Echo"
    std::shared_ptr<const Message> request;
    std::shared_ptr<Message> (*newResponse)() = nullptr;
    NakamaMetadata headers;
    std::optional<double> timeoutSeconds;  // none: as long as it takes
    CancellationToken token;
};

// What comes of it. A stage that wraps a call hands on what it doesn't change. All on the main thread.
struct AsyncUnaryCall {
    Task<std::shared_ptr<const Message>> response;  // fails with RpcException
    Task<NakamaMetadata> responseHeaders;
    Callback<RpcStatus()> getStatus;  // after its end; earlier it throws InvalidOperationException
    Callback<NakamaMetadata()> getTrailers;  // the same
    Callback<void()> dispose;  // cancels it when it still runs
};

using CallStage = Callback<AsyncUnaryCall(UnaryCall)>;

}
