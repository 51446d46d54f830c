/*
 * Tests the bubbles for the object under the cursor, and the panels with its distance and depth.
 * Simple substitutes replace the cursor, the selector and the depth indicator: a test sets the
 * cursor's target, lets time pass, and then compares the visible texts or the names that reached
 * the selector. Tests that touch the screen first compute the layout, as they read the touch
 * position from a widget's rectangle. Tests that switch the language set it back to English at the
 * end.
 */
#include "IDepthIndicator.h"
#include "IPlacemarkControllerProvider.h"
#include "InfoBubbleController.h"
#include "Localisation.h"
#include "PlacemarkBubble.h"
#include "PlacemarkInformationHUDController.h"
#include "PlomTest.h"
#include "PositionAccuracyManager.h"
#include "Screens.h"
#include "TestPlacemarks.h"

namespace plom {
namespace {

// A cursor that tests move by assignment. TargetObject and Hit are independent, so a test that
// only needs a target can leave the hit point alone. Without a TargetObject, the user gazes at
// nothing.
struct TestCursor : Component, ICursorState {
  RayHit Hit;
  Ref<SceneObject> TargetObject;
  Vector3 GetFocusPoint() const override { return Hit.Point; }
  Ref<SceneObject> HitObject() const override { return TargetObject; }
  const RayHit& HitInfo() const override { return Hit; }
  bool IsGazingAtObject() const override { return static_cast<bool>(TargetObject); }
};

// Reports the depth that a test sets. Negative values lie below the surface: -1.5 is shown as
// "Depth 1.5m", but 0.4 as "Height 0.4m".
struct TestDepthIndicator : Component, IIndicatorController {
  std::optional<double> Depth;
  std::optional<double> GetDepth() const override { return Depth; }
};

// Records the selections in one string. The prefix "model " tells which of the two methods was
// called, and a repeated selection is visible too, as in "model 7model 7".
struct TestSelector : Component, IPlacemarkSelector {
  std::string SelectedNames;
  PlacemarkRefPtr GetCurrentPlacemark() const override { return nullptr; }
  Ref<PlacemarkController> GetCurrentBimModel() const override { return nullptr; }
  void SelectPlacemark(const PlacemarkRefPtr& placemark) override { SelectedNames += placemark->Placemark().Name(); }
  void SelectBimModel(PlacemarkController& controller) override {
    SelectedNames += "model " + controller.PlacemarkViewModel->Id;
  }
  void DeselectPlacemark() override {}
};

class InfoBubbleTest : public PlomTest {
 protected:
  InfoBubbleTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    SceneObject::Create("Accuracy")->Add<PositionAccuracyManager>().SetEnabled(false);
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    Cursor = &SceneObject::Create("Cursor")->Add<TestCursor>();
    Selector = &SceneObject::Create("Selector")->Add<TestSelector>();
    Bubbles = &OpenScreen<InfoBubbleController>(&BuildInfoBubble, "InfoBubble");
    Bubbles->Init(Cursor, CalloutState::BubbleTop);
  }

  // Creates an object that the cursor can point at, with a controller and a record. The record is
  // a mesh, so a tap on its bubble arrives at SelectBimModel; a test that needs SelectPlacemark
  // changes the geometry type.
  Ref<SceneObject> AddPlacemark(const std::string& layer, const std::string& id) {
    struct Provider : Component, IPlacemarkControllerProvider {};
    const auto placemarkObject = SceneObject::Create(id);
    auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Id = id;
    record->LayerName = layer;
    record->MainColor = "#0000FF";
    record->GeometryType = GeometryType::Mesh;
    auto& controller = placemarkObject->Add<PlacemarkController>();
    controller.PlacemarkViewModel = record;
    placemarkObject->Add<Provider>().PlacemarkController = &controller;
    return placemarkObject;
  }
  // The default time is long enough for a bubble to change, while 0.1 seconds is not. The panels
  // with distance and depth already follow within 0.1 seconds.
  void PointCursorAt(const Ref<SceneObject>& target, double seconds = 0.7) {
    Cursor->TargetObject = target;
    Wait(seconds);
  }
  // Returns the names and texts of the visible bubbles, such as "SceneTools BubbleTop,Water,pipe ".
  std::string VisibleBubbles() const {
    std::string bubbleTexts;
    for (auto* bubble : Bubbles->Object().GetAllInChildren<IInfoBubble>()) {
      // IInfoBubble gives no access to the scene object, so this casts across to the other base
      // class. A bubble that is not a Component would throw std::bad_cast here.
      auto& component = dynamic_cast<Component&>(*bubble);
      bubbleTexts += component.Object().Name();
      // Only the name of the tool bar is listed, so the expected strings do not depend on its
      // captions.
      if (!component.Object().Get<SceneToolsBubble>())
        for (const auto* text : component.Object().GetAllInChildren<TextGraphic>()) bubbleTexts += "," + text->Text();
      bubbleTexts += " ";
    }
    return bubbleTexts;
  }

