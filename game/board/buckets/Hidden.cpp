#include "game/board/buckets/Hidden.h"
#include "engine/base/TypeTable.h"
#include "engine/scene/Object.h"

RECORD_TABLE(Hidden, FIELD(hiddenRenderer));
