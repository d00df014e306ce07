/*
 * Adds two debugger pages, one for the ad network and one for its context SDK. Their rows take
 * plain values, so they show the state at set-up and rely on being set up again when shown. The
 * network page can also change things: each switch writes a stored preference and then tells the
 * running SDK. The context page only reads and copies.
 */
#include "engine/base/Format.h"
#include "sdk/ads/network/YeltContextSDK.h"
#include "sdk/ads/network/YeltSdk.h"
#include "sdk/debugger/CustomDebugger.h"
#include "sdk/util/Extensions.h"

namespace Mavrin::YELT {
namespace {
using ContextSDK::YeltContextSDK;

std::string YesOrNo(bool isSo) { return isSo ? "Yes" : "No"; }

// The ad network's state and the testers' two switches.
class YeltSdkDebuggerScreen final : public CustomDebugger {
public:
    bool ReSetupScreenOnShown() const override { return true; }
    std::string GetTitle() const override { return "YELT Debugger"; }
    int GetOrderIndex() const override { return 0; }
    void SetupScreen(Screen& screen) override {
        screen.Label("Status");
        screen.Label("YELT Initialized", YesOrNo(YeltSdk::IsSdkInitialized()));
        screen.Label("Debug Settings");
        // The switch shows the stored preference, not the SDK's own state. Both calls are needed:
        // the first keeps the choice, the second applies it to the SDK now running.
        screen.Toggle("Enable Test Ads", YeltPreferences::IsTestAdsEnabled(), [](bool isOn) {
            YeltPreferences::SetTestAdsEnabled(isOn);
            YeltSdk::SetTestAdsEnabled(isOn);
        });
        // The same pair of steps as for test ads, so preference and SDK stay in agreement.
        screen.Toggle("Enable Debug Mode", YeltPreferences::IsDebugModeEnabled(), [](bool isOn) {
            YeltPreferences::SetDebugModeEnabled(isOn);
            YeltSdk::SetDebugModeEnabled(isOn);
        });
        screen.Button("Copy SDK Info", [] {
            // Without a snapshot the clipboard keeps what it had.
            if (const auto info = YeltSdk::LogSdkStateSnapshot()) StringExtension::CopyToClipboard(*info);
        });
    }
};

// The context SDK's settings and its latest signals.
class YeltContextSDKDebuggerScreen final : public CustomDebugger {
public:
    bool ReSetupScreenOnShown() const override { return true; }
    std::string GetTitle() const override { return "ContextSDK Debugger"; }
    int GetOrderIndex() const override { return 0; }
    void SetupScreen(Screen& screen) override {
        screen.Label("Status");
        screen.Label("Initialized", YesOrNo(YeltContextSDK::IsSdkInitialized()));
        screen.Label("Ombrel Settings");
        screen.Label("Enabled", YesOrNo(YeltContextSDK::LoadedContextSDKConfig().enabled));
        screen.Label("Delay", Format("{0} ms", YeltContextSDK::LoadedContextSDKConfig().delay));
        screen.Label("Infos");
        screen.Label("SDK Version", YeltContextSDK::SDKVersion());
        // Kept in a local so that the test for empty and the text shown come from one reading.
        const std::string placement = YeltContextSDK::LatestPlacement();
        screen.Label("Placement", placement.empty() ? "(none)" : placement);
        screen.Label("Golden Signals", YeltContextSDK::LatestSignals().ToText());
        // Asks for the signals again when pressed, so the copy can be newer than the row above it.
        screen.Button("Copy Golden Signals",
            [] { StringExtension::CopyToClipboard(YeltContextSDK::LatestSignals().ToText(true)); });
    }
};

DebuggerPage<YeltSdkDebuggerScreen> networkPage;
DebuggerPage<YeltContextSDKDebuggerScreen> contextPage;
}
}
