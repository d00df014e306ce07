#pragma once
#include "backend/standin/StandInBackend.h"

namespace Nakama {

// The stand-in server's accounts and the ways into them. Whatever a provider gives, a token or a code, counts as the
// player's id there.
class StandInAccounts final : public StandInService {
public:
    struct Login {
        std::string provider, id;               // "device", "email", "google", "apple", "facebook", "gamecenter"
        auto operator<=>(const Login&) const = default;
    };
    struct Account {
        std::set<Login> logins;
        std::string passwordHash, displayName, avatarUrl;
        int64_t createdUnixSeconds = 0;
    };

    explicit StandInAccounts(StandInBackend& backend);
    JsonValue Save() const override;
    void Load(const JsonValue& json) override;
    void OnAccountDeleted(const std::string& userId) override { state.accounts.erase(userId); }

    std::string UserOf(const Login& login) const;           // empty when nobody has it
    std::string FindOrCreate(const Login& login);           // "user-1", "user-2"…
    void Link(const std::string& userId, const Login& login);   // throws AlreadyExists when it is another's

    struct State {
        std::map<std::string, Account> accounts;            // by user id
        int created = 0;
    } state;
    std::string newDevicesJoin;  // a user id: a new phone of the same player; none: each gets an account
    std::string emailCode = "123456";  // that every letter holds

private:
    void AddProbes();
    void AddSignIn();
    void AddAccount();
    void AddLinks();
    void AddUnlinks();
    void CheckCode(const std::string& code) const;

    StandInBackend& backend;
};

}
