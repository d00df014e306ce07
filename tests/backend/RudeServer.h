#pragma once
#include <cstdint>
#include <string_view>
#include <vector>

namespace Nakama {

class StandInBackend;

// Until it is healed, every so manieth answer is one that no server should give: a refusal of any kind, a cut, empty or
// enormous message, an earlier answer, or one with fields that are missing, extreme or no text.
void MakeRude(StandInBackend& server, uint64_t seed, int oneIn);

// A phone can't tell that an answer is old when it hasn't heard a newer one itself.
void ForgetAnswers(const StandInBackend& server);

// For a new server, which may lie in memory where a rude one lay.
void ForgetRudeness(const StandInBackend& server);

// For TestGame::NewErrors: parts of what the account logs about a server that was ever rude. None for others.
std::vector<std::string_view> ErrorsOfRudeness(const StandInBackend* server);

}
