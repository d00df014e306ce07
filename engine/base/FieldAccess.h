// What the plain and the stored form of JSON share. Only for the readers and writers of this folder.
#pragma once
#include "engine/base/JsonValue.h"
#include "engine/base/TypeTable.h"

const TypeInfo* TableOf(const ValueType& type);             // of a Record; none, and logged, when it has no table
int64_t LoadInteger(const void* field, const ValueType& type);
bool StoreInteger(const JsonValue& number, const ValueType& type, void* field);     // false when it doesn't fit
JsonValue NumberIn(std::string_view text);  // some send their numbers as texts; null for any other text
