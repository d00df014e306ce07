#pragma once
#include "tests/play/TestGame.h"
#include <set>
#include <string>
#include <vector>

namespace Nakama {
class StandInBackend;
}

// A player whose disk may fail or who may be killed, each run in a process of its own. The player wants each thing
// once: who comes back goes on with what is still open. So a button that isn't there is no fault here.
class DiskPlayer : public TestGame {
public:
    explicit DiskPlayer(const std::string& folder);         // goes on with what lies there
    void Come();                                // starts the game, up to its menu
    void WinLevel(int level);                   // unless it is won
    void Tidy();                                // takes what is given and closes what is open, until Play is free
    bool Sees(const std::string& name, float within = 0);
    bool Press(const std::string& name, float within = 1);
    void Buy(const std::string& productId);     // unless the store has taken the money before
    bool HasPaid(const std::string& productId) const { return paid.contains(productId); }
    int Ask(const std::string& subject) { return std::stoi(Print(subject)); }

private:
    void OnPaid(const struct StorePurchase& purchase);
    void NotePayment(const std::string& productId);
    std::string payments;                       // the file where the player notes them, on no disk that fails
    std::set<std::string> paid;
};

// A piece of a player's life that is disturbed at each write in turn. Played again afterwards, it must end as if
// nothing had been.
struct DiskTrial {
    const char* name;
    std::string remote;                         // the configuration that all of its runs find: a name, or JSON
    int level = 0;                              // 0: the game was never started before
    void (*play)(DiskPlayer& player);
    void (*prepare)(DiskPlayer& player) = nullptr;  // before, and never disturbed
    std::string subjects = "";                  // conditions that count beside coins, boosters and level, by "; "
    std::string now = "2026-01-05T08:00:00Z", preparedAt = now;
    bool isOnline = false;                      // signed in to a server; a new phone must get the same
    bool wasOnline = true;                      // also before
    void (*setUpServer)(Nakama::StandInBackend& server) = nullptr;
    bool isInSample = false;                    // a few writes of it are tried by each ./test
    DiskTrial* next = first;
    static DiskTrial* first;
};
#define DISK_TRIAL(id, ...)                                    \
    static DiskTrial diskTrial_##id{.name = #id, __VA_ARGS__}; \
    static const bool isKnown_##id = (DiskTrial::first = &diskTrial_##id)

// What ./play --disk [sample | TRIAL [kill|fail|full|last [WRITE]]] does: all trials at every write, or less.
int RunDiskTrials(const std::vector<std::string>& words);
