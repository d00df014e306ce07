#pragma once
#include "sdk/AppServices.h"
#include <map>

// A keychain in one encrypted file of the save folder, readable by its owner only; its key lies in a
// file beside it. Without a save folder it holds the secrets in memory. One for each run.
class FileKeychain final : public IKeychainService {
public:
    explicit FileKeychain(std::string folder);
    Task<void> WaitForReady(int timeoutSeconds, CancellationToken token) override;
    std::string GetString(const std::string& key, const std::string& defaultValue) override;
    void SetString(const std::string& key, const std::string& value) override;
    void DeleteKey(const std::string& key) override;

private:
    void Save();
    std::string folder, fileKey;
    std::map<std::string, std::string> secrets;
};
