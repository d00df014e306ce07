#pragma once
#include <string>

// What the SDK counts about sessions and games, over restarts; published on the blackboard and among the
// parameters. Inside the SDK only.
class SdkSession {
public:
    static void Begin();                        // at the SDK's start
    static void CountGameStarted(const std::string& level);
    static void CountGameFinished(bool wasWon, double score);
    static int GamesFinished();                 // since the game was installed
    static double SecondsPlayed();              // the same; a session counts up to its last game
};
