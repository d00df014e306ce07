// What the SDK tells its packages about the app and the phone. Found through DravikServices.
#pragma once
#include "engine/base/Event.h"
#include "engine/fwd.h"

// The app's life, on the main thread. Tests raise its events by hand.
class IAppLifecycleService {
public:
    virtual ~IAppLifecycleService() = default;
    virtual Object* HostObject() = 0;           // lives as long as the run; for components that belong to no scene

    Event<bool> pauseChanged;                   // true: the app goes to the background
    Event<bool> focusChanged;
    Event<> quitting;
    Event<float> updated, lateUpdated;          // once a frame, with its length in real seconds
};

enum class NetworkState { Unknown, Connected, Disconnected };   // whoever asks counts Unknown as offline

class IConnectivityService {
public:
    virtual ~IConnectivityService() = default;
    virtual NetworkState CurrentState() const = 0;
    virtual void StartMonitoring() = 0;
    virtual void StopMonitoring() = 0;

    Event<NetworkState> onConnectivityChanged;  // on the main thread
};

// Small secrets, such as session tokens, kept safe over restarts. It answers at once.
class IKeychainService {
public:
    virtual ~IKeychainService() = default;
    virtual Task<void> WaitForReady(int timeoutSeconds, CancellationToken token) = 0;
    virtual std::string GetString(const std::string& key, const std::string& defaultValue = "") = 0;
    virtual void SetString(const std::string& key, const std::string& value) = 0;
    virtual void DeleteKey(const std::string& key) = 0;
};

enum class CompressionAlgo : uint8_t { None, GZip, Deflate, Base64, Brotli };

// Text files, packed and perhaps encrypted. A file is replaced as a whole or not at all.
class ICompressedFileSystem {
public:
    virtual ~ICompressedFileSystem() = default;
    virtual bool Exists(const std::string& path) = 0;       // a folder doesn't count
    virtual void CreateDirectory(const std::string& path) = 0;
    virtual void DeleteDirectoryIfExists(const std::string& path, bool recursive) = 0;
    virtual void DeleteIfExists(const std::string& path) = 0;
    virtual Task<void> WriteTextAsync(std::string path, std::string contents, CompressionAlgo compressionAlgo,
        bool encryption, CancellationToken token) = 0;
    // Finds out by itself how it was written.
    virtual Task<std::string> ReadTextAsync(std::string path, CancellationToken token) = 0;
};
