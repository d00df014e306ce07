#include "sdk/standin/FileKeychain.h"

#include "engine/async/Task.h"
#include "engine/base/JsonValue.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Files.h"
#include "sdk/LogCategory.h"

FileKeychain::FileKeychain(std::string newFolder) : folder(std::move(newFolder)) {
    if (folder.empty()) return;
    fileKey = Files::Read(folder + "/keychain.key");
    const std::string sealed = Files::Read(folder + "/keychain");
    if (fileKey.size() != 32) {
        fileKey = Crypto::RandomBytes(32);
        Files::Write(folder + "/keychain.key", fileKey);
    }
    if (sealed.empty()) return;
    const std::optional<std::string> text = Crypto::Decrypt(sealed, fileKey);
    if (!text) {
        CoreLogger::Core().Warn("The keychain was damaged; it starts empty.");
        return;
    }
    const JsonValue all = JsonValue::Parse(*text);
    for (const JsonMember& member : all.Members()) secrets[member.key] = member.value.AsText();
}

Task<void> FileKeychain::WaitForReady(int, CancellationToken) { return Task<void>::FromResult(); }

std::string FileKeychain::GetString(const std::string& key, const std::string& defaultValue) {
    const auto found = secrets.find(key);
    return found == secrets.end() ? defaultValue : found->second;
}

void FileKeychain::SetString(const std::string& key, const std::string& value) {
    auto [secret, isNew] = secrets.try_emplace(key, value);
    if (!isNew && secret->second == value) return;
    secret->second = value;
    Save();
}

void FileKeychain::DeleteKey(const std::string& key) {
    if (secrets.erase(key)) Save();
}

void FileKeychain::Save() {
    if (folder.empty()) return;
    JsonValue all = JsonValue::Object();
    for (const auto& [key, value] : secrets) all.Set(key, value);
    Files::Write(folder + "/keychain", Crypto::Encrypt(all.ToText(), fileKey));
}
