// What the tests of the streak tournament and of the lava quest share.
#pragma once
#include "backend/liveops/common/ContainerModule.h"
#include "backend/standin/StandInInstances.h"
#include "backend/storage/StorageTest.h"
#include "tests/backend/SessionTest.h"

namespace Nakama {

// A player who signs in when the test says so, with one container "a" of the feature, and files that can fail.
template <class Feature> class ContainerTest : public SessionTest {
public:
    using Module = ContainerModule<Feature>;
    ContainerTest() {
        backend.tokenSeconds = 20 * 86400;
        instances.state = {};
        instances.Schedule(Feature::Id, "a", "instance-a", -3600, 30 * 86400);
        options.prepare = [this, usual = options.prepare] {
            usual();
            Feature::Settings::Load()->autoInitializeOnAuth = true;
            DravikServices::Add<ICompressedFileSystem>(files = std::make_shared<StorageSamples::MoodyFiles>());
        };
        Restart();
    }
    ~ContainerTest() override { End(); }

    std::string Enter() {                       // signs in, and waits for the bind and its sync
        const std::string userId = SignIn();
        Pass(0.5);
        return userId;
    }
    std::string EnterAsAnother() {
        ResultOf(api->LogoutAsync({}, false, true));
        return Enter();
    }
    std::shared_ptr<typename Feature::Service> Service() { return Module::Api(); }
    auto Container() { return Service()->GetContainer("a"); }
    auto Sync() { return ResultOf(Container()->SyncAsync()); }
    void Flush() { ResultOf(Service()->LastFlushTask()); }
    void PassDays(double days) {                // on the server
        backend.clockOffset = backend.clockOffset.load() + TimeSpan::FromDays(days);
    }
    std::string PathOf(const char* key) {
        return std::dynamic_pointer_cast<StorageService>(StorageModule::Api())->GetLocalPath(key);
    }

    // A sync that the server has carried out; its answer comes with Arrive.
    auto SyncUnderWay(const std::string& method) {
        backend.HoldAnswer(method);
        const auto sync = Container()->SyncAsync();
        REQUIRE(WaitsAtServer());
        return sync;
    }
    template <class T> T Arrive(const Task<T>& task) {
        backend.Release();
        return ResultOf(task);
    }

    StandInInstances& instances = backend.Service<StandInInstances>();
    std::shared_ptr<StorageSamples::MoodyFiles> files;  // of this run
};

}
