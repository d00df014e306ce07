#pragma once
#include "engine/scene/Component.h"

// Marks the "?" on a hidden run of balls, so that whoever reveals the run finds it.
class QuestionMark : public Component {};
