/*
 * Answers the game's web requests with a fixed Date header, through a transport that is put in
 * place as a game starts, so a TimeServer must exist before that.
 */
#include "tests/play/TimeServer.h"
#include "engine/async/Task.h"
#include "engine/platform/Http.h"
#include "engine/scene/Run.h"
#include <optional>

// Unset while no TimeServer lives; empty leads to the error answer. Answer reads it after its
// frames have passed.
static std::optional<std::string> date;
static int framesToAnswer;

static Task<HttpResponse> Answer(HttpRequest request, CancellationToken) {
    for (int frames = 0; frames < framesToAnswer; frames++) co_await NextFrame();
    HttpResponse response{.address = request.address, .error = "There is no answer."};
    if (date && !date->empty()) response = {.status = 204, .address = request.address, .headers = {{"Date", *date}}};
    co_return response;
}

static StartupHook connect(StartupPhase::BeforeSplash, 0, "time server", [] {
    if (date) Http::SetTransport(&Answer);
});

TimeServer::TimeServer(std::string newDate, int frames) {
    date = std::move(newDate);
    framesToAnswer = frames;
}
TimeServer::~TimeServer() { date.reset(); }
