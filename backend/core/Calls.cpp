/*
 * Keeps a call's headers in order and turns a refused call into an exception that carries code and
 * detail both as text and as values. A cancellation is recognised in either form, the engine's own
 * exception or an RPC status.
 */
#include "backend/core/Calls.h"

#include "engine/base/EnumName.h"
#include "engine/base/Format.h"

namespace Nakama {

void NakamaMetadata::Set(const std::string& key, std::string value) {
    for (Entry& entry : entries)
        if (entry.key == key) {
            entry.value = std::move(value);
            return;
        }
    Add(key, std::move(value));
}

const std::string* NakamaMetadata::Find(std::string_view key) const {
    for (const Entry& entry : entries)
        if (entry.key == key) return &entry.value;
    return nullptr;
}

// The base is built first, so its text is made before the status is moved into the member.
RpcException::RpcException(RpcStatus newStatus, NakamaMetadata newTrailers)
    : Exception(Format("Status(StatusCode=\"{0}\", Detail=\"{1}\")", EnumName(newStatus.code), newStatus.detail)),
      status(std::move(newStatus)),
      trailers(std::move(newTrailers)) {}

bool GrpcCallCancellation::IsCancellation(const std::exception_ptr& error) {
    if (!error) return false;
    try {
        std::rethrow_exception(error);
    } catch (const OperationCanceledException&) {
        return true;
    } catch (const RpcException& refusal) {
        return refusal.Code() == StatusCode::Cancelled;
    } catch (...) {
        return false;
    }
}

}
