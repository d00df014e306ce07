// The id that outlives a reinstallation, and the legacy one beside it. An empty id means that the store
// can't be read now; nothing is minted then.
#pragma once
#include "engine/async/Cancellation.h"
#include "engine/async/Task.h"
#include <memory>
#include <string>

namespace Nakama {

// False for a blank one, and for one in which a damaged file has left bytes that no server takes.
bool IsUsableId(const std::string& id);

// Offers an id for a store that has none: the same one until it is reset.
class IStickyIdProvider {
public:
    virtual ~IStickyIdProvider() = default;
    virtual std::string GetStickyId() = 0;
    virtual void Reset() {}
};

class IStickyIdStorage {
public:
    virtual ~IStickyIdStorage() = default;
    virtual bool IsReady() = 0;
    virtual std::string Load() = 0;             // blank when it has none
    virtual bool Save(const std::string& id) = 0;  // true when it will last
    virtual bool Delete() = 0;
    // The id for which the change from older ones is over; lost only together with the id itself.
    virtual std::string LoadMigratedId() { return ""; }
    virtual void SaveMigratedId(const std::string&) {}
};

// One id: the stored one, else the provider's, which it tries to store.
class StickyIdService {
public:
    StickyIdService(std::shared_ptr<IStickyIdProvider> provider, std::shared_ptr<IStickyIdStorage> storage)
        : provider(std::move(provider)), storage(std::move(storage)) {}
    std::string GetOrCreate(bool* persisted = nullptr);
    bool IsReady() { return storage->IsReady(); }
    bool Reset();                               // false when the stored id stays
    IStickyIdStorage& Storage() { return *storage; }

private:
    std::shared_ptr<IStickyIdProvider> provider;
    std::shared_ptr<IStickyIdStorage> storage;
};

// Makes the two services over the device bridge of this run.
struct StickyIdServiceFactory {
    static std::shared_ptr<StickyIdService> Get();
    static std::shared_ptr<StickyIdService> GetLegacy();
};

class IStickyId {
public:
    virtual ~IStickyId() = default;
    virtual const std::string& Id() const = 0;
    virtual void Initialize() = 0;
};

// The sticky id as it was when asked once, stored or not.
class StickyId final : public IStickyId {
public:
    const std::string& Id() const override { return id; }
    void Initialize() override { id = service->GetOrCreate(); }

private:
    std::shared_ptr<StickyIdService> service = StickyIdServiceFactory::Get();
    std::string id;
};

// Both ids, for the identity service that owns it.
class StickyIdWrapper : public std::enable_shared_from_this<StickyIdWrapper> {
public:
    static constexpr int PollingIntervalMs = 50;
    StickyIdWrapper() : StickyIdWrapper(StickyIdServiceFactory::Get(), StickyIdServiceFactory::GetLegacy()) {}
    StickyIdWrapper(std::shared_ptr<StickyIdService> service, std::shared_ptr<StickyIdService> legacyService)
        : service(std::move(service)), legacyService(std::move(legacyService)) {}

    std::string Get(bool* persisted = nullptr) { return service->GetOrCreate(persisted); }
    std::string GetLegacy(bool* persisted = nullptr);
    Task<std::string> GetAsync(float timeoutSeconds, CancellationToken token = {});  // fails with TimeoutException
    bool IsReady() { return service && service->IsReady(); }
    std::string GetMigratedId() { return service->Storage().LoadMigratedId(); }
    void SetMigratedId(const std::string& id) { service->Storage().SaveMigratedId(id); }
    bool Reset();                               // true when both stores let go

private:
    std::shared_ptr<StickyIdService> service, legacyService;
};

}
