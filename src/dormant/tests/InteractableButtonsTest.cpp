#include "FocusHelpers.h"
#include "InteractableButtons.h"
#include "PlomTest.h"
#include "Scrollable.h"
#include "Widgets.h"

namespace plom {
namespace {

class InteractableButtonsTest : public PlomTest {
 protected:
  // A button of a metre in the world, 3 m before the eye.
  FullInteractableButton& AddPanelButton() {
    const auto eye = SceneObject::Create("Eye");
    eye->SetTag("MainCamera");
    eye->Add<Camera>();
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

TEST_F(InteractableButtonsTest, ClicksComeThroughTheColliderAndShowForAMoment) {
  auto& button = AddPanelButton();
  int clicks = 0;
  const auto listening = button.OnClick.Subscribe([&] { ++clicks; });
  const auto colour = [&] { return button.TargetGraphic->Tint(); };
  EXPECT_EQ(colour(), button.HighlightedColor);  // the centre of the screen rests on it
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
  SpeechEvent word{"sElect"};  // it counts all the same
  button.OnSpeechKeywordRecognized(word);
  EXPECT_TRUE(word.IsUsed);
  EXPECT_EQ(clicks, 3);
}

TEST_F(InteractableButtonsTest, OneStepOfScrollingAtATime) {
  auto& scroll = SceneObject::Create("Content")->Add<Scrollable>();
  std::vector<Vector3> places;
  int finished = 0;
  const auto moving = scroll.OnObjectScrollingEvent.Subscribe([&](const Vector3& place) { places.push_back(place); });
  const auto ending = scroll.OnScrollFinished.Subscribe([&] { ++finished; });
  scroll.ScrollToDirection(3);
  scroll.ScrollToDirection(1);
  scroll.OnTouchUpdated({9, 9, 9});
  Rig.Wait(1);
  EXPECT_EQ(places.back(), Vector3(0.3f, 0, 0));
  EXPECT_EQ(finished, 1);
  scroll.OnTouchUpdated({1, 5, 2});
  EXPECT_EQ(places.back(), Vector3(0.1f, 0, 0.2f));
}

}  // namespace
}  // namespace plom
