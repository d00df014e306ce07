#include "engine/base/Content.h"
#include <doctest/doctest.h>

TEST_CASE("content files are listed and read by their path below the folder") {
    const std::vector<std::string> licences = Content::List("fonts", "-LICENSE.txt");
    REQUIRE(licences.size() >= 3);
    CHECK(licences.front() == "fonts/Baloo2-LICENSE.txt");
    std::string text;
    CHECK(Content::Read(licences.front(), text));
    CHECK(text.find("Open Font License") != text.npos);
    CHECK_FALSE(Content::Read("fonts", text));
    CHECK_FALSE(Content::Read("fonts/none", text));
    CHECK(Content::List("none").empty());
}
