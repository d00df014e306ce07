#include "tests/play/DiskTrial.h"

#include "backend/standin/StandInBackend.h"
#include "engine/base/DateTime.h"
#include "engine/base/JsonValue.h"
#include "engine/base/Text.h"
#include "engine/platform/Files.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/TestFolder.h"
#include "engine/ui/Button.h"
#include "engine/ui/UiTest.h"
#include "sdk/standin/StandInStore.h"
#include "sdk/standin/StandIns.h"
#include "tests/play/DiskFaults.h"
#include "tests/play/Ledger.h"
#include "tests/play/PlayWords.h"
#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <fcntl.h>
#include <mutex>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

constinit DiskTrial* DiskTrial::first = nullptr;

// ---- the player

DiskPlayer::DiskPlayer(const std::string& folder) : payments(folder + "/payments") {
    options.saveFolder = folder + "/saves";
    Files::MakeFolder(SaveFolder());
    for (const std::string& productId : Split(Files::Read(payments), "\n", true)) paid.insert(productId);
    const std::string books = Files::Read(SaveFolder() + "/store.json");
    const JsonValue sales = JsonValue::Parse(books.empty() ? "[]" : books);
    for (const JsonValue& sale : sales.Items())
        if (!sale["isPutOff"].AsBool()) NotePayment(sale["productId"].AsText());
}

void DiskPlayer::NotePayment(const std::string& productId) {
    if (paid.insert(productId).second) Files::Append(payments, productId + "\n");
}
void DiskPlayer::OnPaid(const StorePurchase& purchase) { NotePayment(purchase.productId); }

void DiskPlayer::Come() {
    Start();
    Do("until scene MainMenu within 5");
    StandIns::Store().onPaid.Add(this, &DiskPlayer::OnPaid);
    Wait(0.5f);
}

void DiskPlayer::WinLevel(int level) {
    if (Ask("level") > level) return;
    Do("press PlayButton");
    Do("outcome win");
    Wait(2.9f);
    Press("WinScreen/Continue", 3);
    Do("until scene MainMenu within 8");
    Wait(1);
}

bool DiskPlayer::Sees(const std::string& name, float within) {
    const std::string condition = "visible \"" + name + "\"";
    constexpr float pause = 0.1f;               // to look at all elements takes longer than a frame
    for (float waited = 0; !Is(condition); waited += pause) {
        if (waited >= within) return false;
        Wait(pause);
    }
    return true;
}

bool DiskPlayer::Press(const std::string& name, float within) {
    if (!Sees(name, within)) return false;
    Wait(0.6f);                                 // until it has come to rest
    try {
        Do("press \"" + name + "\"");
    } catch (const PlayFailure&) {              // something lies over it
        return false;
    }
    Wait(0.5f);
    return true;
}

static bool PressAny(std::initializer_list<const char*> beginnings) {
    for (const Button* button : FindAll<Button>())
        for (const char* beginning : beginnings)
            if (Vector2 point{0}; button->object->name.starts_with(beginning) && button->CanBePressed() &&
                                  UiTest::PointOf(button->object, point)) {
                UiTest::Tap(point);
                return true;
            }
    return false;
}

void DiskPlayer::Tidy() {
    Vector2 point{0};
    for (int presses = 0, quiet = 0; quiet < 2 && presses < 60; presses++) {
        Wait(1);
        quiet = UiTest::PointOf("PlayButton", point) ? quiet + 1 : 0;
        if (!quiet && !PressAny({"Claim", "Tap"}) && !PressAny({"Close", "close_btn"})) PressAny({"Continue"});
    }
}

void DiskPlayer::Buy(const std::string& productId) {
    if (!paid.contains(productId)) Do("purchase " + productId);
    RunUntil("not purchasing", 15);
    RunUntil("unconfirmed 0", 15);
}

// ---- one process

// What counts in the end.
static std::string Balance(DiskPlayer& player, const DiskTrial& trial) {
    std::string balance;
    for (const std::string& subject : Split("coins; level; endless; booster ExtraSlot; booster MoveBlockedBucket; "
                                            "booster FillABucket; unconfirmed; " +
                                                trial.subjects,
             "; ", true))
        balance += subject + " " + player.Print(subject) + "\n";
    return balance;
}

static void Set(DiskPlayer& player, const DiskTrial& trial, const std::string& folder) {
    if (trial.remote[0] == '{') Files::Write(folder + "/remote.json", trial.remote);
    player.Do("remote " + (trial.remote[0] == '{' ? folder + "/remote.json" : trial.remote));
    player.options.now = trial.now;
    if (trial.isOnline) player.options.server = std::make_shared<Nakama::StandInBackend>(folder + "/server.json");
    if (trial.setUpServer) trial.setUpServer(*player.options.server);
}

