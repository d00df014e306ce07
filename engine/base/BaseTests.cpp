#include <doctest/doctest.h>

TEST_CASE("the house builds") {
    CHECK(__cplusplus >= 202002L);
}
