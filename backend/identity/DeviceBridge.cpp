#include "backend/identity/DeviceBridge.h"

#include "backend/identity/AndroidStickyId.h"
#include "backend/identity/IdentityLogger.h"
#include "engine/base/Exceptions.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "engine/platform/Crypto.h"
#include "engine/platform/Files.h"

namespace Nakama {

static void SetAside(const std::string& path) {
    IdentityLogger::StickyId().Warn("The backed-up preferences were damaged; they start empty.");
    const std::string aside = path + ".damaged";
    if (!Files::DeleteFolder(aside)) Files::Delete(aside);
    Files::Move(path, aside);
}

// A file that can't be read throws, so that no id is minted over the one in it. A damaged one is set aside, and so is a
// folder in its place.
bool FileDeviceBridge::OpenPreferences(const std::string& name) {
    if (folder.empty()) return true;
    path = folder + "/backup/" + name + ".json";
    values.clear();
    if (Files::FolderExists(path)) SetAside(path);
    std::string text;
    if (!Files::Read(path, text)) return true;
    try {
        const JsonValue stored = JsonValue::Parse(text);
        for (const JsonMember& member : stored.Members()) values[member.key] = member.value.AsText();
    } catch (const FormatException&) {
        SetAside(path);
    }
    return true;
}

std::string FileDeviceBridge::GetString(const std::string& key) {
    const auto found = values.find(key);
    return found == values.end() ? "" : found->second;
}

bool FileDeviceBridge::PutString(const std::string& key, const std::string& value) {
    Values changed = values;
    changed[key] = value;
    return Commit(std::move(changed));
}

bool FileDeviceBridge::Remove(const std::string& key) {
    Values changed = values;
    changed.erase(key);
    return Commit(std::move(changed));
}

bool FileDeviceBridge::Commit(Values changed) {
    JsonValue all = JsonValue::Object();
    for (const auto& [key, value] : changed) all.Set(key, value);
    try {
        if (!path.empty()) Files::Write(path, all.ToText());
    } catch (const Exception&) {
        return false;
    }
    values = std::move(changed);
    return true;
}

int FileDeviceBridge::ApplicationFlags() { return AndroidBackedUpGuidStorage::FlagAllowBackup; }

std::string FileDeviceBridge::DeviceUniqueIdentifier() {
    return Crypto::Hex(Crypto::HmacSha256(MachineId(), folder)).substr(0, 32);
}

// A machine without an id, as containers are, gets one in the folder: two players must never share theirs. While the
// disk is full it counts for this run, and each call tries again to keep it.
std::string FileDeviceBridge::MachineId() {
    const std::string id = Files::Read(machineIdFile);
    if (!IsBlank(id) || folder.empty()) return id;
    const std::string ownFile = folder + "/machine-id", kept = Files::Read(ownFile);
    if (!IsBlank(kept)) return kept;
    if (ownMachineId.empty()) ownMachineId = Crypto::NewGuid();
    try {
        Files::Write(ownFile, ownMachineId);
    } catch (const Exception&) {
    }
    return ownMachineId;
}

}
