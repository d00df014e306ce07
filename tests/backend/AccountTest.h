#pragma once
#include "backend/standin/StandInBackend.h"
#include "engine/platform/TestFolder.h"
#include "engine/scene/Run.h"

namespace Nakama {

// The one wait of the account's tests. At each moment everything happens that can: answers, workers, the queue.
// Only then is the condition asked, and the held clock moved on by a frame. False when the game's time is over.
bool RunUntil(Callback<bool()> condition, double seconds = 300);
inline bool Ends(const AnyTask& task, double seconds = 300) {
    return RunUntil([&] { return task.IsCompleted(); }, seconds);
}
// The value of a task; throws its error, or InvalidOperationException when it doesn't end.
template <class T> typename Task<T>::Value ResultOf(const Task<T>& task) {
    Ends(task);
    return task.Result();
}

// How the devices of a test begin.
struct AccountTestOptions {
    Callback<void()> prepare;   // in each start, when services and settings stand and no package has read them
    std::string scene;                          // the first one; none: a game without scenes
    bool hasServer = true;                      // the settings name the stand-in, so the game signs in by itself
    bool starts = true;                         // else the test sets the server up first, then calls Start
};

// For tests: a stand-in server, and devices that it outlives. They take turns, each with saved data of its own,
// and the date goes on from one run to the next.
class AccountTest {
public:
    explicit AccountTest(AccountTestOptions options = {});
    virtual ~AccountTest();

    void Start();                               // does nothing while the game runs
    void End(bool killed = false);              // calls that were sent arrive, but nobody hears their answers
    void Restart();
    void Kill();                                // the same with no time to save
    void SwitchTo(int device);                  // closes the game and opens it there; the first one is 0
    void Pass(double seconds);
    const std::string& SaveFolder() { return SaveFolder(device); }
    void CopyPhone(int from, int to);           // all that is saved; one that isn't played serves as a backup
    std::string Problems();                     // warnings and errors since the last question, line by line

    StandInBackend backend;
    AccountTestOptions options;
    std::optional<Run> run;

protected:
    virtual void OnStarted() {}
    virtual void OnEnding() {}

private:
    const std::string& SaveFolder(int ofDevice);
    std::map<int, TestFolder> devices;
    int device = 0;
    DateTime now = DateTime(2026, 1, 5, 8, 0, 0, DateKind::Utc);
    std::mutex problemsLock;                    // workers log too
    std::string problems;
    LogHandler logHandler;                      // from before
};

}
