/*
 * Parses version numbers and runs packages through their life: added, started in order, shut down
 * in reverse, then forgotten. Starting works on two lists, the packages known and those already
 * started, and looks for the next candidate afresh after each start. The state decides whether an
 * added package waits, is picked up by the running loop or starts at once.
 */
#include "sdk/PackageRegistry.h"

#include "sdk/DravikServices.h"
#include "sdk/LogCategory.h"
#include <algorithm>
#include <cstdio>

PackageVersion PackageVersion::Parse(std::string_view text) {
    PackageVersion version;
    int length = 0;
    const std::string copy(text);
    // %n stores how many characters were read so far and isn't counted in the result. "1.10" gives
    // two parts and length 4, so patch stays 0; "1.2.3beta" gives length 5 of 9 and is refused.
    // Nine digits at most keep a number within int.
    const int parts =
        std::sscanf(copy.c_str(), "%9d.%9d%n.%9d%n", &version.major, &version.minor, &length, &version.patch, &length);
    if (parts < 2 || size_t(length) != copy.size()) throw FormatException("Not a version number: " + copy);
    return version;
}

std::string PackageVersion::ToText() const { return Format("{0}.{1}.{2}", major, minor, patch); }

void PackageRegistry::AddPackage(std::shared_ptr<IPackage> package) {
    if (!package) throw ArgumentNullException("package");
    packages.push_back(std::move(package));
    // While the state is Starting, the loop in StartAll finds the new package by itself, so no
    // nested start is needed.
    if (state == Running) StartAll();
}

void PackageRegistry::Initialize() {
    if (state != Waiting) return;
    StartAll();
}

void PackageRegistry::StartAll() {
    state = Starting;                           // a package may add others while it starts
    bool allWell = true;
    while (true) {
        std::shared_ptr<IPackage> next;
        for (const std::shared_ptr<IPackage>& package : packages) {
            if (std::find(started.begin(), started.end(), package) != started.end()) continue;
            // The comparison is strict, so of two packages with equal priority and name the one
            // added first wins.
            if (!next || std::pair(package->Priority(), package->Name()) < std::pair(next->Priority(), next->Name()))
                next = package;
        }
        if (!next) break;
        // Noted before Initialize runs, so a package that throws isn't chosen again, which would
        // keep the loop from ending.
        started.push_back(next);
        CoreLogger::Core().Info("Initializing package " + next->Name());
        try {
            next->Initialize();
        } catch (...) {
            allWell = false;
            CoreLogger::Core().Exception(std::current_exception(), "Failed to initialize package " + next->Name());
        }
    }
    if (!allWell) CoreLogger::Core().Error("Failed to initialize packages, some features might not work as expected!");
    state = Running;
}

void PackageRegistry::Shutdown() {
    while (!started.empty()) {
        const std::shared_ptr<IPackage> last = started.back();
        // Taken off the list before the call, so a package that throws isn't shut down twice.
        started.pop_back();
        try {
            last->Shutdown();
        } catch (...) {
            CoreLogger::Core().Exception(std::current_exception(), "Failed to shut down package " + last->Name());
        }
    }
}

void PackageRegistry::Reset() {
    // The list is emptied before the listeners run, and the loop goes over the old contents.
    // Packages that were never started are told as well.
    for (const std::shared_ptr<IPackage>& package : std::exchange(packages, {})) {
        auto listener = std::dynamic_pointer_cast<IPackageDomainReloadListener>(package);
        if (!listener) continue;
        try {
            listener->ResetForDomainReload();
        } catch (...) {
            CoreLogger::Core().Exception(std::current_exception(), "Failed to reset package " + package->Name());
        }
    }
    started.clear();
    state = Waiting;
}
