#pragma once
#include <map>
#include <string>

namespace Nakama {

// What the ids of the device need of the phone. A build for a phone registers its own in DravikServices
// before the packages start. Main thread; each call may throw.
class IDeviceBridge {
public:
    virtual ~IDeviceBridge() = default;

    // Preferences that the platform's backup carries to the next installation.
    virtual bool OpenPreferences(const std::string& name) = 0;  // false while the app has no activity
    virtual std::string GetString(const std::string& key) = 0;  // or empty
    virtual bool PutString(const std::string& key, const std::string& value) = 0;  // true once it is durable
    virtual bool Remove(const std::string& key) = 0;            // the same
    virtual int ApplicationFlags() = 0;

    // What tells this device from others; empty where it has none.
    virtual std::string DrmProperty(const std::string& schemeId, const std::string& name) = 0;  // bytes
    virtual std::string ServicesSetting(const std::string& name) = 0;  // of the Google Services Framework
    virtual std::string SecureSetting(const std::string& name) = 0;
    virtual std::string DeviceUniqueIdentifier() = 0;           // the engine's; it may change
};

// The bridge where there is no phone: a save folder counts as a device, and its subfolder "backup" as what
// survives a reinstallation. Without a folder it keeps all in memory.
class FileDeviceBridge : public IDeviceBridge {
public:
    explicit FileDeviceBridge(std::string folder, std::string machineIdFile = "/etc/machine-id")
        : folder(std::move(folder)), machineIdFile(std::move(machineIdFile)) {}
    bool OpenPreferences(const std::string& name) override;
    std::string GetString(const std::string& key) override;
    bool PutString(const std::string& key, const std::string& value) override;
    bool Remove(const std::string& key) override;
    int ApplicationFlags() override;
    std::string DrmProperty(const std::string&, const std::string&) override { return ""; }
    std::string ServicesSetting(const std::string&) override { return ""; }
    std::string SecureSetting(const std::string&) override { return DeviceUniqueIdentifier().substr(0, 16); }
    std::string DeviceUniqueIdentifier() override;

private:
    using Values = std::map<std::string, std::string>;
    bool Commit(Values changed);
    std::string MachineId();

    std::string folder, machineIdFile, path, ownMachineId;
    Values values;
};

}
