/*
 * Registers a component without fields or behaviour; its presence is the mark.
 */
#include "game/level/QuestionMark.h"
#include "engine/base/TypeTable.h"

TYPE_TABLE(QuestionMark, Component);
