#pragma once
#include "engine/base/EnumName.h"
#include "engine/base/Exceptions.h"
#include <exception>
#include <string>
#include <utility>

std::string MessageOfError(const std::exception_ptr& error);    // its own text; empty without one

// Why a call failed: a code of the package that was called, and perhaps a message and the exception
// behind it. Two errors are equal when their codes are.
template <class TCode> class Error {
public:
    Error() = default;
    Error(TCode code) : code(code) {}
    Error(TCode code, std::string message, std::exception_ptr exception = nullptr)
        : code(code), message(std::move(message)), exception(std::move(exception)) {}
    Error(TCode code, std::exception_ptr exception)
        : code(code), message(MessageOfError(exception)), exception(std::move(exception)) {}

    TCode Code() const { return code; }
    const std::string& Message() const { return message; }
    const std::exception_ptr& Exception() const { return exception; }
    bool HasException() const { return exception != nullptr; }
    std::string ToString() const {              // NotReady: "no session" (TimeoutException)
        std::string text = EnumName(code) + ": \"" + message + "\"";
        return exception ? text + " (" + TypeNameOfError(exception) + ")" : text;
    }
    bool operator==(const Error& other) const { return code == other.code; }

private:
    TCode code = {};
    std::string message;
    std::exception_ptr exception;
};

// The outcome of a call to the outside world: success or an error, by value. Exceptions stay for
// broken promises in code. Ask IsFailure first, then read the error or the value.
// Use: Result<LoadError> or, with a value, Result<Session, LoadError>; return either, a bare code or a value.
template <class... Types> class Result;

template <class TCode> class Result<TCode> {
public:
    Result() = default;                         // a failure with code 0
    Result(TCode code) : error(code) {}
    Result(::Error<TCode> error) : error(std::move(error)) {}
    static Result Success() {
        Result result;
        result.isSuccess = true;
        return result;
    }
    static Result Failure(::Error<TCode> error) { return Result(std::move(error)); }

    bool IsSuccess() const { return isSuccess; }
    bool IsFailure() const { return !isSuccess; }
    const ::Error<TCode>& Error() const { return error; }

private:
    bool isSuccess = false;
    ::Error<TCode> error;
};

template <class TValue, class TCode> class Result<TValue, TCode> {
public:
    Result() = default;                         // a failure with code 0 and a default value
    Result(TValue value) : isSuccess(true), value(std::move(value)) {}
    Result(TCode code) : error(code) {}
    Result(::Error<TCode> error) : error(std::move(error)) {}
    static Result Success(TValue value) { return Result(std::move(value)); }
    static Result Failure(::Error<TCode> error, TValue value = {}) {    // a failure may still carry a value
        Result result(std::move(error));
        result.value = std::move(value);
        return result;
    }

    bool IsSuccess() const { return isSuccess; }
    bool IsFailure() const { return !isSuccess; }
    const ::Error<TCode>& Error() const { return error; }
    const TValue& Value() const { return value; }
    bool TryGetValue(TValue& out) const {       // hands out a failure's value too
        out = value;
        return isSuccess;
    }

private:
    bool isSuccess = false;
    TValue value = {};
    ::Error<TCode> error;
};
