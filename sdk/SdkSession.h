#pragma once
#include <string>

class DateTime;
enum class AdKind;

// What the SDK counts about sessions and games, over restarts; published on the blackboard and among the
// parameters. Inside the SDK only.
class SdkSession {
public:
    static void Begin();                        // at the SDK's start
    static void Pause();                        // the app goes to the background
    static double Resume();                     // the seconds away, which no level or play has taken
    static void Renew();                        // the player is back after a long while
    static void CountAdShown(AdKind kind);
    static void CountGameStarted(const std::string& level);
    static void CountGameFinished(bool wasWon, double score);
    static int GamesFinished();                 // since the game was installed
    static double SecondsPlayed();              // the same; a session counts up to its last game
    static int GamesStarted();
    static int AdsShown(AdKind kind);
    static int AppOpenCount();
    static DateTime InstalledAt();
    static const std::string& Level();          // that was started last
    static int SecondsInGame();                 // since then; 0 when that was in another run
};
