#pragma once
#include "backend/core/NakamaApi.h"

namespace Nakama {

// Sign-in methods that a game brings itself, beside the built-in ones. A .cpp of the game names them:
//     static GeneratedAuthenticators own([] { return std::vector<…>{std::make_shared<SchoolAuthenticator>()}; });
struct GeneratedAuthenticators {
    using List = std::vector<std::shared_ptr<INakamaAuthenticator>>;
    explicit GeneratedAuthenticators(List (*getAuthenticators)()) : getAuthenticators(getAuthenticators), next(first) {
        first = this;
    }
    List (*getAuthenticators)();
    GeneratedAuthenticators* next;
    static GeneratedAuthenticators* first;
};

struct NakamaAuthenticatorProvider {
    static GeneratedAuthenticators::List LoadGeneratedAuthenticators();
};     // never fails; those of a failing unit are missing

}
