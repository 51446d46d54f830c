#include "AccuracyPage.h"

#include "GnssAccuracyBubblesController.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr Vector2 CELL_SIZE{600, 172};
constexpr float GAP = 6;

class FakeReceiver : public Component, public IGnssManager {
 public:
  FakeReceiver(const char* name, GnssMode mode, double accuracy, bool isValid = true, bool isTrusted = true)
      : _name(name), _mode(mode), _fix(51.5007, -0.1246, 46, {}) {
    _fix.MetaInfo.HorizontalAccuracy = accuracy;
    _fix.MetaInfo.IsValid = isValid;
    _fix.MetaInfo.IsTrusted = isTrusted;
    _fix.MetaInfo.Gga.Altitude = 3.41;
  }
  GnssStatus GetStatus() const override { return GnssStatus::ConnectedExternal; }
  GnssData ReadGnss() override { return _fix; }
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return {}; }
  RoutineOf<GnssData> ReadGnssWithTimeout() override { return {}; }
  void ChangeGnssMode(GnssMode, ExternalGnssProviderDetails) override {}
  GnssDeviceInfo GetConnectedDevice() const override { return {"1", _name}; }
  GnssMode GetGnssMode() const override { return _mode; }

 private:
  const std::string _name;
  const GnssMode _mode;
  GnssData _fix;
};

// Detects no geoid undulation: it is only necessary for heights in the scene, which this page does not show.
struct FakeUndulationDetector : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return {}; }
};

class AccuracyPage : public Component {
 public:
  void OnFirstFrame() override {
    using enum GnssMode;
    AddReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 0.02));
    AddReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 0.42));
    AddReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 3.5));
    AddReceiver(Object().Add<FakeReceiver>("A receiver with a very long name", ExternalOnly, 0.03, true, false));
    AddReceiver(Object().Add<FakeReceiver>("Internal device", Internal, 4.8));
    AddReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 0.02, false));
    StartTimer("LightLamps", 0.5, 2, [this] {
      _corrections.OnPositionCorrected.Invoke();
      _corrections.OnGnssHeightCorrected.Invoke();
    });
  }
  Ref<SceneObject> Grid;

 private:
  void AddReceiver(FakeReceiver& receiver) {
    SceneObject& cell = AddRectangle(*Grid, "Receiver");
    auto& bubbles = AddAccuracyBubbles(cell);
    bubbles.Initialize(
        _corrections, MeasurementSystem::Metric,
        std::make_shared<GnssBubbleStateController>(std::make_shared<FakeUndulationDetector>(), &receiver));
    float nextLeft = 0;
    for (const auto& bubble : {bubbles.SimpleBubble, bubbles.ReducedDetailedBubble, bubbles.ExpandedDetailedBubble}) {
      RectTransform& rectangle = RectOf(bubble->Object());
      bubble->Object().SetParent(&cell, Keep::LocalPlacement);
      rectangle.PlaceAtAnchor({0, 1}, rectangle.Size(), {nextLeft, 0});
      nextLeft += rectangle.Size().x + GAP;
      bubble->Object().SetActive(true);
    }
  }

  LocationCorrectorsOrchestratorWrapper _corrections;
};

}  // namespace

void BuildAccuracyPage(SceneObject& root) {
  auto& canvas = root.Add<Canvas>();
  canvas.SetScaler({CELL_SIZE.x + 20, 2 * CELL_SIZE.x + 40}, 0.5f);  // one column in portrait, two in landscape
  SceneObject& grid = AddRectangle(root, "Receivers");
  RectOf(grid).FillParent(GAP, GAP, GAP, 60);
  auto& layout = grid.Add<GridLayout>();
  layout.CellSize = CELL_SIZE - Vector2(2 * GAP, 0);
  layout.Spacing = Vector2(GAP);
  root.Add<AccuracyPage>().Grid = &grid;
}

}  // namespace plom
