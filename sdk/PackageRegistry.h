#pragma once
#include <compare>
#include <memory>
#include <string>
#include <vector>

// The version number of a package, such as 0.9.2.
struct PackageVersion {
    int major = 0, minor = 0, patch = 0;
    static PackageVersion Parse(std::string_view text);         // throws FormatException
    std::string ToText() const;
    auto operator<=>(const PackageVersion&) const = default;
};

// A part of the SDK, or built on it, that starts and ends with the game.
class IPackage {
public:
    virtual ~IPackage() = default;
    virtual std::string Name() const = 0;                       // "io.mavrin.nakama"
    virtual std::string DisplayName() const = 0;
    virtual PackageVersion Version() const = 0;
    virtual int Priority() const = 0;                           // lower ones start first
    virtual void Initialize() = 0;
    virtual void Shutdown() {}
};

// For packages that keep something outside themselves.
class IPackageDomainReloadListener {
public:
    virtual ~IPackageDomainReloadListener() = default;
    virtual void ResetForDomainReload() = 0;  // the registry forgets its packages; another run may follow
};

// The packages of this run. It stands in DravikServices before the first start-up phase, so that
// start-up hooks can add packages to it.
class IPackageRegistry {
public:
    virtual ~IPackageRegistry() = default;
    virtual void AddPackage(std::shared_ptr<IPackage> package) = 0;
    virtual std::vector<std::shared_ptr<IPackage>> Packages() const = 0;

    template <class T> std::shared_ptr<T> TryGetPackage() const {  // or none
        for (const std::shared_ptr<IPackage>& package : Packages())
            if (auto found = std::dynamic_pointer_cast<T>(package)) return found;
        return nullptr;
    }
};

// Starts all packages once, by priority, then by name; one that fails is logged and the next one runs.
class PackageRegistry final : public IPackageRegistry {
public:
    void AddPackage(std::shared_ptr<IPackage> package) override;  // one added after the start begins at once
    std::vector<std::shared_ptr<IPackage>> Packages() const override { return packages; }
    void Initialize();
    void Shutdown();  // the last one started goes first
    void Reset();

private:
    void StartAll();
    std::vector<std::shared_ptr<IPackage>> packages;
    std::vector<std::shared_ptr<IPackage>> started;  // in this order, failed ones included
    enum { Waiting, Starting, Running } state = Waiting;
};
