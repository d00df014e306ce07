#pragma once
#include "sdk/LogCategory.h"

// A package's log, by its parts: "NakamaLogger.Server". Kept to the very end, as the last line may come late.
LogCategory& PackageLog(const std::string& package, const std::string& part);

// The SDK's own: "Dravik.Purchases".
inline LogCategory& DravikLog(const std::string& part) { return PackageLog("Dravik", part); }
