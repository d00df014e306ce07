#pragma once
#include <string>

// What the live events hold that a restart wouldn't find; empty when all is saved.
std::string UnsavedEvents();
