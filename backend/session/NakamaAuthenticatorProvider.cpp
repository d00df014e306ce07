#include "backend/session/NakamaAuthenticatorProvider.h"

#include "backend/core/NakamaLogger.h"

namespace Nakama {

constinit GeneratedAuthenticators* GeneratedAuthenticators::first = nullptr;

GeneratedAuthenticators::List NakamaAuthenticatorProvider::LoadGeneratedAuthenticators() {
    GeneratedAuthenticators::List all;
    for (const GeneratedAuthenticators* unit = GeneratedAuthenticators::first; unit; unit = unit->next) {
        try {
            for (std::shared_ptr<INakamaAuthenticator>& authenticator : unit->getAuthenticators())
                all.push_back(std::move(authenticator));
        } catch (...) {
            NakamaLogger::Auth().Exception(std::current_exception(),
                "[Nakama] Failed to load generated authenticators; falling back to empty list.");
        }
    }
    return all;
}

}
