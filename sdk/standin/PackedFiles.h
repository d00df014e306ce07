#pragma once
#include "engine/async/AsyncLock.h"
#include "sdk/AppServices.h"

// Text files with a small head that says how they are packed and proves that they are whole. The key of
// encrypted ones is random and stands in the keychain. Packing and writing happen on a worker, one file
// after the other. One for each run.
class PackedFiles final : public ICompressedFileSystem {
public:
    explicit PackedFiles(std::shared_ptr<IKeychainService> keychain) : keychain(std::move(keychain)) {}
    bool Exists(const std::string& path) override;
    void CreateDirectory(const std::string& path) override;
    void DeleteDirectoryIfExists(const std::string& path, bool recursive) override;
    void DeleteIfExists(const std::string& path) override;
    Task<void> WriteTextAsync(std::string path, std::string contents, CompressionAlgo compressionAlgo, bool encryption,
        CancellationToken token) override;
    Task<std::string> ReadTextAsync(std::string path, CancellationToken token) override;

private:
    std::string Key();
    std::shared_ptr<IKeychainService> keychain;
    std::shared_ptr<AsyncLock> disk = std::make_shared<AsyncLock>();
};
