#pragma once
#include "engine/base/Callback.h"
#include <string>

// Plays a script and reports a line for what didn't come true; false then.
bool RunPlay(const std::string& file, const Callback<void(const std::string&)>& report);
