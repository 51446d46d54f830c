// Measures how long it takes to receive 20,000 placemarks over HTTP, and the longest frame meanwhile.
#include <benchmark/benchmark.h>
#include <httplib.h>

#include <thread>

#include "CompaniesApiClient.h"
#include "Engine.h"
#include "EngineLog.h"

namespace {

using namespace plom;

// A local HTTP server on its own thread answers each POST with the same JSON text, which is made
// here before the timing starts. So the measured time covers the transfer and the client's work,
// but not the creation of the data. The benchmark thread runs the engine's frames while a
// coroutine on a host object waits for the search task, and an iteration ends when this task is
// completed.
std::string CreateSearchResponse() {
  PlacemarksSearchResult searchResult;
  for (int i = 0; i < 20000; ++i) {
    auto placemark = std::make_shared<PlacemarkBaseDataViewModel>();
    placemark->Id = "pipe-" + std::to_string(i);
    placemark->CompanyId = placemark->DataSourceId = placemark->SceneLayer = Guid::New();
    placemark->Title = "Water main " + std::to_string(i);
    placemark->LayerName = "Mains";
    placemark->MainColor = "#0080FF";
    placemark->ObjectType = ObjectType::Line;
    placemark->GeometryType = GeometryType::Line;
    auto geometry = std::make_shared<LineGeometry>();
    geometry->Points = {{51.5 + i * 1e-7, -0.12, 11.25}, {51.6, -0.12 - i * 1e-7, 11.5}};
    placemark->Geometry = geometry;
    searchResult.PlacemarkBaseDataList.push_back(placemark);
  }
  return ToJson(searchResult);
}

// Replaces a sign-in: the constructor puts the two properties in a map, and Find() reads them from
// there.
class FakeSession : public IExecutionContext {
 public:
  FakeSession() {
    SetProperty("SessionId", Guid::New());
    auto identity = std::make_shared<IdentityViewModel>();
    identity->RefreshToken = "r";
    // std::any returns a value only as the exact type that was stored, so the pointer is converted
    // to IdentityPtr first.
    SetProperty("IdentityData", IdentityPtr(identity));
  }

 protected:
  void Store(std::string_view name, std::any value) override { _properties[std::string(name)] = value; }
  bool Find(std::string_view name, std::any& value) const override {
    // at() throws std::out_of_range for a name that was not stored, so the result is true whenever
    // the method returns.
    value = _properties.at(std::string(name));
    return true;
  }

 private:
  std::map<std::string, std::any> _properties;
};

struct RoutineHost : Component {};

void ReceivePlacemarks(benchmark::State& state) {
  const std::string responseJson = CreateSearchResponse();
  httplib::Server server;
  server.Post(".*", [&](const httplib::Request&, httplib::Response& response) {
    response.set_content(responseJson.data(), responseJson.size(), "application/json");
  });
  // The system chooses a free port. It is bound before the thread starts, because the client's
  // address needs the number.
  const int port = server.bind_to_any_port("127.0.0.1");
  std::thread serverThread([&] { server.listen_after_bind(); });

  Engine engine;
  auto& routineHost = SceneObject::Create("Host")->Add<RoutineHost>();
  const CompaniesApiClient client("http://127.0.0.1:" + std::to_string(port), std::make_shared<FakeSession>());
  double longestFrameSeconds = 0;
  for (auto _ : state) {
    const auto searchTask = AsTask<PlacemarksSearchResultPtr>(client.GetPlacemarksInRadiusDelayed("acme", "north", {}));
    RunCoroutine(searchTask, routineHost);
    while (!searchTask.IsCompleted()) {
      const double frameStart = CurrentClock().MonotonicSeconds();
      engine.RunFrame();
      longestFrameSeconds = std::max(longestFrameSeconds, CurrentClock().MonotonicSeconds() - frameStart);
      // This pause is not part of the frame time, but it is part of the iteration time.
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    if (searchTask.Result()->PlacemarkBaseDataList.size() != 20000) state.SkipWithError("Placemarks are missing.");
  }
  state.counters["MB"] = static_cast<double>(responseJson.size()) / 1e6;
  state.counters["longest frame ms"] = longestFrameSeconds * 1e3;
  // Makes listen_after_bind() return. Without this, join() would wait forever.
  server.stop();
  serverThread.join();
}
// Real time is needed because the pauses and the server thread's work are not processor time of
// this thread.
BENCHMARK(ReceivePlacemarks)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
