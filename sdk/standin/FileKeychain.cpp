/*
 * Reads all secrets once when it is made, answers from the map in memory, and after a change
 * writes the whole map out again, encrypted. Two flags steer the writing: isUnread, set when the
 * first reading threw, ends it for this run, while isBehind marks a map newer than its file until
 * a later Save succeeds.
 */
#include "sdk/standin/FileKeychain.h"

#include "engine/async/Task.h"
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Files.h"
#include "sdk/LogCategory.h"

FileKeychain::FileKeychain(std::string newFolder) : folder(std::move(newFolder)) {
    if (folder.empty()) return;
    try {
        Read();
    } catch (const Exception& error) {
        CoreLogger::Core().Warn("The keychain can't be read; secrets stay in memory. " + error.Message());
        isUnread = true;
    }
}

void FileKeychain::Read() {
    fileKey = Files::Read(folder + "/keychain.key");
    const std::string sealed = Files::Read(folder + "/keychain");
    hasKeyFile = fileKey.size() == 32;
    // This key stays in memory until the next Save writes it.
    if (!hasKeyFile) fileKey = Crypto::RandomBytes(32);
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
    // After a failed writing even an unchanged value goes on to Save, as a new try.
    if (!isNew && secret->second == value && !isBehind) return;
    secret->second = value;
    Save();
}

void FileKeychain::DeleteKey(const std::string& key) {
    if (secrets.erase(key)) Save();
}

bool FileKeychain::IsSaved() {
    // One more try, so that a failure that has passed by now doesn't count.
    if (isBehind) Save();
    return !isUnread && !isBehind;
}

void FileKeychain::Save() {
    if (folder.empty() || isUnread) return;
    JsonValue all = JsonValue::Object();
    for (const auto& [key, value] : secrets) all.Set(key, value);
    try {
        // The key goes first: were the secrets written and the key not, the next run couldn't open
        // them.
        if (!hasKeyFile) Files::Write(folder + "/keychain.key", fileKey);
        hasKeyFile = true;
        Files::Write(folder + "/keychain", Crypto::Encrypt(all.ToText(), fileKey));
        isBehind = false;
    } catch (const Exception& error) {
        // Warns at the first failure of a row only; a success in between arms it again.
        if (!std::exchange(isBehind, true))
            CoreLogger::Core().Warn("The keychain can't be written; secrets stay in memory. " + error.Message());
    }
}
