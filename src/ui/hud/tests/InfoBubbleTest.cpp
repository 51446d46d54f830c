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

struct TestCursor : Component, ICursorState {
  RayHit Hit;
  Ref<SceneObject> Target;
  Vector3 GetFocusPoint() const override { return Hit.Point; }
  Ref<SceneObject> HitObject() const override { return Target; }
  const RayHit& HitInfo() const override { return Hit; }
  bool IsGazingAtObject() const override { return static_cast<bool>(Target); }
};

struct TestIndicator : Component, IIndicatorController {
  std::optional<double> Depth;
  std::optional<double> GetDepth() const override { return Depth; }
};

struct TestSelector : Component, IPlacemarkSelector {
  std::string Selected;
  PlacemarkRefPtr GetCurrentPlacemark() const override { return nullptr; }
  Ref<PlacemarkController> GetCurrentBimModel() const override { return nullptr; }
  void SelectPlacemark(const PlacemarkRefPtr& placemark) override { Selected += placemark->Placemark().Name(); }
  void SelectBimModel(PlacemarkController& controller) override {
    Selected += "model " + controller.PlacemarkViewModel->Id;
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

  Ref<SceneObject> AddPlacemark(const std::string& layer, const std::string& id) {
    struct Provider : Component, IPlacemarkControllerProvider {};
    const auto object = SceneObject::Create(id);
    auto record = std::make_shared<PlacemarkBaseDataViewModel>();
    record->Id = id;
    record->LayerName = layer;
    record->MainColor = "#0000FF";
    record->GeometryType = GeometryType::Mesh;
    auto& controller = object->Add<PlacemarkController>();
    controller.PlacemarkViewModel = record;
    object->Add<Provider>().PlacemarkController = &controller;
    return object;
  }
  void PointAt(const Ref<SceneObject>& target, double seconds = 0.7) {
    Cursor->Target = target;
    Wait(seconds);
  }
  // Returns the names of the visible bubbles, each with its texts.
  std::string VisibleBubbles() const {
    std::string names;
    for (auto* bubble : Bubbles->Object().GetAllInChildren<IInfoBubble>()) {
      auto& component = dynamic_cast<Component&>(*bubble);
      names += component.Object().Name();
      if (!component.Object().Get<SceneToolsBubble>())
        for (const auto* text : component.Object().GetAllInChildren<TextGraphic>()) names += "," + text->Text();
      names += " ";
    }
    return names;
  }

  Ref<TestCursor> Cursor;
  Ref<TestSelector> Selector;
  Ref<InfoBubbleController> Bubbles;
};

TEST_F(InfoBubbleTest, BubbleDependsOnObjectAndCalloutOption) {
  const auto pipe = AddPlacemark("Water", "pipe"), manhole = AddPlacemark("", "manhole");
  EXPECT_EQ((PointAt(nullptr), VisibleBubbles()), "SceneTools ");
  const struct {
    CalloutState Option;
    const char* Expected;
  } cases[]{{CalloutState::BubbleTop, "SceneTools BubbleTop,Water,pipe "},
            {CalloutState::ActionBarOverlay, "ActionBarOverlay,Water,pipe "},
            {CalloutState::Text, "SceneTools Text,Water,pipe "},
            {CalloutState::None, "SceneTools "},
            {CalloutState::BubbleBottom, "SceneTools BubbleBottom,Water,pipe "}};
  for (const auto& [option, expected] : cases) {
    Cursor->Target = pipe;
    Bubbles->SetPlacemarkBubbleState(option);
    EXPECT_EQ((PointAt(pipe), VisibleBubbles()), expected);
  }
  PointAt(manhole, 0.1);  // too short to change the bubble
  EXPECT_EQ(VisibleBubbles(), "SceneTools BubbleBottom,Water,pipe ");
  EXPECT_EQ((PointAt(manhole), VisibleBubbles()), "SceneTools BubbleBottom,manhole ");
  EXPECT_EQ((PointAt(nullptr), VisibleBubbles()), "SceneTools ");
}

TEST_F(InfoBubbleTest, ToolCaptionsFitInEachLanguage) {
  constexpr float MINIMUM_SCREEN_WIDTH = 320;
  PointAt(nullptr);
  SceneObject& bar = Bubbles->SceneBubbleAdapter->Bubble->Object();
  for (const std::string& language : Languages()) {
    SetLanguage(language);
    PaintCanvases();
    const auto names = bar.GetAllInChildren<TextGraphic>();
    EXPECT_EQ(names.size(), 3u);
    for (const TextGraphic* name : names)
      EXPECT_LE(name->PreferredSize().x, RectOf(name->Object()).Size().x) << language << ": " << name->Text();
    EXPECT_LE(RectOf(bar).Size().x, MINIMUM_SCREEN_WIDTH - 2 * SCREEN_SPACING) << language;
  }
  SetLanguage("en");
}

TEST_F(InfoBubbleTest, PitBarStaysVisible) {
  struct PitBar : Component, IPitViewBubble {
    void SetMeasurementSystem(MeasurementSystem) override {}
    void Show(const ICursorState&) override {}
    void Hide() override {}
    void Visible(bool) override {}
  };
  const auto bar = SceneObject::Create("PitBar", &Bubbles->PitViewBubbleAdapter->Object());
  Bubbles->AddPitViewBubble(bar->Add<PitBar>());
  Bubbles->SetDefaultState(InfoBubbleState::PitViewInfoBubble);
  const auto pipe = AddPlacemark("Water", "pipe");
  for (const CalloutState option : {CalloutState::BubbleBottom, CalloutState::ActionBarOverlay, CalloutState::None}) {
    Cursor->Target = pipe;
    Bubbles->SetPlacemarkBubbleState(option);
    PointAt(pipe);
    EXPECT_TRUE(bar->IsActive());
    EXPECT_EQ(VisibleBubbles().find("SceneTools"), std::string::npos) << VisibleBubbles();
    EXPECT_EQ(VisibleBubbles().find("ActionBarOverlay"), std::string::npos) << VisibleBubbles();
  }
  PointAt(nullptr);
  Bubbles->SetDefaultState(InfoBubbleState::SceneToolsBubble);  // closing the pit view hides its bar at once
  Rig.RunFrames(2);
  EXPECT_FALSE(bar->IsActive());
}

TEST_F(InfoBubbleTest, LongPressSelectsObjectShownAtRelease) {
  const auto model = AddPlacemark("Pumps", "7"), other = AddPlacemark("Pumps", "8");
  PointAt(model);
  auto& bubble = *Bubbles->PlacemarkBubbleAdapter->Object().GetInChildren<PlacemakInfoBubble>();
  LayOutNow(Bubbles->Object());
  const Vector2 middle = RectOf(bubble.Object()).ScreenRectangle().Centre();
  Rig.Press(middle);
  Cursor->Target = other;  // the bubble changes during the press
  for (int i = 0; i < 13; ++i) Rig.MoveTo(middle);
  Rig.Lift(middle);
  EXPECT_EQ(Selector->Selected, "model 8");
}

// A tap shakes the phone, so the cursor may leave the object. The tap must still select the object in the bubble.
TEST_F(InfoBubbleTest, TapSelectsTheDescribedObject) {
  const auto model = AddPlacemark("Pumps", "7"), other = AddPlacemark("Pumps", "8");
  for (const Ref<SceneObject>& newTarget : {other, Ref<SceneObject>()}) {
    PointAt(model);
    LayOutNow(Bubbles->Object());
    auto& bubble = *Bubbles->PlacemarkBubbleAdapter->Object().GetInChildren<PlacemakInfoBubble>();
    const Vector2 middle = RectOf(bubble.Object()).ScreenRectangle().Centre();
    Rig.Press(middle);
    Cursor->Target = newTarget;
    Rig.MoveTo(middle);
    Rig.Lift(middle);
    EXPECT_EQ(std::exchange(Selector->Selected, {}), "model 7");
  }
}

// Two parts of a pipe may have the same record. A tap must select the part under the cursor, not the first one.
TEST_F(InfoBubbleTest, TapSelectsPartUnderTheCursor) {
  auto& placemarks = SceneObject::Create("Placemarks")->Add<TestPlacemarks>();
  const auto far = AddPlacemark("Water", "far part"), near = AddPlacemark("Water", "near part");
  for (const auto& part : {far, near}) {
    auto& record = *part->Get<PlacemarkController>()->PlacemarkViewModel;
    record.Id = "main";
    record.GeometryType = GeometryType::Line;
    placemarks.Placemarks.push_back(std::make_shared<PlacemarkRef>(part, part, false, nullptr));
  }
  PointAt(near);
  Bubbles->OnPlacemarkSelectRequested();
  EXPECT_EQ(Selector->Selected, "near part");
}

TEST_F(InfoBubbleTest, ToolsButtonReactsOnceUntilEnabledAgain) {
  PointAt(nullptr);
  int requests = 0;
  const auto subscription = Bubbles->OnToolsRequested.Subscribe([&] { ++requests; });
  LayOutNow(Bubbles->Object());
  const Vector2 tools = RectOf(Bubbles->SceneBubbleAdapter->Bubble->ToolsButton->Object()).ScreenRectangle().Centre();
  Rig.Tap(tools);
  Rig.Tap(tools);
  EXPECT_EQ(requests, 1);
  Bubbles->SwitchToolsButtonState(true);
  Rig.Tap(tools);
  EXPECT_EQ(requests, 2);

  Bubbles->Hide();
  PointAt(AddPlacemark("Water", "pipe"));
  EXPECT_EQ(VisibleBubbles(), "SceneTools ");
  Bubbles->Show(true);
  PointAt(Cursor->Target);
  EXPECT_EQ(VisibleBubbles(), "SceneTools BubbleTop,Water,pipe ");
}

TEST_F(InfoBubbleTest, ShowsDistanceAndDepthAtTheCursor) {
  auto& hud = OpenScreen<PlacemarkInformationHUDController>(&BuildPlacemarkInformationHUD, "Information");
  const auto texts = [&] {
    std::string allTexts;
    for (const auto* text : hud.Object().GetAllInChildren<TextGraphic>()) allTexts += text->Text() + " ";
    return allTexts;
  };
  const auto pipe = AddPlacemark("Water", "pipe"), wall = SceneObject::Create("wall");
  Cursor->Hit.Point = {3, -7, 4};
  pipe->Add<TestIndicator>().Depth = -1.5;
  hud.Init(Cursor, MeasurementSystem::Metric, DepthIndicatorsType::SurfaceOffset, CalloutState::BubbleTop);
  EXPECT_EQ((PointAt(pipe, 0.1), texts()), "Distance 5m Depth 1.5m ");
  EXPECT_TRUE(hud.InfoUnder->Object().IsActive());
  EXPECT_EQ((PointAt(wall, 0.1), texts()), "Distance 5m ");
  hud.Init(Cursor, MeasurementSystem::Metric, DepthIndicatorsType::SurfaceOffset, CalloutState::BubbleBottom);
  pipe->Get<TestIndicator>()->Depth = 0.4;
  EXPECT_EQ((PointAt(pipe, 0.1), texts()), "Distance 5m Height 0.4m ");
  EXPECT_TRUE(hud.InfoAbove->Object().IsActive() && !hud.InfoUnder->Object().IsActive());
  EXPECT_EQ((PointAt(nullptr, 0.1), texts()), "");
}

// Users must be able to read the depth without reading glasses.
TEST_F(InfoBubbleTest, DepthIsLargeAndFitsInEachLanguage) {
  auto& hud = OpenScreen<PlacemarkInformationHUDController>(&BuildPlacemarkInformationHUD, "Information");
  const auto pipe = AddPlacemark("Water", "pipe");
  for (const std::string& language : Languages())
    for (const MeasurementSystem system : {MeasurementSystem::Metric, MeasurementSystem::Imperial})
      for (const float depth : {-14.88f, 14.88f}) {
        SetLanguage(language);
        hud.UpdateTranslateCursorInfo();
        pipe->GetOrAdd<TestIndicator>().Depth = depth;
        Cursor->Hit.Point = {0, 0, 14.88f};
        hud.Init(Cursor, system, DepthIndicatorsType::SurfaceOffset, CalloutState::BubbleTop);
        PointAt(pipe, 0.1);
        PaintCanvases();
        const PlacemarkInfoController& info = *hud.InfoUnder;
        for (const auto& [label, value] :
             {std::pair(info.DistanceLabel, info.DistanceText), std::pair(info.DepthLabel, info.DepthValue)}) {
          const float neededWidth = label->PreferredSize().x + SCREEN_SPACING / 2 + value->PreferredSize().x;
          EXPECT_LE(neededWidth, RectOf(*label->Object().Parent()).Size().x) << label->Text() << " " << value->Text();
        }
        EXPECT_GT(info.DepthValue->Format().Size, 1.5f * info.DistanceText->Format().Size);
      }
  SetLanguage("en");
}

}  // namespace
}  // namespace plom
