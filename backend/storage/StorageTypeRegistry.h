#pragma once
#include "backend/storage/ConflictResolvers.h"

namespace Nakama {

// Which records there are, and who settles their conflicts. Each call makes a new answer.
class IStorageTypeRegistry {
public:
    virtual ~IStorageTypeRegistry() = default;
    virtual std::vector<StorageObjectDefinition> GetTypes() const = 0;
    virtual std::vector<UserObjectDefinition> GetUserTypes() const = 0;
    virtual std::shared_ptr<IConflictResolver> ConflictResolver() const = 0;        // none: the server wins
};

// Those of this game. A row whose type isn't in the program is logged as an error, and skipped.
class StorageTypeRegistry : public IStorageTypeRegistry {
public:
    std::vector<StorageObjectDefinition> GetTypes() const override;
    std::vector<UserObjectDefinition> GetUserTypes() const override { return {}; }
    std::shared_ptr<IConflictResolver> ConflictResolver() const override {
        return std::make_shared<RemoteConflictResolver>();
    }
};

}