  Ref<TestCursor> Cursor;
  Ref<TestSelector> Selector;
  Ref<InfoBubbleController> Bubbles;
};

// Also tests that the bubble changes only if the cursor stays on another object.
TEST_F(InfoBubbleTest, CalloutOptionDefinesKindOfBubble) {
  const auto pipe = AddPlacemark("Water", "pipe"), manhole = AddPlacemark("", "manhole");
  // The comma operator finishes the cursor's move and the wait before VisibleBubbles() is
  // evaluated. The expectations below use the same form.
  EXPECT_EQ((PointCursorAt(nullptr), VisibleBubbles()), "SceneTools ");
  // Only ActionBarOverlay takes the place of the tool bar. The other kinds appear in addition to
  // it, and None leaves the tool bar alone.
  const struct {
    CalloutState Option;
    const char* ExpectedBubbles;
  } cases[]{{CalloutState::BubbleTop, "SceneTools BubbleTop,Water,pipe "},
            {CalloutState::ActionBarOverlay, "ActionBarOverlay,Water,pipe "},
            {CalloutState::Text, "SceneTools Text,Water,pipe "},
            {CalloutState::None, "SceneTools "},
            {CalloutState::BubbleBottom, "SceneTools BubbleBottom,Water,pipe "}};
  for (const auto& [calloutOption, expectedBubbles] : cases) {
    Cursor->TargetObject = pipe;
    Bubbles->SetPlacemarkBubbleState(calloutOption);
    EXPECT_EQ((PointCursorAt(pipe), VisibleBubbles()), expectedBubbles);
  }
  PointCursorAt(manhole, 0.1);  // too short to change the bubble
  EXPECT_EQ(VisibleBubbles(), "SceneTools BubbleBottom,Water,pipe ");
  // The manhole has no layer name, so its bubble has one text instead of two.
  EXPECT_EQ((PointCursorAt(manhole), VisibleBubbles()), "SceneTools BubbleBottom,manhole ");
  EXPECT_EQ((PointCursorAt(nullptr), VisibleBubbles()), "SceneTools ");
}

TEST_F(InfoBubbleTest, ToolCaptionsFitInEachLanguage) {
  constexpr float MINIMUM_SCREEN_WIDTH = 320;
  PointCursorAt(nullptr);
  SceneObject& toolsBar = Bubbles->SceneBubbleAdapter->Bubble->Object();
  for (const std::string& language : Languages()) {
    SetLanguage(language);
    // Painting applies the new captions to the layout, so the sizes read below belong to this
    // language.
    PaintCanvases();
    const auto captions = toolsBar.GetAllInChildren<TextGraphic>();
    // The captions are those of the buttons for layers, adjustment and tools. The count ensures
    // that the loop below does not pass for lack of captions.
    EXPECT_EQ(captions.size(), 3u);
    for (const TextGraphic* caption : captions)
      EXPECT_LE(caption->PreferredSize().x, RectOf(caption->Object()).Size().x) << language << ": " << caption->Text();
    // On the narrowest screen, a gap of SCREEN_SPACING must remain on both sides of the bar.
    EXPECT_LE(RectOf(toolsBar).Size().x, MINIMUM_SCREEN_WIDTH - 2 * SCREEN_SPACING) << language;
  }
  SetLanguage("en");
}

TEST_F(InfoBubbleTest, BubblesNeverReplacePitViewBar) {
  // Its methods do nothing, so whether the bar is active depends on the controller and the
  // adapter, not on the bar's own reaction to Show or Hide.
  struct TestPitViewBar : Component, IPitViewBubble {
    void SetMeasurementSystem(MeasurementSystem) override {}
    void Show(const ICursorState&) override {}
    void Hide() override {}
    void Visible(bool) override {}
  };
  const auto pitViewBar = SceneObject::Create("PitBar", &Bubbles->PitViewBubbleAdapter->Object());
  Bubbles->AddPitViewBubble(pitViewBar->Add<TestPitViewBar>());
  Bubbles->SetDefaultState(InfoBubbleState::PitViewInfoBubble);
  const auto pipe = AddPlacemark("Water", "pipe");
  for (const CalloutState calloutOption :
       {CalloutState::BubbleBottom, CalloutState::ActionBarOverlay, CalloutState::None}) {
    // The target is an object with a bubble of its own, and ActionBarOverlay would normally
    // replace the bar at the bottom. Neither may displace the pit view's bar.
    Cursor->TargetObject = pipe;
    Bubbles->SetPlacemarkBubbleState(calloutOption);
    PointCursorAt(pipe);
    EXPECT_TRUE(pitViewBar->IsActive());
    EXPECT_EQ(VisibleBubbles().find("SceneTools"), std::string::npos) << VisibleBubbles();
    EXPECT_EQ(VisibleBubbles().find("ActionBarOverlay"), std::string::npos) << VisibleBubbles();
  }
  PointCursorAt(nullptr);
  Bubbles->SetDefaultState(InfoBubbleState::SceneToolsBubble);  // as if the pit view had been closed
  // The new default state must take effect within two frames, without the delay that applies when
  // the cursor moves to another object.
  Rig.RunFrames(2);
  EXPECT_FALSE(pitViewBar->IsActive());
}

TEST_F(InfoBubbleTest, LongPressSelectsObjectShownAtRelease) {
  const auto pump7 = AddPlacemark("Pumps", "7"), pump8 = AddPlacemark("Pumps", "8");
  PointCursorAt(pump7);
  auto& bubble = *Bubbles->PlacemarkBubbleAdapter->Object().GetInChildren<PlacemakInfoBubble>();
  // The bubble has just appeared, so its rectangle is valid only after this layout.
  LayOutNow(Bubbles->Object());
  const Vector2 bubbleCentre = RectOf(bubble.Object()).ScreenRectangle().Centre();
  Rig.Press(bubbleCentre);
  Cursor->TargetObject = pump8;  // the bubble changes during the press
  // The finger stays at one point while time passes, so the press becomes a long one and the
  // bubble has time to change to pump 8.
  for (int i = 0; i < 13; ++i) Rig.MoveTo(bubbleCentre);
  Rig.Release(bubbleCentre);
  EXPECT_EQ(Selector->SelectedNames, "model 8");
}

// A tap shakes the phone, so the cursor may leave the object. The tap must still select the object in the bubble.
TEST_F(InfoBubbleTest, TapSelectsObjectShownAtPress) {
  const auto pump7 = AddPlacemark("Pumps", "7"), pump8 = AddPlacemark("Pumps", "8");
  // The cursor either moves to another object or, with the empty reference, leaves all objects.
  for (const Ref<SceneObject>& targetDuringTap : {pump8, Ref<SceneObject>()}) {
    PointCursorAt(pump7);
    LayOutNow(Bubbles->Object());
    auto& bubble = *Bubbles->PlacemarkBubbleAdapter->Object().GetInChildren<PlacemakInfoBubble>();
    const Vector2 bubbleCentre = RectOf(bubble.Object()).ScreenRectangle().Centre();
    Rig.Press(bubbleCentre);
    Cursor->TargetObject = targetDuringTap;
    Rig.MoveTo(bubbleCentre);
    Rig.Release(bubbleCentre);
    // The exchange also clears the record, so the second pass does not see the first selection.
    EXPECT_EQ(std::exchange(Selector->SelectedNames, {}), "model 7");
  }
}

// Two parts of a pipe may have the same record. A tap must select the part under the cursor, not the first part with
// this record.
TEST_F(InfoBubbleTest, TapSelectsPipePartUnderCursor) {
  auto& placemarks = SceneObject::Create("Placemarks")->Add<TestPlacemarks>();
  // The far part is added first, so a search for the record's id alone would find it and the test
  // would fail.
  const auto farPipePart = AddPlacemark("Water", "far part"), nearPipePart = AddPlacemark("Water", "near part");
  for (const auto& pipePart : {farPipePart, nearPipePart}) {
    auto& record = *pipePart->Get<PlacemarkController>()->PlacemarkViewModel;
    // Both parts get the same id, but the objects keep their different names, which show the part
    // that was selected.
    record.Id = "main";
    // Lines are selected as placemarks, so the expected name below has no prefix "model ".
    record.GeometryType = GeometryType::Line;
    placemarks.Placemarks.push_back(std::make_shared<PlacemarkRef>(pipePart, pipePart, false, nullptr));
  }
  PointCursorAt(nearPipePart);
  Bubbles->OnPlacemarkSelectRequested();
  EXPECT_EQ(Selector->SelectedNames, "near part");
}

TEST_F(InfoBubbleTest, ToolsButtonReactsOnceUntilEnabledAgain) {
  PointCursorAt(nullptr);
  int toolsRequestCount = 0;
  const auto subscription = Bubbles->OnToolsRequested.Subscribe([&] { ++toolsRequestCount; });
  LayOutNow(Bubbles->Object());
  const Vector2 toolsButtonCentre =
      RectOf(Bubbles->SceneBubbleAdapter->Bubble->ToolsButton->Object()).ScreenRectangle().Centre();
  Rig.Tap(toolsButtonCentre);
  // The first tap has disabled the button, so this one must not raise a second request.
  Rig.Tap(toolsButtonCentre);
  EXPECT_EQ(toolsRequestCount, 1);
  Bubbles->SwitchToolsButtonState(true);
  Rig.Tap(toolsButtonCentre);
  EXPECT_EQ(toolsRequestCount, 2);

  Bubbles->Hide();
  // While the bubbles are hidden, the controller must not react to the cursor. The tool bar is
  // still listed, so Hide does not deactivate its object.
  PointCursorAt(AddPlacemark("Water", "pipe"));
  EXPECT_EQ(VisibleBubbles(), "SceneTools ");
  Bubbles->Show(true);
  // The target is the same as before. After Show, it must get its bubble although the cursor has
  // not moved.
  PointCursorAt(Cursor->TargetObject);
  EXPECT_EQ(VisibleBubbles(), "SceneTools BubbleTop,Water,pipe ");
}

TEST_F(InfoBubbleTest, ShowsDistanceAndDepthAtTheCursor) {
  auto& hud = OpenScreen<PlacemarkInformationHUDController>(&BuildPlacemarkInformationHUD, "Information");
  const auto visibleTexts = [&] {
    std::string allTexts;
    for (const auto* text : hud.Object().GetAllInChildren<TextGraphic>()) allTexts += text->Text() + " ";
    return allTexts;
  };
  const auto pipe = AddPlacemark("Water", "pipe"), wall = SceneObject::Create("wall");
  // The distance is horizontal: the square root of 3 * 3 + 4 * 4 is 5, and the height of -7 does
  // not count.
  Cursor->Hit.Point = {3, -7, 4};
  pipe->Add<TestDepthIndicator>().Depth = -1.5;
  hud.Init(Cursor, MeasurementSystem::Metric, DepthIndicatorsType::SurfaceOffset, CalloutState::BubbleTop);
  EXPECT_EQ((PointCursorAt(pipe, 0.1), visibleTexts()), "Distance 5m Depth 1.5m ");
  EXPECT_TRUE(hud.PanelBelowCursor->Object().IsActive());
  // The wall has no depth indicator, so only the distance is shown.
  EXPECT_EQ((PointCursorAt(wall, 0.1), visibleTexts()), "Distance 5m ");
  // With the bubble at the bottom, the panel moves from below the cursor to above it.
  hud.Init(Cursor, MeasurementSystem::Metric, DepthIndicatorsType::SurfaceOffset, CalloutState::BubbleBottom);
  pipe->Get<TestDepthIndicator>()->Depth = 0.4;
  EXPECT_EQ((PointCursorAt(pipe, 0.1), visibleTexts()), "Distance 5m Height 0.4m ");
  EXPECT_TRUE(hud.PanelAboveCursor->Object().IsActive() && !hud.PanelBelowCursor->Object().IsActive());
  EXPECT_EQ((PointCursorAt(nullptr, 0.1), visibleTexts()), "");
}

// Users must be able to read the depth without reading glasses.
TEST_F(InfoBubbleTest, DepthIsLargeAndFitsInEachLanguage) {
  auto& hud = OpenScreen<PlacemarkInformationHUDController>(&BuildPlacemarkInformationHUD, "Information");
  const auto pipe = AddPlacemark("Water", "pipe");
  for (const std::string& language : Languages())
    for (const MeasurementSystem measurementSystem : {MeasurementSystem::Metric, MeasurementSystem::Imperial})
      for (const float depth : {-14.88f, 14.88f}) {
        SetLanguage(language);
        hud.UpdateTranslateCursorInfo();
        // The indicator exists from the second pass on, so it is reused instead of added again.
        pipe->GetOrAdd<TestDepthIndicator>().Depth = depth;
        Cursor->Hit.Point = {0, 0, 14.88f};
        hud.Init(Cursor, measurementSystem, DepthIndicatorsType::SurfaceOffset, CalloutState::BubbleTop);
        PointCursorAt(pipe, 0.1);
        PaintCanvases();
        const PlacemarkInfoController& panel = *hud.PanelBelowCursor;
        for (const auto& [label, value] :
             {std::pair(panel.DistanceLabel, panel.DistanceText), std::pair(panel.DepthLabel, panel.DepthValue)}) {
          // Label and value share one row, with half of SCREEN_SPACING between them. Their
          // preferred widths are added, because text that was cut off or wrapped would seem to
          // fit.
          const float neededWidth = label->PreferredSize().x + SCREEN_SPACING / 2 + value->PreferredSize().x;
          EXPECT_LE(neededWidth, RectOf(*label->Object().Parent()).Size().x) << label->Text() << " " << value->Text();
        }
        EXPECT_GT(panel.DepthValue->Format().Size, 1.5f * panel.DistanceText->Format().Size);
      }
  SetLanguage("en");
}

}  // namespace
}  // namespace plom
