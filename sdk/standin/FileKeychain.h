#pragma once
#include "sdk/AppServices.h"
#include <map>

// A keychain in one encrypted file of the save folder, readable by its owner only; its key lies in a
// file beside it. Without a save folder, or with one that fails, it holds the secrets in memory. One for each run.
class FileKeychain final : public IKeychainService {
public:
    explicit FileKeychain(std::string folder);
    Task<void> WaitForReady(int timeoutSeconds, CancellationToken token) override;
    std::string GetString(const std::string& key, const std::string& defaultValue) override;
    void SetString(const std::string& key, const std::string& value) override;
    void DeleteKey(const std::string& key) override;
    bool IsSaved();                             // the next run will find the same secrets

private:
    void Read();
    void Save();
    std::string folder, fileKey;
    bool hasKeyFile = false;
    bool isUnread = false;                      // the file is then never replaced
    bool isBehind = false;                      // the last writing failed
    std::map<std::string, std::string> secrets;
};
