#pragma once
#include "engine/render/MeshBuilder.h"

// The paints that many shapes wear; what only one shape wears stands beside it.
inline const Material gold(0xffc23c, 0xc77a12), steel(0xe9eef9, 0x8d9ac2), coolWhite(0xffffff, 0xa3b1da),
    lilacWhite(0xffffff, 0xa9b7de);
