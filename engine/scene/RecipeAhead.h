#pragma once
#include "engine/base/Callback.h"
#include "engine/scene/Recipe.h"
#include <future>

// A recipe that can be made ready before somebody needs it: a worker reads its files, and later frames do the rest,
// a little in each, so that none is late. Made once for the process.
class RecipeAhead {
public:
    explicit RecipeAhead(Callback<std::vector<JsonValue>()> newReadFiles) : readFiles(std::move(newReadFiles)) {}
    void Prepare();                             // now, before all others
    void PrepareLater();                        // when nothing else is left to do
    const Recipe& Get() { return isFinished ? *recipe : Finish(); }
    static void Step();                         // the frame's share of the work

private:
    void StartReading();
    bool DoSome();                              // true when it is finished
    const Recipe& Finish();

    Callback<std::vector<JsonValue>()> readFiles;       // on any thread
    std::future<std::vector<JsonValue>> files;              // while a worker reads them
    std::unique_ptr<Recipe> recipe;
    bool isFinished = false;
};
