/*
 * Checks the order in which the registry starts, ends and forgets packages, and the reading and
 * comparing of version numbers. The test packages write a sign and their name into a shared diary,
 * so a whole life cycle can be compared as a list of texts. Two variants cover the special cases:
 * one throws while starting, the other adds a further package from inside its own start.
 */
#include "sdk/PackageRegistry.h"

#include "engine/base/Exceptions.h"
#include <doctest/doctest.h>

namespace {
// "+" stands for a start, "-" for a shutdown and "0" for a reset, each followed by the package's
// name.
struct Diary {
    std::vector<std::string> lines;
};

class TestPackage : public IPackage, public IPackageDomainReloadListener {
public:
    TestPackage(Diary& diary, std::string name, int priority)
        : diary(diary), name(std::move(name)), priority(priority) {}
    std::string Name() const override { return name; }
    std::string DisplayName() const override { return name; }
    PackageVersion Version() const override { return {1, 0, 0}; }
    int Priority() const override { return priority; }
    void Initialize() override { diary.lines.push_back("+" + name); }
    void Shutdown() override { diary.lines.push_back("-" + name); }
    void ResetForDomainReload() override { diary.lines.push_back("0" + name); }

protected:
    Diary& diary;
    std::string name;
    int priority;
};
class BrokenPackage : public TestPackage {
public:
    using TestPackage::TestPackage;
    void Initialize() override {
        // The entry is written before the throw, so the diary shows that the start was attempted.
        TestPackage::Initialize();
        throw InvalidOperationException("no settings");
    }
};
class OpeningPackage : public TestPackage {
public:
    OpeningPackage(Diary& diary, PackageRegistry& registry) : TestPackage(diary, "opening", 5), registry(registry) {}
    void Initialize() override {
        TestPackage::Initialize();
        registry.AddPackage(std::make_shared<TestPackage>(diary, "late", 6));
    }
    PackageRegistry& registry;
};
}

TEST_CASE("packages start in order of priority and name, also when one fails") {
    Diary diary;
    PackageRegistry registry;
    registry.AddPackage(std::make_shared<TestPackage>(diary, "b", 100));
    registry.AddPackage(std::make_shared<TestPackage>(diary, "a", 100));
    registry.AddPackage(std::make_shared<BrokenPackage>(diary, "broken", 7));
    registry.AddPackage(std::make_shared<OpeningPackage>(diary, registry));
    registry.AddPackage(std::make_shared<TestPackage>(diary, "first", INT32_MIN));
    CHECK(diary.lines.empty());

    registry.Initialize();
    registry.Initialize();                      // once only
    // "late" is added with priority 6 while "opening" (5) starts, and still comes before "broken"
    // (7). "a" and "b" share priority 100, so the name decides, not the order of adding.
    CHECK(diary.lines == std::vector<std::string>{"+first", "+opening", "+late", "+broken", "+a", "+b"});
    CHECK(registry.TryGetPackage<BrokenPackage>() != nullptr);

    diary.lines.clear();
    registry.Shutdown();
    registry.Reset();
    CHECK(diary.lines.front() == "-b");
    // Six shutdowns and six resets; the package that failed to start is included in both.
    CHECK(diary.lines.size() == 12);
    CHECK(registry.TryGetPackage<TestPackage>() == nullptr);
}

TEST_CASE("a package's version is read from text and compared") {
    CHECK(PackageVersion::Parse("0.9.2") == PackageVersion{0, 9, 2});
    // Parts are compared as numbers: 10 is more than 9, although "1.10" would sort before "1.9.9"
    // as text.
    CHECK(PackageVersion::Parse("1.10") > PackageVersion::Parse("1.9.9"));
    CHECK(PackageVersion::Parse("0.9.2").ToText() == "0.9.2");
    CHECK_THROWS_AS(PackageVersion::Parse("1.x"), FormatException);
    CHECK_THROWS_AS(PackageVersion::Parse("1.2.3beta"), FormatException);
}
