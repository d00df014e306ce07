// The page that shows what the game itself has no screen for: linking an address, choosing between two
// accounts that claim it, and what players see of each other.
#include "backend/accounts/PlayerProfileService.h"
#include "backend/accounts/PresenceService.h"
#include "backend/core/NakamaApi.h"
#include "engine/base/EnumName.h"
#include "engine/base/Text.h"
#include "qa/pages/GamePage.h"
#include "sdk/DravikServices.h"
#include "sdk/debugger/Debugger.h"

using namespace Nakama;

namespace {
using Choice = AccountConflictChoice;

// Holds a merge until the tester has chosen; a new question ends the one before it.
struct Question final : IAccountConflictResolver, std::enable_shared_from_this<Question> {
    // Runs inside the link call that met the conflict and holds that call back until a button on
    // the page, a newer question or the page's end calls Answer.
    Task<Choice> ResolveAsync(AccountConflict conflict, CancellationToken token) override {
        // Comes before emplace, so that a question still waiting gets its Abort; replaced first,
        // its caller would wait without end.
        Answer(Choice::Abort);
        // A copy of this call's own source. Answer empties choice, and a later question refills
        // it, while this call must go on waiting for its own answer.
        const TaskSource<Choice> mine = choice.emplace();
        // The task stays in a local because other refers to the result it hands out.
        auto preview = conflict.PreviewIncomingAsync(token);
        const AccountConflictIncomingPreview& other = co_await preview;
        auto chosen = mine.Task();
        // The buttons work while the preview is still loading, too. An answer given by then leaves
        // the text at "None", and the last line returns at once.
        if (!chosen.IsCompleted()) {            // else another question took its place
            text = Format("{0} It is {1} \"{2}\", since {3}.", conflict.reason, other.userId, other.displayName,
                other.createdAt ? other.createdAt->ToText("yyyy-MM-dd") : "?");
            // The question arrives in the middle of a call, not at a button press, so the page has
            // to be told to draw it.
            onAsked();
        }
        co_return co_await chosen;
    }
    // With no question open this only resets the text, so callers needn't check first.
    void Answer(Choice answer) {
        if (choice) choice->TrySetResult(answer);
        choice.reset();
        text = "None";
    }
    std::string text = "None";
    Event<> onAsked;

private:
    // Empty whenever no merge is waiting.
    std::optional<TaskSource<Choice>> choice;
};

// One of the overloads from which Show picks by the type of the answer; a call with a new kind of
// answer needs its own. An empty errorMessage leaves just the status, such as "Linked".
std::string Describe(const LinkOrMergeResult& result) {
    return EnumName(result.status) + (result.errorMessage.empty() ? "" : ": " + result.errorMessage);
}
// A player without presence counts as Offline. One with it reads, for example, user-2 "Bea",
// InLobby.
std::string Describe(const std::optional<PlayerData>& player) {
    if (!player) return "No such player";
    const auto status = player->presence ? player->presence->status : PresenceStatus::Offline;
    return Format("{0} \"{1}\", {2}", player->id, player->displayName, EnumName(status));
}
std::string Describe(const UpdatePlayerProfileResponse& response) { return EnumName(response.result); }
std::string Describe(const PresencePingResult& ping) {
    return Format(
        "Next ping in {0} s; other installation: {1}", ping.nextPingInSeconds, EnumName(ping.installationMutexStatus));
}
// Also catches any type that converts to bool silently, such as a pointer, if it has no overload
// of its own.
std::string Describe(bool isDone) { return isDone ? "Done" : "Failed"; }
// Unwraps a result and describes its value by the overloads above. They have to stand above: for a
// bool, one declared further down would not be found.
template <class T, class Code> std::string Describe(const Result<T, Code>& result) {
    return result.IsSuccess() ? Describe(result.Value()) : result.Error().ToString();
}

std::string LinkedMethods(const LinkedProvidersSnapshot& linked) {
    std::vector<std::string> names;
    for (NakamaLoginType method : linked.Providers()) names.push_back(EnumName(method));
    return names.empty() ? "Nothing" : Join(names, ", ");
}

// Each button starts a call and hands it to Show, which puts the outcome into answer, the text of
// the "Last answer" row. Linking also passes question along, through which the three conflict
// buttons reach a call that is still running.
class AccountsPage : public GamePage {
public:
    AccountsPage() : GamePage("Accounts", 105, "zubrik") { question->onAsked.Add(this, &AccountsPage::RefreshWidgets); }
    // The running merge shares question and can outlive the page. With the buttons gone nobody
    // could answer it, so it is aborted here.
    ~AccountsPage() override { question->Answer(Choice::Abort); }

private:
    void Build() override {
        // The services may not be there yet, hence TryGet and the early return. As the page is
        // built anew at each showing, it fills up when shown again after signing in.
        const auto api = DravikServices::TryGet<INakamaApiService>();
        if (!api || !api->IsUserAuthenticated()) {
            screen->Label("Nobody is signed in");
            return;
        }
        screen->CopyToClipboard("Signed in as", [api] { return api->UserId(); });
        // Reads the cached list, so a refresh sends no request.
        Value("Linked", [api] { return LinkedMethods(api->GetCachedLinkedProviders()); });
        AskForLinkedMethods(api).Forget("Linked sign-in methods");
        screen->Label("Last answer", [this] { return answer; });

        screen->OpenFoldout("Another way in", true);
        const auto link = [=, this](const std::string& typed) {
            const size_t space = std::min(typed.find(' '), typed.size());
            // Withdraws an older question first. Otherwise the buttons would still answer the old
            // merge until the new call met a conflict of its own.
            question->Answer(Choice::Abort);
            Show(api->LinkOrMergeEmailAccountAsync(
                     typed.substr(0, space), std::string(Trim(typed.substr(space))), question))
                .Forget("Link");
            screen->RefreshWidgets();           // the password doesn't stay in sight
        };
        // The last function supplies the field's text at each refresh. It returns nothing to show,
        // which is how the refresh above wipes what was typed.
        screen->ButtonWithInput("Link an address", "ann@example.com password", link, [] { return std::string(); });
        screen->Label("Conflict", [this] { return question->text; });
        Action("Keep this account", [this] { question->Answer(Choice::KeepCurrentAccount); });
        Action("Switch to the other account", [this] { question->Answer(Choice::SwitchToIncomingAccount); });
        Action("Leave both as they are", [this] { question->Answer(Choice::Abort); });
        Action("Unlink the address", [=, this] { Show(api->UnlinkEmailAccountAsync()).Forget("Unlink"); });

        const auto profiles = DravikServices::Get<IPlayerProfileService>();
        const auto presence = DravikServices::Get<IPresenceService>();
        screen->OpenFoldout("Players", true);
        Action("My profile", [=, this] { Show(profiles->GetPlayerProfileAsync()).Forget("Profile"); });
        // The request carries displayName alone; any other field keeps its default. The answer is
        // just the result's name, such as "Success".
        screen->ButtonWithInput("Rename me", "Ann", [=, this](const std::string& typed) {
            Show(profiles->UpdatePlayerProfileAsync({.displayName = typed})).Forget("Rename");
        });
        screen->ButtonWithInput("Look a player up", "user-1", [=, this](const std::string& typed) {
            Show(profiles->GetPlayerProfileForUserAsync(typed)).Forget("Profile");
        });
        Action("Say that I'm in the lobby",
            [=, this] { Show(presence->PingNowAsync(PresenceStatus::InLobby)).Forget("Ping"); });
    }

    // A new run knows them only once it has asked.
    Task<void> AskForLinkedMethods(std::shared_ptr<INakamaApiService> api) {
        // The result itself is dropped: the refresh makes the "Linked" row read the cached list
        // again. The parameter is a copy of the pointer, so the service lives on while this waits.
        auto asked = api->GetLinkedProvidersAsync();
        co_await asked;
        screen->RefreshWidgets();
    }

    // Awaits a call and turns its result, or the message of its exception, into the last answer. T
    // can't be void, as the result is stored and described. If two calls overlap, the one that
    // ends last has the row.
    template <class T> Task<void> Show(Task<T> call) {
        answer = "Asking...";
        try {
            const T result = co_await call;
            answer = Describe(result);
        } catch (const std::exception& error) {
            answer = error.what();
        }
        screen->RefreshWidgets();
    }

    // Shared, because a link call holds it too while it runs.
    const std::shared_ptr<Question> question = std::make_shared<Question>();
    std::string answer = "-";
};
DebuggerPage<AccountsPage> page;
}
