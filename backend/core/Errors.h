// Questions to an error that was caught as a whole.
#pragma once
#include "backend/core/Calls.h"

namespace Nakama {

// The error as that type, or none; it lives as long as the error does.
template <class T> const T* ErrorAs(const std::exception_ptr& error) {
    if (!error) return nullptr;
    try {
        std::rethrow_exception(error);
    } catch (const T& caught) {
        return &caught;
    } catch (...) {
        return nullptr;
    }
}

inline std::string MessageOf(const std::exception_ptr& error) {
    const std::exception* known = ErrorAs<std::exception>(error);
    return known ? known->what() : "";
}

inline bool HasStatus(const std::exception_ptr& error, StatusCode code) {
    const RpcException* refusal = ErrorAs<RpcException>(error);
    return refusal && refusal->Code() == code;
}

}