static void Prepare(const DiskTrial& trial, const std::string& folder) {
    DiskPlayer player(folder);
    if (trial.level == 0) return;
    Set(player, trial, folder);
    player.options.now = trial.preparedAt;
    if (!trial.wasOnline) player.options.server = nullptr;
    player.Come();
    player.Do("set level " + std::to_string(trial.level));
    player.End(true);
    player.Come();
    if (trial.prepare) trial.prepare(player);
    Files::Write(folder + "/balance", Balance(player, trial));
    player.End();
}

// Disturbed; the process ends it, if nothing else does.
static void Disturb(const DiskTrial& trial, const std::string& folder, DiskFaults::Kind kind, int write) {
    DiskPlayer player(folder);
    Set(player, trial, folder);
    DiskFaults::Begin(player.SaveFolder(), kind, write);
    try {
        player.Come();
        trial.play(player);
    } catch (const Exception&) {                // a game that can't save may say so and wait
        if (kind == DiskFaults::Kind::None || kind == DiskFaults::Kind::Kill) throw;
    }
    if (kind == DiskFaults::Kind::Full) {
        if (!Preferences::IsSaveOutOfReach()) player.Do("home");        // every screen can be left
        player.End();                           // and the player makes room
    }
    Files::Write(folder + "/writes", std::to_string(DiskFaults::End()));
    std::fflush(nullptr);
    _exit(0);
}

static void Recover(const DiskTrial& trial, const std::string& folder) {
    DiskPlayer player(folder);
    Set(player, trial, folder);
    player.options.now = DateTime::Parse(trial.now).AddSeconds(600).ToText("yyyy-MM-ddTHH:mm:ss") + "Z";
    player.Come();
    trial.play(player);
    player.Restart();                           // what counts is saved
    player.Come();
    std::string balance = Balance(player, trial);
    if (const std::string problems = Ledger::Problems(); problems != "balanced")
        balance += "the books went wrong:\n" + problems + "\n";
    if (trial.isOnline) {
        player.Wait(3);
        // Not the first one, where the disturbed game could save nothing of its sign-in.
        const std::string user = player.Print("user");
        player.Do("device 1 as " + user);
        player.Come();
        player.RunUntil("user " + user, 5);
        player.Wait(3);
        balance += "on a new phone:\n" + Balance(player, trial);
    }
    if (!player.Errors().empty()) balance += "something went wrong:\n" + player.Errors();
    Files::Write(folder + "/balance", balance);
    std::fflush(nullptr);
    _exit(0);
}

// ---- all of them

static DiskFaults::Kind KindOf(std::string_view name) {
    return name == "kill"   ? DiskFaults::Kind::Kill
           : name == "fail" ? DiskFaults::Kind::Fail
           : name == "full" ? DiskFaults::Kind::Full
           : name == "last" ? DiskFaults::Kind::Last
                            : DiskFaults::Kind::None;
}

static void Copy(const std::string& from, const std::string& to) {
    Files::MakeFolder(to);
    for (const FileInfo& file : Files::List(from)) {
        const std::string source = from + "/" + file.name, target = to + "/" + file.name;
        if (file.isFolder) Copy(source, target);
        else Files::Append(target, Files::Read(source));
    }
}

// Another process of this program; gives how it ended.
static int Spawn(const std::string& folder, std::vector<std::string> words) {
    const std::string log = folder + "/log";
    words.insert(words.begin(), {"zubrik_play", "--disk-run", folder});
    std::vector<char*> all, variables;
    for (std::string& word : words) all.push_back(word.data());
    all.push_back(nullptr);
    std::string place = "TMPDIR=" + folder;     // what a killed process leaves goes with the trial
    variables.push_back(place.data());
    for (char** variable = environ; *variable; variable++)
        if (!std::string_view(*variable).starts_with("TMPDIR=")) variables.push_back(*variable);
    variables.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, 1, log.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0600);
    posix_spawn_file_actions_adddup2(&files, 1, 2);
    pid_t process = 0;
    int end = -1;
    if (posix_spawn(&process, "/proc/self/exe", &files, nullptr, all.data(), variables.data()) == 0)
        waitpid(process, &end, 0);
    posix_spawn_file_actions_destroy(&files);
    return end;
}

namespace {
// One trial in all its runs.
class Trials {
public:
    explicit Trials(const DiskTrial& trial) : trial(trial) {}

    bool Prepare() {
        if (Spawn(start.path, {"prepare", trial.name}) != 0) return Fail("none", 0, "it can't be prepared", start.path);
        const std::string before = Files::Read(start.path + "/balance");
        const TestFolder folder;
        Copy(start.path, folder.path);
        wanted = Outcome(folder.path, "none", 0).second;
        if (!before.empty() && wanted.starts_with(before))
            return Fail("none", 0, "nothing is gained or spent", folder.path);
        if (wanted.find("went wrong") == wanted.npos) return true;
        return Fail("none", 0, wanted, folder.path);
    }

