#pragma once
#include "sdk/LogCategory.h"

// The SDK's own log, by its parts: "Dravik.Purchases".
LogCategory& DravikLog(const std::string& part);
