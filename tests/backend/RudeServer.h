#pragma once
#include <cstdint>

namespace Nakama {

class StandInBackend;

// Until it is healed, every so manieth answer is one that no server should give: a refusal of any kind, a cut, empty or
// enormous message, an earlier answer, or one with fields that are missing, extreme or no text.
void MakeRude(StandInBackend& server, uint64_t seed, int oneIn);

}
