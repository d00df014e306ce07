/*
 * Keeps one queue of recipes being prepared, and Step works on its front alone, one stage at a
 * time: start the read, build the Recipe once the files are there, then call its Finish(1) until
 * that returns true.
 */
#include "engine/scene/RecipeAhead.h"

#include "engine/async/Worker.h"
#include <chrono>
#include <deque>

static std::deque<RecipeAhead*>& Wanted() {
    static auto& wanted = *new std::deque<RecipeAhead*>;
    return wanted;
}

void RecipeAhead::Prepare() {
    StartReading();
    Wanted().push_front(this);
}
void RecipeAhead::PrepareLater() { Wanted().push_back(this); }

void RecipeAhead::Step() {
    // One that Get has finished meanwhile leaves the queue here.
    auto& wanted = Wanted();
    while (!wanted.empty() && wanted.front()->isFinished) wanted.pop_front();
    if (!wanted.empty() && wanted.front()->DoSome()) wanted.pop_front();
}

void RecipeAhead::StartReading() {
    const auto read = std::make_shared<std::promise<std::vector<JsonValue>>>();
    files = read->get_future();
    Worker::Start([read, readFiles = readFiles] { read->set_value(readFiles()); });
}

bool RecipeAhead::DoSome() {
    if (recipe) return isFinished = recipe->Finish(1);
    if (!files.valid()) StartReading();
    else if (files.wait_for(std::chrono::seconds(0)) == std::future_status::ready)
        recipe = std::make_unique<Recipe>(files.get(), true);
    return false;
}

const Recipe& RecipeAhead::Finish() {
    // Waits for a read under way, else reads on the calling thread.
    if (!recipe) recipe = std::make_unique<Recipe>(files.valid() ? files.get() : readFiles(), true);
    recipe->Finish();
    isFinished = true;
    return *recipe;
}