    // At each write from that one on, to the last.
    void Run(const std::string& kind, int first, int last) {
        std::atomic<int> next = first, end = last, runs = 0;
        std::vector<std::thread> workers;
        for (int i = 0; i < 3; i++)
            workers.emplace_back([&] {
                for (int write; (write = next++) <= end;) {
                    const TestFolder folder;
                    Copy(start.path, folder.path);
                    const auto [wasReached, balance] = Outcome(folder.path, kind, write);
                    if (wasReached) runs++;
                    else end = 0;
                    if (wasReached && balance != wanted) Fail(kind, write, balance, folder.path);
                }
            });
        for (std::thread& worker : workers) worker.join();
        if (runs == 0) Fail(kind, first, "it has fewer writes", start.path);
        std::printf("%s: %s at %d writes\n", trial.name, kind.c_str(), int(runs));
        std::fflush(stdout);
    }

    const std::string& Wanted() const { return wanted; }
    int failures = 0;

private:
    std::pair<bool, std::string> Outcome(const std::string& folder, const std::string& kind, int write) const {
        const int end = Spawn(folder, {"disturb", trial.name, kind, std::to_string(write)});
        const bool wasKilled = WIFSIGNALED(end) && WTERMSIG(end) == SIGKILL;
        std::string balance;
        if (!wasKilled && end != 0) balance = "the disturbed game went wrong\n";
        if (Spawn(folder, {"recover", trial.name}) != 0) balance += "the game after it went wrong\n";
        int writes = 0;
        TryParseInt(Files::Read(folder + "/writes"), writes);
        return {wasKilled || end != 0 || writes >= write, balance + Files::Read(folder + "/balance")};
    }

    bool Fail(const std::string& kind, int write, const std::string& balance, const std::string& folder) {
        const std::lock_guard guard(lock);
        failures++;
        std::printf("---- %s %s %d, wanted:\n%sbut it is:\n%s\n", trial.name, kind.c_str(), write, wanted.c_str(),
            balance.c_str());
        if (failures == 1) std::printf("its log:\n%s", Files::Read(folder + "/log").c_str());
        std::fflush(stdout);
        return false;
    }

    const DiskTrial& trial;
    TestFolder start;
    std::string wanted;
    std::mutex lock;
};
}

static int RunOne(const std::vector<std::string>& words) {
    const std::string& folder = words.at(0);
    const std::string& act = words.at(1);
    DiskFaults::SkipSyncs();
    for (const DiskTrial* trial = DiskTrial::first; trial; trial = trial->next) {
        if (words.at(2) != trial->name) continue;
        try {
            if (act == "prepare") Prepare(*trial, folder);
            else if (act == "recover") Recover(*trial, folder);
            else Disturb(*trial, folder, KindOf(words.at(3)), std::stoi(words.at(4)));
            return 0;
        } catch (...) {
            std::fprintf(stderr, "%s\n", DescribeFully(std::current_exception()).c_str());
            std::fflush(nullptr);
            _exit(1);
        }
    }
    return 2;
}

// Few trials at once, each at one write; gives how many went wrong.
static int RunSample() {
    constexpr int sampled = 10;                 // each trial has some more
    std::atomic<int> failures = 0;
    std::vector<std::thread> workers;
    for (const DiskTrial* trial = DiskTrial::first; trial; trial = trial->next) {
        if (!trial->isInSample) continue;
        workers.emplace_back([&failures, trial, kind = workers.size() % 2 ? "full" : "kill"] {
            Trials runs(*trial);
            if (runs.Prepare()) runs.Run(kind, sampled, sampled);
            failures += runs.failures;
        });
    }
    for (std::thread& worker : workers) worker.join();
    return failures > 0;
}

int RunDiskTrials(const std::vector<std::string>& words) {
    const auto word = [&](size_t i) { return i < words.size() ? words[i] : ""; };
    if (word(0) == "--disk-run") return RunOne({words.begin() + 1, words.end()});
    if (word(1) == "sample") return RunSample();
    int failures = 0, trials = 0, write = 0;
    const bool isKindKnown = word(2).empty() || KindOf(word(2)) != DiskFaults::Kind::None;
    if (!isKindKnown || (!word(3).empty() && (!TryParseInt(word(3), write) || write < 1))) {
        std::fputs("Use: ./play --disk [TRIAL [kill|fail|full|last [WRITE]]], with writes from 1 on\n", stderr);
        return 2;
    }
    for (const DiskTrial* trial = DiskTrial::first; trial; trial = trial->next) {
        if (!word(1).empty() && word(1) != trial->name) continue;
        trials++;
        Trials runs(*trial);
        if (runs.Prepare())
            for (const char* kind : {"kill", "fail", "full", "last"})
                if (word(2).empty() || word(2) == kind)
                    runs.Run(kind, std::max(write, 1), write ? write : std::numeric_limits<int>::max());
        failures += runs.failures;
    }
    if (trials == 0) {
        std::fprintf(stderr, "There is no trial \"%s\". These are there:\n", word(1).c_str());
        for (const DiskTrial* trial = DiskTrial::first; trial; trial = trial->next)
            std::fprintf(stderr, "  %s\n", trial->name);
        return 2;
    }
    std::printf("%d trials, %d failures\n", trials, failures);
    return failures > 0;
}
