#include <random>

#include "AboveKeyboardField.h"
#include "ButtonStates.h"
#include "CanvasSafeArea.h"
#include "FillingTimerController.h"
#include "FocusInputField.h"
#include "GreyOut.h"
#include "Hints.h"
#include "InstantiatableOrientationController.h"
#include "PlomTest.h"
#include "Rows.h"
#include "SceneSliders.h"
#include "SheetWidthLimiter.h"
#include "SmallDisplays.h"
#include "SwipeUpScreen.h"
#include "SwitchableOrientationController.h"
#include "UIAnimator.h"
#include "Widgets.h"

namespace plom {
namespace {

class WidgetKit : public PlomTest {
 protected:
  const std::shared_ptr<TestScreen> Screen = Phone.Screen;
  Ref<SceneObject> Root;

  void SetUp() override {
    SceneObject::Create("DisplayOrientation")->Add<DisplayOrientation>();
    Root = SceneObject::Create("Canvas");
    Root->Add<Canvas>();
  }
  static Vector2 Centre(const Component& widget) { return RectOf(widget.Object()).ScreenRectangle().Centre(); }
  void Turn(ScreenOrientation orientation) {
    Screen->Turn(orientation);
    Rig.RunFrames(4);
  }
};

TEST_F(WidgetKit, ShowsScreenVariantForOrientation) {
  auto& controller = SceneObject::Create("holder")->Add<InstantiatableOrientationController>(
      [](SceneObject& root) { root.SetTag("p"); }, [](SceneObject& root) { root.SetTag("l"); });
  int changes = 0;
  const auto token =
      controller.OrientationChanged.Subscribe([&](SceneObject& menu) { changes += menu.Tag() == "l" ? 1 : 10; });
  EXPECT_FALSE(controller.CurrentMenu()->IsActive());
  Turn(ScreenOrientation::LandscapeLeft);
  EXPECT_EQ(changes, 0);  // no event while hidden
  controller.ShowMenu();
  EXPECT_EQ(controller.CurrentMenu()->Tag(), "l");
  EXPECT_TRUE(controller.CurrentMenu()->IsActive());
  Turn(ScreenOrientation::UpsideDown);
  EXPECT_EQ(changes, 10);
  EXPECT_EQ(controller.PreviousMenu()->Tag(), "l");
  controller.Hide();
  EXPECT_FALSE(controller.CurrentMenu()->IsActive());
  EXPECT_EQ(Rig.LogCount("Orientation changed to PortraitUpsideDown"), 1);

  const auto portrait = SceneObject::Create("p"), landscape = SceneObject::Create("l");
  auto& switcher = SceneObject::Create("switch")->Add<SwitchableOrientationController>(portrait, landscape);
  EXPECT_TRUE(portrait->IsActive() && !landscape->IsActive());
  Turn(ScreenOrientation::LandscapeRight);
  EXPECT_EQ(switcher.CurrentMenu(), landscape.Get());
  EXPECT_FALSE(portrait->IsActive());
}

SwipeUpScreen& AddSwipeScreen(SceneObject& root) {
  return InstantiateWith(
             [](SceneObject& object) {
               RectOf(object).SetSizeDelta({400, 400});
               object.Add<ImageGraphic>();
               auto& screen = object.Add<SwipeUpScreen>();
               const auto clip = [](const char* name) {
                 return AnimationClip{.Name = name, .Tracks = {{[](float) {}, {{0, 0}, {0.5, 1}}}}, .Events = {}};
               };
               screen.Scenarios.emplace_back(std::vector<SwipeAnimationEntity>{{SwipeDirection::Up, clip("up")},
                                                                               {SwipeDirection::Down, clip("down")}},
                                             "Only");
               screen.Scenarios.front().DefaultPositionPreset.SizeDelta = Vector2(0);
             },
             "swipe", &root)
      ->Get<SwipeUpScreen>()[0];
}

TEST_F(WidgetKit, FlicksOpenAndCloseScreen) {
  auto& screen = AddSwipeScreen(*Root);
  const auto blocker = SceneObject::Create("blocker");
  screen.InteractionBlocker = blocker;
  Rig.RunFrames();
  const auto flick = [&](float pixels) {
    Rig.Press({200, 400});
    Rig.Lift({200, 400 + pixels});
  };
  flick(-310);
  EXPECT_FALSE(blocker->IsActive());  // the flick down is ignored, as the screen is closed already
  flick(310);
  EXPECT_TRUE(blocker->IsActive());
  Rig.Wait(0.7);
  EXPECT_TRUE(screen.AlreadySwiped());
  EXPECT_FALSE(blocker->IsActive());
  flick(-310);
  screen.Object().SetActive(false);  // hidden while it moves
  EXPECT_FALSE(blocker->IsActive());
  screen.Object().SetActive(true);
  EXPECT_TRUE(blocker->IsActive());
  Rig.Wait(0.7);
  EXPECT_FALSE(screen.AlreadySwiped());
  EXPECT_FALSE(blocker->IsActive());
  for (int frames = 0; frames < 18; ++frames) {  // hides the screen in each frame of its movement
    const bool wasUp = screen.AlreadySwiped();
    screen.Swipe();
    screen.StartTimer("turn", frames * TestRig::FRAME_SECONDS, [&] { screen.Object().SetActive(false); });
    Rig.RunFrames(frames + 1);
    screen.Swipe();
    EXPECT_FALSE(blocker->IsActive());  // a hidden screen does not block
    screen.Object().SetActive(true);
    Rig.Wait(0.7);
    EXPECT_NE(screen.AlreadySwiped(), wasUp) << frames;
    EXPECT_FALSE(blocker->IsActive());
  }
  {
    const auto token = screen.SwipeEnded.Subscribe(
        [&](SwipeDirection direction) { direction == SwipeDirection::Up ? screen.ForcedStop() : void(); });
    flick(310);
    Rig.Wait(0.7);
    EXPECT_FALSE(screen.AlreadySwiped());
  }
  flick(310);
  screen.ForcedStop();
  EXPECT_FALSE(blocker->IsActive());
  EXPECT_FALSE(screen.AlreadySwiped());
  screen.SetScenario("nothing");
  EXPECT_EQ(Rig.LogCount("No one scenario with name nothing is not found"), 1);
}

TEST_F(WidgetKit, PanelSlidesToFixedPositions) {
  auto& rect = RectOf(AddRectangle(*Root, "panel")).Stretch();
  auto& animator = rect.Object().Add<UIAnimator>();
  animator.Initialize(true);
  EXPECT_EQ(rect.Size().y, 0);
  animator.StartRoutine(animator.FadeIn(OccupiedArea::HalfOfScreen));
  Rig.Wait(2);
  EXPECT_EQ(rect.Size().y, 400);
  animator.StartRoutine(animator.FadeIn(OccupiedArea::FullScreen));
  Rig.RunFrames(5);
  animator.StartRoutine(animator.FadeIn(OccupiedArea::HalfOfScreen));  // ignored, as the panel is higher already
  Rig.Wait(2);
  EXPECT_EQ(rect.Size().y, 800);
  animator.FadeInInstantly(OccupiedArea::None);
  animator.FadeInInstantly(OccupiedArea::FullScreen);
  EXPECT_EQ(rect.Size().y, 800);
  animator.StartRoutine(animator.FadeIn(OccupiedArea::None));
  Rig.Wait(2);
  EXPECT_EQ(rect.Size().y, 0);
}

TEST_F(WidgetKit, LiftsFieldAboveKeyboard) {
  auto& screen = RectOf(AddRectangle(*Root, "screen")).Stretch();
  auto& lifter = screen.Object().Add<AboveKeyboardField>();
  lifter.ScreenRect = &screen;
  lifter.MainCanvasRect = &RectOf(*Root);
  lifter.InteractionBlocker = SceneObject::Create("blocker");
  auto& field = RectOf(AddRectangle(screen.Object(), "field"))
                    .Place({0.5f, 1}, {200, 50}, {0, -700});  // its lower edge is 50 pixels above that of the screen
  struct Case {
    const char* Name;
    float Keyboard;
    float PixelsPerStep;  // by which the keyboard rises between two checks
    float LiftedPixels;
  };
  for (const auto& [name, keyboard, pixelsPerStep, liftedPixels] :
       {Case{"tall", 300, 300, 250}, Case{"sliding", 300, 40, 250}, Case{"short", 100, 100, 50},
        Case{"floating", 0, 0, 0}}) {
    Screen->KeyboardPixels = keyboard;
    Screen->KeyboardPixelsPerStep = pixelsPerStep;
    Screen->IsKeyboardOpen = true;
    lifter.PlaceFieldAboveKeyboard(&field);
    EXPECT_TRUE(Screen->IsLocked);
    EXPECT_TRUE(lifter.InteractionBlocker->IsActive());
    Rig.Wait(keyboard > 0 ? 0.7 : 2.7);
    EXPECT_FALSE(lifter.InteractionBlocker->IsActive()) << name;  // touches reach the screen again
    EXPECT_NEAR(screen.AnchoredPosition().y, liftedPixels, 0.5) << name;
    lifter.ReplaceFieldToDefaultPosition();
    EXPECT_NEAR(screen.AnchoredPosition().y, 0, 0.5) << name;
    EXPECT_FALSE(Screen->IsLocked);
    Screen->IsKeyboardOpen = false;
    EXPECT_EQ(Screen->KeyboardHeight(), 0);
  }
  Screen->KeyboardPixels = Screen->KeyboardPixelsPerStep = 300;
  Screen->IsKeyboardOpen = true;
  lifter.PlaceFieldAboveKeyboard(&field);
  Rig.Wait(0.7);
  Screen->Turn(ScreenOrientation::LandscapeLeft);  // must not change where the screen moves back to
  lifter.ReplaceFieldToDefaultPosition();
  EXPECT_EQ(screen.AnchoredPosition().y, 0);
  Turn(ScreenOrientation::Portrait);
  screen.SetAnchoredPosition({0, 40});  // other code has moved the screen, not the lifter
  lifter.PlaceFieldAboveKeyboard(&field);
  lifter.ReplaceFieldToDefaultPosition();  // before the lifter has moved anything
  EXPECT_EQ(screen.AnchoredPosition().y, 40);
  lifter.PlaceFieldAboveKeyboard(&field);
  Rig.Wait(0.7);
  Destroy(Ref<SceneObject>(&screen.Object()));
  lifter.ReplaceFieldToDefaultPosition();  // fields call this while they are destroyed
  lifter.PlaceFieldAboveKeyboard(&field);
  Rig.RunFrames();
  EXPECT_FALSE(Screen->IsLocked);
}

// If the user taps outside the edited field, the field loses its focus at once. But the screen must not move before the
// release: otherwise, the tap would miss its target.
TEST_F(WidgetKit, LiftedScreenMovesBackAfterTap) {
  auto& screen = RectOf(AddRectangle(*Root, "screen")).Stretch();
  auto& lifter = screen.Object().Add<AboveKeyboardField>();
  lifter.ScreenRect = &screen;
  lifter.MainCanvasRect = &RectOf(*Root);
  const auto addField = [&](float top) {
    auto& field = AddInputField(screen.Object(), "field", "");
    RectOf(field.Object()).Place({0.5f, 1}, {200, 50}, {0, top});
    field.Focused.AddListener(&lifter, [&] { lifter.PlaceFieldAboveKeyboard(&RectOf(field.Object())); });
    field.EditEnded.AddListener(&lifter, [&](const std::string&) { lifter.ReplaceFieldToDefaultPosition(); });
    return &field;
  };
  InputField* upperField = addField(-620);
  InputField* lowerField = addField(-700);
  auto& button = AddButton(screen.Object(), "button", "");
  RectOf(button.Object()).Place({0.5f, 1}, {200, 50}, {0, -500});
  int clicks = 0;
  button.Clicked.AddListener(&button, [&] { ++clicks; });
  lowerField->Focus();
  Rig.Wait(0.7);
  ASSERT_GT(screen.AnchoredPosition().y, 200);
  const auto tap = [&](const Component& widget) {
    const Vector2 position = Centre(widget);
    Rig.Press(position);
    Rig.RunFrames(3);
    Rig.Lift(position);
  };
  tap(*upperField);
  EXPECT_TRUE(upperField->IsFocused());
  Rig.Wait(0.7);
  EXPECT_GT(Centre(*upperField).y, Screen->KeyboardHeight());
  tap(button);
  EXPECT_EQ(clicks, 1);
  Rig.RunFrames(2);
  EXPECT_EQ(screen.AnchoredPosition().y, 0);
  EXPECT_FALSE(Screen->IsLocked);
}

TEST_F(WidgetKit, ButtonMovesOnlyAfterTapEnds) {
  auto& screen = AddRectangle(*Root, "screen");
  auto& area = Root->Add<CanvasSafeArea>();
  area.SafeAreaRect = &RectOf(screen).Stretch();
  area.AvoidsKeyboard = true;
  auto& field = AddInputField(screen, "field", "");
  auto& button = AddButton(screen, "button", "");
  RectOf(button.Object()).Place({0.5f, 0}, {200, 50});
  int clicks = 0;
  button.Clicked.AddListener(&button, [&] { ++clicks; });
  field.Focus();
  Rig.RunFrames(2);
  const Vector2 position = Centre(button);
  EXPECT_GT(position.y, Screen->KeyboardPixels);
  Rig.Press(position);
  Rig.RunFrames(3);
  EXPECT_FALSE(Screen->IsKeyboardOpen);
  Rig.Lift(position);
  EXPECT_EQ(clicks, 1);
  Rig.RunFrames();
  EXPECT_LT(Centre(button).y, Screen->KeyboardPixels);
}

TEST_F(WidgetKit, HidesFooterWhileTypingInLandscape) {
  SceneObject& sheet = AddRectangle(*Root, "sheet");
  RectOf(sheet).SetSizeDelta({300, 140});
  SceneObject& list = AddScrollingList(sheet, "List", true);
  list.Parent()->Add<FocusedFieldScroller>();
  auto& field = AddInputField(list, "field", "");
  const SceneObject& footer = AddFooter(sheet);
  const auto listHeight = [&] { return RectOf(*list.Parent()).Size().y; };
  const float heightBefore = listHeight();
  field.Focus();
  Rig.RunFrames(2);
  EXPECT_FALSE(footer.IsActive());
  EXPECT_GT(listHeight(), heightBefore + TOUCH_SIZE);
  field.Unfocus();
  Rig.RunFrames(2);
  EXPECT_TRUE(footer.IsActive());
  EXPECT_EQ(listHeight(), heightBefore);
}

TEST_F(WidgetKit, DialogScrollsToCurrentChoice) {
  SetScreenSize(800, 320);
  auto& dialog = AddChoiceDialog(*Root);
  Choices choices;
  for (int i = 0; i < 9; ++i) choices.emplace_back("Language " + std::to_string(i), i);
  dialog.OpenDialog(choices, 7, DialogType::LanguageSelection);
  Rig.RunFrames(3);
  SceneObject* active = dialog.Content->Child(7);
  EXPECT_TRUE(active->FindChild("Tick"));
  const Rectangle window = RectOf(*dialog.Content->Parent()).ScreenRectangle();
  EXPECT_TRUE(window.Contains(RectOf(*active).ScreenRectangle().Centre()));
}

TEST_F(WidgetKit, ScreenStaysIfItWasNotLifted) {
  auto& screen = RectOf(AddRectangle(*Root, "screen")).Stretch();
  auto& lifter = screen.Object().Add<AboveKeyboardField>();
  lifter.ScreenRect = &screen;
  lifter.ReplaceFieldToDefaultPosition();
  EXPECT_EQ(screen.AnchoredPosition(), Vector2(0));
}

TEST_F(WidgetKit, DialogReportsEachChoiceOnce) {
  auto& dialog = InstantiateWith(
                     [](SceneObject& object) {
                       RectOf(object).Stretch();
                       auto& controller = object.Add<DialogWindowController>();
                       controller.Content = &AddRectangle(object, "Content");
                       controller.Content->Add<ListLayout>();
                       controller.Row = [](SceneObject& content) -> DialogField& {
                         return AddButton(content, "row", "").Object().Add<DialogField>();
                       };
                       controller.Separator = [](SceneObject& content) -> SceneObject& {
                         return AddRectangle(content, "separator");
                       };
                     },
                     "dialog", Root.Get())
                     ->Get<DialogWindowController>()[0];
  dialog.Object().SetActive(false);
  const auto addRow = [&](DialogType type) -> OptionWithDialog& {
    auto& button = AddButton(*Root, "option", "");
    auto& text = *button.Object().GetInChildren<TextGraphic>();
    return InstantiateWith(
               [&](SceneObject& object) {
                 auto& option = object.Add<OptionWithDialog>();
                 option.Dialog = &dialog;
                 option.StateName = &text;
                 option.Init({{"A", 1}, {"B", 2}, {"C", 3}}, 2, type);
               },
               "row", Root.Get())
        ->Get<OptionWithDialog>()[0];
  };
  auto& unitsRow = addRow(DialogType::MeasurementSystemSelection);
  auto& languageRow = addRow(DialogType::LanguageSelection);
  std::vector<int> chosenValues;
  unitsRow.OnValueChangeEvent.AddListener(&unitsRow, [&](int value) { chosenValues.push_back(value); });
  for (const int choice : {2, 4, 0}) {
    unitsRow.EnableDialog();
    unitsRow.EnableDialog();                      // reopened: the old rows are removed
    EXPECT_EQ(dialog.Content->ChildCount(), 5u);  // three rows, two separators
    dialog.Content->Child(static_cast<std::size_t>(choice))->Get<Button>()->Click();
    Rig.RunFrames();
  }
  EXPECT_EQ(chosenValues, (std::vector{2, 3, 1}));
  EXPECT_EQ(unitsRow.GetActiveFieldName(), "A");
  EXPECT_EQ(languageRow.GetActiveFieldName(), "B");
  unitsRow.EnableDialog();
  unitsRow.Object().SetActive(false);
  unitsRow.Object().SetActive(true);
  EXPECT_FALSE(dialog.GetActualData().IsDialogEnabled);

  const auto choose = [&] {
    Rig.Wait(0.4);  // longer than an accidental second tap takes
    Rig.Tap(Centre(*dialog.Content->GetInChildren<DialogField>()));
  };
  {
    const auto token = unitsRow.OnValueChangeEvent.Subscribe([&](int) { unitsRow.EnableDialog(); });
    unitsRow.EnableDialog();
    choose();  // the rows under the pointer are replaced
    EXPECT_EQ(chosenValues.size(), 4u);
  }
  languageRow.EnableDialog();
  languageRow.OnValueChangeEvent.AddListener(&languageRow, [this](int) { Destroy(Root); });  // as a new language does
  choose();
  EXPECT_FALSE(Root);
  EXPECT_EQ(Rig.LogCount("has been destroyed"), 0);
}

class FakeSystem : public ISystem {
 public:
  std::string DeviceName() const override { return ""; }
  std::string DeviceModel() const override { return ""; }
  std::string DeviceId() const override { return ""; }
  std::string OperatingSystem() const override { return ""; }
  std::string ApplicationVersion() const override { return ""; }
  std::string Language() const override { return "en"; }
  std::filesystem::path DataFolder() const override { return "."; }
  bool IsNetworkReachable() const override { return true; }
  void OpenBrowser(const std::string& address) override { Opened = address; }
  void KeepScreenOn(bool) override {}
  void Vibrate(double) override {}
  void Quit() override {}
  std::string Opened;
};

TEST_F(WidgetKit, OpensOnlyWebAddresses) {
  const auto system = std::make_shared<FakeSystem>();
  CurrentPhone().System = system;
  auto& button = AddButton(*Root, "link", "");
  auto& link = button.Object().Add<Hyperlink>();
  Rig.RunFrames();
  const std::vector<std::pair<std::string, std::string>> cases{{"HTTPS://Example.org/A b", "HTTPS://Example.org/A%20b"},
                                                               {"http://a", "http://a"},
                                                               {"httpfoo", ""},
                                                               {"file:///etc/passwd", ""}};
  for (const auto& [text, opened] : cases) {
    system->Opened = "";
    button.Object().GetInChildren<TextGraphic>()->SetText(text);
    link.OnClick();
    EXPECT_EQ(system->Opened, opened) << text;
    EXPECT_EQ(Hyperlink::Opens(text), !opened.empty()) << text;
  }
}

TEST_F(WidgetKit, GreyOutMakesImagesTransparent) {
  auto& image = AddImage(*Root, "image", {1, 0, 0, 0.9f});
  auto& greyOut = image.Object().Add<ImagesGreyOut>();
  EXPECT_FALSE(greyOut.IsNotGreyOut());
  greyOut.AddConfig(&image);
  EXPECT_TRUE(greyOut.IsNotGreyOut());
  greyOut.SetGreyOutAlpha();
  EXPECT_EQ(image.Tint(), (Colour{1, 0, 0, 0.5f}));
  greyOut.SetNormalAlpha();
  EXPECT_EQ(image.Tint().A, 0.9f);
}

TEST_F(WidgetKit, FillingTimerEndsOnce) {
  auto& circle = AddImage(*Root, "circle");
  auto& timer = circle.Object().Add<FillingTimerController>();
  timer.CircleImage = &circle;
  timer.ResetTimer();
  int endCount = 0;
  timer.OnTimerEnd.AddListener(&timer, [&] { ++endCount; });
  Rig.Wait(2.9);
  EXPECT_EQ(circle.FillAmount(), 0);
  Rig.Wait(2.7);
  EXPECT_NEAR(circle.FillAmount(), 0.5, 0.02);
  timer.OnTimerEnd.AddListener(&timer, [&circle] { Destroy(Ref<SceneObject>(&circle.Object())); });
  Rig.Wait(2.7);
  EXPECT_EQ(endCount, 1);
  EXPECT_EQ(Rig.LogCount("has been destroyed"), 0);

  auto& disclaimer = InstantiateWith([](SceneObject& object) { object.Add<DisclaimerController>(); }, "disclaimer")
                         ->Get<DisclaimerController>()[0];
  const Ref<SceneObject> overlay = &disclaimer.Object();
  Rig.Wait(4.9);
  EXPECT_TRUE(overlay);
  Rig.Wait(0.4);
  EXPECT_FALSE(overlay);
}

// The countdown of a button has just closed the screen when the user taps the button. The tap must have no effect.
TEST_F(WidgetKit, IgnoresLateTapAfterCountdown) {
  const auto addButton = [&](const char* name) -> Button& {
    auto& button = AddButton(*Root, name, name);
    RectOf(button.Object()).SetSizeDelta(Vector2(TOUCH_SIZE));
    return button;
  };
  auto &newButton = addButton("map"), &closingButton = addButton("done");
  newButton.Object().SetActive(false);
  auto& countdown = AddCountdown(closingButton.Object());
  countdown.OnTimerEnd.AddListener(&newButton, [&] {
    closingButton.Object().SetActive(false);
    newButton.Object().SetActive(true);
  });
  int clicks = 0;
  const auto token = newButton.Clicked.Subscribe([&] { ++clicks; });
  EXPECT_EQ(countdown.CircleImage->FillAmount(), 0);
  Rig.Wait(countdown.DelayTime + countdown.AnimationTime / 2);
  EXPECT_NEAR(countdown.CircleImage->FillAmount(), 0.5f, 0.05f);
  ASSERT_TRUE(Rig.RunUntil([&] { return newButton.Object().IsActive(); }, 10));
  const Vector2 position = Centre(newButton) + Vector2(20, 20);
  Rig.Wait(0.25);
  Rig.Tap(position);
  EXPECT_EQ(clicks, 0);
  Rig.Wait(0.5);
  Rig.Tap(position);
  EXPECT_EQ(clicks, 1);
}

// On tablets, the sheet has its maximum width. On phones, it fills the width between its anchors.
TEST_F(WidgetKit, LimitsSheetWidthOnTablets) {
  auto& sheet = RectOf(AddRectangle(*Root, "sheet"));
  sheet.Stretch(8, 0, 8, 0);
  sheet.Object().Add<SheetWidthLimiter>();
  const struct {
    int Screen;
    float AnchorWidth;  // the distance between its anchors, as a ratio of the screen
    float Left, Width;
  } cases[]{{1200, 1, 320, 560}, {400, 1, 8, 384}, {1200, 0.6f, 8, 560}, {800, 0.5f, 8, 384}, {400, 1, 8, 384}};
  for (const auto& [screen, anchorWidth, left, width] : cases) {
    SetScreenSize(screen, 800);
    sheet.SetAnchors({0, 0}, {anchorWidth, 1});
    Rig.RunFrames(2);
    EXPECT_NEAR(sheet.ScreenRectangle().Minimum.x, left, 0.1) << screen;
    EXPECT_NEAR(sheet.Size().x, width, 0.1) << screen;
  }
}

TEST_F(WidgetKit, DragAnywhereOnAreaMovesSlider) {
  auto& area = AddImage(*Root, "area");
  RectOf(area.Object()).Stretch();
  auto& slider = AddSlider(*Root, "slider");
  auto& controller = area.Object().Add<SliderController>();
  controller.Slider = &slider;
  controller.DragArea = &area.Object().Add<PointerGesture>();
  std::vector<float> values;
  controller.ValueChanged.AddListener(&controller, [&](float value) { values.push_back(value); });
  Rig.RunFrames();
  controller.InitData(1);
  Rig.Press({50, 100});
  Rig.MoveTo({50, 1000});  // beyond the end of the slider
  Rig.MoveTo({50, 900});   // moves back at once
  Rig.Lift({50, 900});
  ASSERT_GE(values.size(), 2u);
  EXPECT_NEAR(values.back(), 0.8, 1e-4);
  controller.ResetValue();
  EXPECT_EQ(values.back(), 1);
}

// Taps, flicks, rotations and keyboards in random order. Afterwards, the screen must still react to taps.
TEST_F(WidgetKit, ScreenReactsAfterRandomInput) {
  auto& swipe = AddSwipeScreen(*Root);
  auto& blocker = AddImage(*Root, "blocker", CLEAR);
  RectOf(blocker.Object()).Stretch();
  blocker.Object().SetActive(false);
  swipe.InteractionBlocker = &blocker.Object();
  auto& screen = RectOf(*Root);
  auto& lifter = Root->Add<AboveKeyboardField>();
  lifter.ScreenRect = &RectOf(swipe.Object());
  lifter.MainCanvasRect = &screen;
  lifter.InteractionBlocker = &blocker.Object();
  std::vector<InputField*> fields;
  for (int i = 0; i < 3; ++i) {
    auto& image = AddImage(swipe.Object(), "field", FIELD_COLOUR);
    RectOf(image.Object()).Place({0.5f, 1}, {200, 50}, {0, -100.0f * static_cast<float>(i)});
    auto& field = image.Object().Add<FocusInputField>();
    field.OnSelectEvent.AddListener(&lifter, [&lifter](RectTransform& rect) { lifter.PlaceFieldAboveKeyboard(&rect); });
    field.OnDeselectEvent.AddListener(&lifter, &AboveKeyboardField::ReplaceFieldToDefaultPosition);
    fields.push_back(&field);
  }
  std::mt19937 random(7);
  const auto randomBelow = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
  const auto randomPosition = [&] { return Vector2(randomBelow(400), randomBelow(800)); };
  for (int i = 0; i < 3000; ++i) {
    switch (randomBelow(8)) {
      case 0: Rig.Tap(randomPosition()); break;
      case 1: Rig.Tap(Centre(*fields[static_cast<std::size_t>(randomBelow(3))])); break;
      case 2: {
        const Vector2 from = randomPosition();
        Rig.Press(from);
        Rig.Lift(from + Vector2(0, randomBelow(2) ? 320 : -320));
        break;
      }
      case 3:
        if (!Screen->IsLocked) Turn(static_cast<ScreenOrientation>(randomBelow(4)));
        break;
      case 4: Screen->KeyboardPixels = static_cast<float>(randomBelow(3) * 150); break;
      case 5: swipe.ForcedStop(); break;
      case 6:  // hides and shows the screen, as a rotation does
        swipe.Object().SetActive(false);
        Rig.RunFrames(randomBelow(3));
        swipe.Object().SetActive(true);
        break;
      default: Rig.RunFrames(randomBelow(40));
    }
  }
  Rig.Tap({1, 1});
  Rig.Wait(3.4);
  for (InputField* field : fields) field->Unfocus();
  Rig.Wait(3.4);
  EXPECT_FALSE(blocker.Object().IsActive());
  EXPECT_FALSE(Screen->IsLocked);
  auto& button = AddButton(*Root, "after all", "");
  int clicks = 0;
  button.Clicked.AddListener(&button, [&] { ++clicks; });
  Rig.Tap(Centre(button));
  EXPECT_EQ(clicks, 1);
}

}  // namespace
}  // namespace plom
