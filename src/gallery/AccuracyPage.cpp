/*
 * Builds a grid of cells, one for each simulated receiver, and shows three accuracy bubbles side
 * by side in each cell. BuildAccuracyPage creates the canvas and the grid, then hands the grid to
 * an AccuracyPage component, which fills it on its first frame. Each receiver goes into a
 * GnssBubbleStateController, and that controller goes into the bubbles of one cell. All cells
 * share one LocationCorrectorsOrchestratorWrapper, whose events a timer invokes.
 */
#include "AccuracyPage.h"

#include "GnssAccuracyBubblesController.h"
#include "Screens.h"

namespace plom {
namespace {

constexpr Vector2 RECEIVER_CELL_SIZE{600, 172};
constexpr float ITEM_SPACING = 6;

class FakeReceiver : public Component, public IGnssManager {
 public:
  // The coordinates and the altitude are the same for all receivers, so cells differ only by these
  // arguments. The defaults describe a valid, trusted reading.
  FakeReceiver(const char* name, GnssMode mode, double accuracy, bool isValid = true, bool isTrusted = true)
      : _deviceName(name), _mode(mode), _gnssData(51.5007, -0.1246, 46, {}) {
    _gnssData.MetaInfo.HorizontalAccuracy = accuracy;
    _gnssData.MetaInfo.IsValid = isValid;
    _gnssData.MetaInfo.IsTrusted = isTrusted;
    _gnssData.MetaInfo.Gga.Altitude = 3.41;
  }
  GnssStatus GetStatus() const override { return GnssStatus::ConnectedExternal; }
  // Returns the same stored reading on each call, so a cell keeps showing the case it was made
  // for. The two reads with a timeout return an empty routine instead.
  GnssData ReadGnss() override { return _gnssData; }
  RoutineOf<GnssData> ReadGnssWithTimeout(int) override { return {}; }
  RoutineOf<GnssData> ReadGnssWithTimeout() override { return {}; }
  void ChangeGnssMode(GnssMode, ExternalGnssProviderDetails) override {}
  GnssDeviceInfo GetConnectedDevice() const override { return {"1", _deviceName}; }
  GnssMode GetGnssMode() const override { return _mode; }

 private:
  const std::string _deviceName;
  const GnssMode _mode;
  GnssData _gnssData;
};

// Detects no geoid undulation: it is only necessary for heights in the scene, which this page does not show.
struct FakeUndulationDetector : IGeoidUndulationDetector {
  RoutineOf<double> DetectUndulation(const GeoCoordinate&) override { return {}; }
};

class AccuracyPage : public Component {
 public:
  void OnFirstFrame() override {
    using enum GnssMode;
    // The receivers are components of the page's own object, which keeps them alive: the
    // controller gets only their address.
    AddBubblesOfReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 0.02));
    AddBubblesOfReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 0.42));
    AddBubblesOfReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 3.5));
    AddBubblesOfReceiver(
        Object().Add<FakeReceiver>("A receiver with a very long name", ExternalOnly, 0.03, true, false));
    AddBubblesOfReceiver(Object().Add<FakeReceiver>("Internal device", Internal, 4.8));
    // Has the same name, mode and accuracy as the first receiver, so the invalid flag alone
    // accounts for a difference between the two cells.
    AddBubblesOfReceiver(Object().Add<FakeReceiver>("Rover 7", ExternalOnly, 0.02, false));
    StartTimer("LightLamps", 0.5, 2, [this] {
      _locationCorrections.OnPositionCorrected.Invoke();
      _locationCorrections.OnGnssHeightCorrected.Invoke();
    });
  }
  // Must be set before the first frame, because AddBubblesOfReceiver dereferences it.
  Ref<SceneObject> Grid;

 private:
  void AddBubblesOfReceiver(FakeReceiver& receiver) {
    SceneObject& receiverCell = AddRectangle(*Grid, "Receiver");
    auto& bubbles = AddAccuracyBubbles(receiverCell);
    bubbles.Initialize(
        _locationCorrections, MeasurementSystem::Metric,
        std::make_shared<GnssBubbleStateController>(std::make_shared<FakeUndulationDetector>(), &receiver));
    float nextBubbleLeft = 0;
    for (const auto& bubble : {bubbles.SimpleBubble, bubbles.ReducedDetailedBubble, bubbles.ExpandedDetailedBubble}) {
      RectTransform& bubbleRectangle = RectOf(bubble->Object());
      // The parent changes before the placement, so that the anchor {0, 1} is the top left corner
      // of the cell.
      bubble->Object().SetParent(&receiverCell, Keep::LocalPlacement);
      bubbleRectangle.PlaceAtAnchor({0, 1}, bubbleRectangle.Size(), {nextBubbleLeft, 0});
      // Widths of 100 and 150, for example, put the three bubbles at 0, 106 and 262.
      nextBubbleLeft += bubbleRectangle.Size().x + ITEM_SPACING;
      bubble->Object().SetActive(true);
    }
  }

  LocationCorrectorsOrchestratorWrapper _locationCorrections;
};

}  // namespace

void BuildAccuracyPage(SceneObject& root) {
  auto& canvas = root.Add<Canvas>();
  // One column of receivers fits on the screen in portrait, and two columns in landscape.
  canvas.SetReferenceSize({RECEIVER_CELL_SIZE.x + 20, 2 * RECEIVER_CELL_SIZE.x + 40}, 0.5f);
  SceneObject& receiverGrid = AddRectangle(root, "Receivers");
  RectOf(receiverGrid).FillParent(ITEM_SPACING, ITEM_SPACING, ITEM_SPACING, 60);
  auto& gridLayout = receiverGrid.Add<GridLayout>();
  // A column is 600 - 12 = 588 wide. A canvas 620 wide leaves 608 between the margins, enough for
  // one column; one 1240 wide leaves 1228, enough for two with their gap (1182).
  gridLayout.CellSize = RECEIVER_CELL_SIZE - Vector2(2 * ITEM_SPACING, 0);
  gridLayout.Spacing = Vector2(ITEM_SPACING);
  root.Add<AccuracyPage>().Grid = &receiverGrid;
}

}  // namespace plom
