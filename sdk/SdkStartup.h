#pragma once

class IPackageRegistry;

// The SDK's place in a run: its services stand before all other start-up hooks, its packages start in
// their phase and end with the run. A program without scenes calls these by hand, in this order.
struct SdkStartup {
    static void RegisterServices();             // what a phone or a test registered before stays
    static void StartPackages();
    static void ShutDown();
};

void AddSdkPackages(IPackageRegistry& registry);
