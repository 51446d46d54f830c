/*
 * Tests a button on a panel in the world with taps, direct clicks and speech, and a scrollable
 * object with overlapping scroll calls. The tests count the raised events and compare the button's
 * colour after each step. Clicks and colours build on the steps before, so the order of the steps
 * matters.
 */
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
    SceneObject& buttonObject = AddImage(*canvas, "Button").Object();
    RectOf(buttonObject).SetSizeDelta({1, 1});
    buttonObject.Add<BoxCollider>();
    buttonObject.Add<ColliderResizer>();
    // The object stays inactive until TargetGraphic is set, so that the button does not start
    // without its graphic.
    buttonObject.SetActive(false);
    auto& button = buttonObject.Add<FullInteractableButton>();
    button.TargetGraphic = buttonObject.Get<Graphic>();
    buttonObject.SetActive(true);
    Rig.RunFrames(2);
    return button;
  }
};

TEST_F(InteractableButtonsTest, ButtonReactsToClicksAndSpeech) {
  auto& button = AddPanelButton();
  int clickCount = 0;
  const auto clickSubscription = button.OnClick.Subscribe([&] { ++clickCount; });
  const auto buttonColour = [&] { return button.TargetGraphic->Tint(); };
  EXPECT_EQ(buttonColour(), button.HighlightedColor);  // the cursor is on the button
  Rig.Tap({200, 400});
  EXPECT_EQ(clickCount, 1);
  EXPECT_EQ(buttonColour(), button.PressedColor);
  // The pressed colour must end within 0.7 s.
  Rig.Wait(0.7);
  EXPECT_NE(buttonColour(), button.PressedColor);

  button.SetHighlightingState(true);
  button.Click();
  // While highlighting is on, a click must not leave the pressed colour.
  EXPECT_EQ(buttonColour(), button.HighlightedColor);
  button.SetEnabled(false);
  Rig.Tap({200, 400});
  // The second click came from Click(). The tap on the disabled button must add none.
  EXPECT_EQ(clickCount, 2);
  EXPECT_EQ(buttonColour(), button.DisabledColor);
  // The mixed case shows that the keyword is recognised in any spelling of upper and lower case.
  SpeechEvent speechEvent{"sElect"};  // speech also works while the button is disabled
  button.OnSpeechKeywordRecognized(speechEvent);
  EXPECT_TRUE(speechEvent.IsHandled);
  EXPECT_EQ(clickCount, 3);
}

TEST_F(InteractableButtonsTest, ScrollsOnlyOneStepAtATime) {
  auto& scrollable = SceneObject::Create("Content")->Add<Scrollable>();
  std::vector<Vector3> reportedPositions;
  int finishedCount = 0;
  const auto scrollSubscription = scrollable.OnObjectScrollingEvent.Subscribe(
      [&](const Vector3& position) { reportedPositions.push_back(position); });
  const auto finishSubscription = scrollable.OnScrollFinished.Subscribe([&] { ++finishedCount; });
  scrollable.ScrollToDirection(3);
  // This call and the touch below come during the first scroll and must have no effect: the object
  // ends at 3 × 0.1 = 0.3, and only one scroll finishes.
  scrollable.ScrollToDirection(1);
  scrollable.OnTouchUpdated({9, 9, 9});
  Rig.Wait(1);
  EXPECT_EQ(reportedPositions.back(), Vector3(0.3f, 0, 0));
  EXPECT_EQ(finishedCount, 1);
  scrollable.OnTouchUpdated({1, 5, 2});
  // A touch moves the object by a tenth of its x and z. The 5 along y is dropped.
  EXPECT_EQ(reportedPositions.back(), Vector3(0.1f, 0, 0.2f));
}

}  // namespace
}  // namespace plom
