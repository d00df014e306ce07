#include "sdk/util/Result.h"

#include <doctest/doctest.h>

namespace {
enum class LoadError { None, NotReady, RequestFailed };

static Result<int, LoadError> Half(int number) {
    if (number % 2) return Error(LoadError::RequestFailed, "odd number");
    return number / 2;
}
}

TEST_CASE("a call answers with its value or with the reason why there is none") {
    int value = 0;
    CHECK(Half(8).TryGetValue(value));
    CHECK(value == 4);
    CHECK(Half(7).IsFailure());
    CHECK(Half(7).Error() == LoadError::RequestFailed);
    CHECK(Half(7).Error().Message() == "odd number");

    Result<LoadError> fromCode = LoadError::NotReady;
    CHECK(fromCode.IsFailure());
    CHECK(fromCode.Error().Message().empty());
    CHECK(Result<LoadError>::Success().IsSuccess());
    CHECK(Result<LoadError>().IsFailure());     // nobody said that it went well
}

TEST_CASE("a failure may still carry a value") {
    auto result = Result<int, LoadError>::Failure(LoadError::NotReady, 5);
    int value = 0;
    CHECK_FALSE(result.TryGetValue(value));
    CHECK(value == 5);
}

TEST_CASE("an error tells its code, message and the exception behind it") {
    auto broken = std::make_exception_ptr(InvalidOperationException("x"));
    CHECK(Error(LoadError::NotReady, "x", broken).ToString() == "NotReady: \"x\" (InvalidOperationException)");
    CHECK(Error(LoadError::NotReady, "x").ToString() == "NotReady: \"x\"");
    CHECK(Error(LoadError::NotReady, broken).Message() == "x");
    CHECK(Error(LoadError::NotReady, std::exception_ptr()).Message().empty());
    CHECK(Error(LoadError::NotReady, "x", broken) == Error(LoadError::NotReady));
    CHECK(Error(LoadError::NotReady) != Error(LoadError::RequestFailed));
}
