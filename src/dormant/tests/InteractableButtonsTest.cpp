#include "FocusHelpers.h"
#include "InteractableButtons.h"
#include "PlomTest.h"
#include "Scrollable.h"
#include "Widgets.h"

namespace plom {
namespace {

class InteractableButtonsTest : public PlomTest {
 protected:
  // Creates a button of 1 × 1 m in the world, 3 m in front of the camera.
  FullInteractableButton& AddPanelButton() {
    const auto camera = SceneObject::Create("Camera");
    camera->SetTag("MainCamera");
    camera->Add<Camera>();
    const auto canvas = SceneObject::Create("Panel");
    canvas->Add<Canvas>().Kind = CanvasKind::World;
    canvas->SetPosition({0, 0, 3});
    SceneObject& object = AddImage(*canvas, "Button").Object();
    RectOf(object).SetSizeDelta({1, 1});
    object.Add<BoxCollider>();
    object.Add<ColliderResizer>();
    object.SetActive(false);
    auto& button = object.Add<FullInteractableButton>();
    button.TargetGraphic = object.Get<Graphic>();
    object.SetActive(true);
    Rig.RunFrames(2);
    return button;
  }
};

TEST_F(InteractableButtonsTest, ColliderReceivesClicks) {
  auto& button = AddPanelButton();
  int clicks = 0;
  const auto clickSubscription = button.OnClick.Subscribe([&] { ++clicks; });
  const auto colour = [&] { return button.TargetGraphic->Tint(); };
  EXPECT_EQ(colour(), button.HighlightedColor);  // the cursor is on the button
  Rig.Tap({200, 400});
  EXPECT_EQ(clicks, 1);
  EXPECT_EQ(colour(), button.PressedColor);
  Rig.Wait(0.7);
  EXPECT_NE(colour(), button.PressedColor);

  button.SetHighlightingState(true);
  button.Click();
  EXPECT_EQ(colour(), button.HighlightedColor);
  button.SetEnabled(false);
  Rig.Tap({200, 400});
  EXPECT_EQ(clicks, 2);
  EXPECT_EQ(colour(), button.DisabledColor);
  SpeechEvent speech{"sElect"};  // speech also works while the button is disabled
  button.OnSpeechKeywordRecognized(speech);
  EXPECT_TRUE(speech.IsUsed);
  EXPECT_EQ(clicks, 3);
}

TEST_F(InteractableButtonsTest, ScrollsOnlyOneStepAtATime) {
  auto& scroll = SceneObject::Create("Content")->Add<Scrollable>();
  std::vector<Vector3> positions;
  int finishedCount = 0;
  const auto scrollSubscription =
      scroll.OnObjectScrollingEvent.Subscribe([&](const Vector3& position) { positions.push_back(position); });
  const auto finishSubscription = scroll.OnScrollFinished.Subscribe([&] { ++finishedCount; });
  scroll.ScrollToDirection(3);
  scroll.ScrollToDirection(1);
  scroll.OnTouchUpdated({9, 9, 9});
  Rig.Wait(1);
  EXPECT_EQ(positions.back(), Vector3(0.3f, 0, 0));
  EXPECT_EQ(finishedCount, 1);
  scroll.OnTouchUpdated({1, 5, 2});
  EXPECT_EQ(positions.back(), Vector3(0.1f, 0, 0.2f));
}

}  // namespace
}  // namespace plom
