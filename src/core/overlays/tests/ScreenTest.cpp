// Tests of short messages ("toasts") and of the loading overlay.
#include "LoaderController.h"
#include "Localisation.h"
#include "NotificationController.h"
#include "NotificationManager.h"
#include "PlacemarksRequestNotificationsDecorator.h"
#include "PlomTest.h"
#include "Scene.h"
#include "ToastLayout.h"
#include "Widgets.h"

namespace plom {
namespace {

// Gives each test a scene with a canvas and the notification area built on it. The checks read the
// toasts back from the scene, by their texts or their rectangles, so they cover what is displayed
// and not only what the manager remembers.
class ScreenTest : public PlomTest {
 protected:
  ScreenTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    const auto canvasObject = SceneObject::Create("Screen");
    canvasObject->Add<Canvas>();
    NotificationArea = Instantiate(&BuildNotificationArea, "Notifications", canvasObject.Get());
    ToastManager = NotificationArea->Get<NotificationManager>();
  }

  // Collects the texts from the controllers that exist in the scene at this moment. Expectations
  // with two texts therefore also depend on the order in which FindComponents returns the toasts.
  std::vector<std::string> ToastTexts() const {
    std::vector<std::string> texts;
    for (const auto* toast : FindComponents<NotificationController>()) texts.push_back(toast->NotificationText->Text());
    return texts;
  }
  using Texts = std::vector<std::string>;

  Ref<SceneObject> NotificationArea;
  Ref<NotificationManager> ToastManager;
};

TEST_F(ScreenTest, ShortToastsDisappearAfterFiveSeconds) {
  // Three calls give two toasts: the repeated warning is dropped, but the info with the same text
  // is kept. A message counts as a duplicate only if both its type and its text match.
  ToastManager->ShowNotification(NotificationType::Warning, "low");
  ToastManager->ShowNotification(NotificationType::Warning, "low");
  ToastManager->ShowNotification(NotificationType::Info, "low");
  EXPECT_EQ(ToastTexts(), (Texts{"low", "low"}));
  Wait(4.8);
  EXPECT_EQ(ToastTexts().size(), 2u);
  // The total is now 4.8 + 0.5 = 5.3 s, just past the lifetime of 5 s.
  Wait(0.5);
  EXPECT_EQ(ToastTexts(), Texts());
  // Duplicates are dropped only while the earlier message is still current, so the same warning
  // can appear again after it has expired.
  ToastManager->ShowNotification(NotificationType::Warning, "low");
  EXPECT_EQ(ToastTexts(), Texts{"low"});
  EXPECT_THROW(ToastManager->ShowNotification(NotificationType::Custom, "no template"), std::out_of_range);
}

// The user takes a phone call while a toast is visible. Only the time in the foreground counts for its 5 s.
TEST_F(ScreenTest, ToastTimePausesInBackground) {
  ToastManager->ShowNotification(NotificationType::Warning, "please check");
  Wait(2);
  Rig.TheEngine().NotifyPause(true);
  Wait(100);
  Rig.TheEngine().NotifyPause(false);
  // 2 s before and 2 s after the pause make 4 s, so the toast must still be there. The next 1.5 s
  // bring the total to 5.5 s.
  Wait(2);
  EXPECT_EQ(ToastTexts(), Texts{"please check"});
  Wait(1.5);
  EXPECT_EQ(ToastTexts(), Texts());
}

TEST_F(ScreenTest, PermanentToastsStayUntilHidden) {
  const Guid firstToastId = ToastManager->ShowNotificationPermanent(NotificationType::Info, "busy");
  // A repeated permanent message returns the id of the visible toast, so both callers hold the
  // same id and one call to HideNotification ends it for both.
  EXPECT_EQ(ToastManager->ShowNotificationPermanent(NotificationType::Info, "busy"), firstToastId);
  Wait(60);
  EXPECT_EQ(ToastTexts(), Texts{"busy"});

  ToastManager->ShowNotification(NotificationType::Info, "short");  // removes "busy" from the list of recent messages
  const Guid secondToastId = ToastManager->ShowNotificationPermanent(NotificationType::Info, "busy");
  EXPECT_NE(secondToastId, firstToastId);
  // "short" is already visible as a toast with a time limit. The permanent request adds nothing
  // and returns an empty id, so callers must be prepared to get no id.
  EXPECT_TRUE(ToastManager->ShowNotificationPermanent(NotificationType::Info, "short").IsEmpty());
  // Hiding must tolerate an id that is already hidden and an empty id. Neither call may remove the
  // second "busy", which has an id of its own.
  ToastManager->HideNotification(firstToastId);
  ToastManager->HideNotification(firstToastId);
  ToastManager->HideNotification({});
  EXPECT_EQ(ToastTexts(), (Texts{"short", "busy"}));

  const auto progressBar = SceneObject::Create("bar"), unusedBar = SceneObject::Create("other");
  // The manager attaches the given object to the notification area and destroys it when the toast
  // is hidden. If the key "Progress" is already in use, the new object is left without a parent
  // and the first id is returned.
  const Guid progressBarId = ToastManager->ShowCustomNotificationPermanent(progressBar, "Progress");
  EXPECT_EQ(ToastManager->ShowCustomNotificationPermanent(unusedBar, "Progress"), progressBarId);
  EXPECT_EQ(progressBar->Parent(), NotificationArea.Get());
  EXPECT_EQ(unusedBar->Parent(), nullptr);
  ToastManager->HideNotification(progressBarId);
  EXPECT_FALSE(progressBar);
}

// Toasts are as wide as the free space on the screen allows. They move if a panel opens at their position.
TEST_F(ScreenTest, ToastsUseTopmostFreePosition) {
  struct Case {
    std::string Name;
    Vector2 ScreenSize;
    std::vector<Rectangle> ImageAreas;  // pixels, from the lower left corner
    float ExpectedToastTop;             // pixels from the upper edge
  };
  const auto canvasObject = SceneObject::Create("Work");
  canvasObject->Add<Canvas>().Order = -1;
  // The anchor {0, 0} is the lower left corner, so the minimum of the area serves directly as the
  // offset.
  const auto addImage = [&](const Rectangle& imageArea) {
    RectOf(AddImage(*canvasObject, "Thing", BLACK).Object()).PlaceAtAnchor({0, 0}, imageArea.Size(), imageArea.Minimum);
  };
  const Rectangle cornerButtonArea{{260, 580}, {320, 640}};
  // The button's lower edge is 640 - 580 = 60 pixels from the top, and a gap of 8 gives 68. The
  // card ends 640 - 400 = 240 pixels from the top, so the toast starts just below that. The form
  // alone leaves 640 - 330 = 310 pixels of width, enough for a toast at the top margin of 12. The
  // wider form leaves 160 pixels beside the button, so the toast goes below the button.
  for (const auto& [name, screenSize, imageAreas, expectedToastTop] :
       {Case{"empty", {320, 640}, {}, 12}, Case{"button", {320, 640}, {cornerButtonArea}, 68},
        Case{"card", {320, 640}, {cornerButtonArea, {{0, 400}, {320, 550}}}, 244},
        Case{"form", {640, 320}, {{{0, 0}, {330, 320}}}, 12},
        Case{"form and button", {640, 320}, {{{0, 0}, {420, 320}}, {{580, 260}, {640, 320}}}, 68}}) {
    SCOPED_TRACE(name);
    SetScreenSize(static_cast<int>(screenSize.x), static_cast<int>(screenSize.y));
    // The toast is placed on the empty screen first and the images are added afterwards, so each
    // case with images also tests that a visible toast reacts to them.
    const Guid toastId = ToastManager->ShowNotificationPermanent(NotificationType::Info, "Low");
    Rig.RunFrames(1);
    for (const Rectangle& imageArea : imageAreas) addImage(imageArea);
    Wait(1);
    const Rectangle toastArea = RectOf(*NotificationArea->Child(0)).ScreenRectangle();
    EXPECT_NEAR(screenSize.y - toastArea.Maximum.y, expectedToastTop, 8);
    EXPECT_GE(toastArea.Minimum.x, 0);
    EXPECT_LE(toastArea.Maximum.x, screenSize.x);
    for (const Rectangle& imageArea : imageAreas) EXPECT_FALSE(imageArea.Overlaps(toastArea));
    while (canvasObject->ChildCount() > 0) DestroyNow(Ref<SceneObject>(canvasObject->Child(0)));
    // The next case reads Child(0) again, so the toast of this case must be gone from the area
    // before then.
    ToastManager->HideNotification(toastId);
    Rig.RunFrames(2);
  }

  // The second image fills the screen, so the user cannot use the first one. Toasts must only avoid the third image.
  addImage({{0, 20}, {640, 320}});
  addImage({{0, 0}, {640, 320}});
  // The screen is still 640 x 320 from the last case. This image covers only the lower half, up to
  // 160, so the toast can stay at the top, at 320 - 12 = 308.
  addImage({{0, 0}, {640, 160}});
  ToastManager->ShowNotification(NotificationType::Info, "Low");
  Rig.RunFrames(1);
  EXPECT_EQ(RectOf(*NotificationArea->Child(0)).ScreenRectangle().Maximum.y, 308);
  ToastManager->ShowNotification(NotificationType::Info, "Lower");
  Rig.RunFrames(1);
  // The second toast must lie completely below the first one: its upper edge is lower than the
  // other's lower edge.
  EXPECT_LT(RectOf(*NotificationArea->Child(1)).ScreenRectangle().Maximum.y,
            RectOf(*NotificationArea->Child(0)).ScreenRectangle().Minimum.y);
}

TEST_F(ScreenTest, MeasuresShareOfScreenCoveredByLargestPanel) {
  SetScreenSize(320, 640);
  const auto canvasObject = SceneObject::Create("Work");
  canvasObject->Add<Canvas>().Order = -1;
  const auto& toastLayout = *NotificationArea->Get<ToastLayout>();
  const auto addImage = [&](const char* name, const Vector2& size) -> ImageGraphic& {
    auto& image = AddImage(*canvasObject, name, WHITE);
    RectOf(image.Object()).PlaceAtAnchor({0, 0}, size);
    return image;
  };
  ToastManager->ShowNotificationPermanent(NotificationType::Info, "No sheet");
  // One button covers 56 * 56 / (320 * 640), about 0.015 of the screen, and all eight together
  // about 0.12. A result below 0.02 shows that the areas are not added up.
  for (int i = 0; i < 8; ++i) addImage("Button", {56, 56});
  EXPECT_LT(toastLayout.ScreenRatioOfLargestPanel(), 0.02f);
  addImage("Sheet", {320, 320});
  // 320 * 320 is half of 320 * 640. No frame runs between adding an image and measuring, so the
  // ratio has to be computed from the current scene at each call.
  EXPECT_NEAR(toastLayout.ScreenRatioOfLargestPanel(), 0.5f, 0.01f);
  auto& fullScreenImage = addImage("Veil", {320, 640});
  fullScreenImage.IsHittable = false;  // the user can tap through the image, such as the frame of a photo
  EXPECT_NEAR(toastLayout.ScreenRatioOfLargestPanel(), 0.5f, 0.01f);
  fullScreenImage.IsHittable = true;
  // The dialog is added last but covers only about a tenth of the screen, so the full-screen image
  // must remain the largest panel.
  addImage("Dialog", {200, 100});
  EXPECT_NEAR(toastLayout.ScreenRatioOfLargestPanel(), 1, 0.01f);
}

// A panel leaves too little space for the toasts, so they must cover it, but not its close button.
TEST_F(ScreenTest, ToastsCoverPanelButNotItsButtons) {
  SetScreenSize(320, 640);
  const auto canvasObject = SceneObject::Create("Menu");
  canvasObject->Add<Canvas>().Order = -1;
  const Guid permanentToastId = ToastManager->ShowNotificationPermanent(NotificationType::Info, "Models");
  ToastManager->ShowNotification(NotificationType::Info, "Low");
  Rig.RunFrames(1);
  // The sheet leaves 640 - 530 = 110 pixels free at the top for two toasts.
  RectOf(AddImage(*canvasObject, "Sheet", WHITE).Object()).PlaceAtAnchor({0, 0}, {320, 530});
  // The image is transparent, yet its button must be avoided. It takes the upper right corner of
  // the sheet, from 474 to 530.
  SceneObject& closeButton = AddImage(*canvasObject, "Close", TRANSPARENT).Object();
  closeButton.Add<Button>();
  RectOf(closeButton).PlaceAtAnchor({0, 0}, Vector2(56), {264, 474});
  // The rows are buttons too, and the highest ends at 330 + 100 = 430. Between 430 and the sheet's
  // edge at 530, the close button is the only button.
  for (int i = 0; i < 4; ++i)
    RectOf(AddButton(*canvasObject, "Row", "").Object())
        .PlaceAtAnchor({0, 0}, {320, 100}, {0, static_cast<float>(i) * 110});
  Wait(1);
  for (SceneObject* toast : NotificationArea->Children())
    EXPECT_FALSE(RectOf(*toast).ScreenRectangle().Overlaps(RectOf(closeButton).ScreenRectangle()));
  ToastManager->HideNotification(permanentToastId);
}

// A form leaves a narrow column free, which is too low for both toasts.
TEST_F(ScreenTest, LongToastsStayOnScreen) {
  SetScreenSize(640, 320);
  const auto canvasObject = SceneObject::Create("Work");
  canvasObject->Add<Canvas>().Order = -1;
  // The free column is 640 - 380 = 260 pixels wide.
  RectOf(AddImage(*canvasObject, "Form", WHITE).Object()).PlaceAtAnchor({0, 0}, {380, 320});
  std::string longText;
  for (int i = 0; i < 20; ++i) longText += "too dark ";
  // Both toasts are either laid out in the same frame, or the second arrives when the first
  // already has its position. Neither order may push one below the lower edge.
  for (const bool appearTogether : {true, false}) {
    SCOPED_TRACE(appearTogether);
    ToastManager->ShowNotification(NotificationType::Info, longText);
    if (!appearTogether) Rig.RunFrames(2);
    // The type differs from the first toast's, because the same type and text would be dropped as
    // a duplicate.
    ToastManager->ShowNotification(NotificationType::Warning, longText);
    Rig.RunFrames(2);
    ASSERT_EQ(NotificationArea->ChildCount(), 2u);
    for (SceneObject* toast : NotificationArea->Children()) EXPECT_GE(RectOf(*toast).ScreenRectangle().Minimum.y, 0);
    // 6 s outlast the lifetime of 5 s, so the next pass starts with an empty area and its child
    // count is right.
    Wait(6);
  }

  // Three of them do not fit, even if they cover the form. At least the first ones are visible.
  for (const auto type : {NotificationType::Info, NotificationType::Warning, NotificationType::Error})
    ToastManager->ShowNotification(type, longText);
  Rig.RunFrames(2);
  const Rectangle firstToastArea = RectOf(*NotificationArea->Child(0)).ScreenRectangle();
  EXPECT_EQ(firstToastArea.Maximum.y, 308);
  // 340 pixels are more than the free column of 260, so the toast has to extend over the form.
  EXPECT_EQ(firstToastArea.Size().x, 340);
}

TEST_F(ScreenTest, ToastsCoverMapRatherThanButtons) {
  SetScreenSize(320, 640);
  const auto canvasObject = SceneObject::Create("Map");
  canvasObject->Add<Canvas>().Order = -1;
  SceneObject& map = AddRectangle(*canvasObject, "Moved");
  map.Add<TransformGesture>();
  RectOf(map).FillParent();
  // The division is in floating point, so each marker lies 20 / 16 = 1.25 pixels higher than the
  // one before. In each of the 16 columns, the next marker follows exactly 20 pixels higher, which
  // leaves no vertical gap.
  for (int i = 0; i < 400; ++i)  // markers are everywhere except at the bottom
    RectOf(AddImage(map, "Marker", BLACK).Object())
        .PlaceAtAnchor({0, 0}, Vector2(20), {static_cast<float>(i % 16) * 20, 140 + static_cast<float>(i) / 16 * 20});
  const Rectangle userMarkerArea{{150, 420}, {170, 440}};
  SceneObject& userMarker = AddImage(map, "User", WHITE).Object();
  // This component sets the marker apart from the 400 others: toasts may cover those, but not this
  // one.
  userMarker.Add<AvoidedByToasts>();
  RectOf(userMarker).PlaceAtAnchor({0, 0}, userMarkerArea.Size(), userMarkerArea.Minimum);
  // The second button fills the strip below the markers up to 130, and the lowest marker starts at
  // 140. The remaining 10 pixels hold no toast, so the toasts have to cover a part of the map.
  const Rectangle buttonAreas[]{{{260, 580}, {320, 640}}, {{0, 0}, {320, 130}}};
  for (const Rectangle& buttonArea : buttonAreas)
    RectOf(AddButton(*canvasObject, "Button", "").Object())
        .PlaceAtAnchor({0, 0}, buttonArea.Size(), buttonArea.Minimum);
  for (const char* text : {"One", "Two", "Three"}) {
    ToastManager->ShowNotification(NotificationType::Info, text);
    // The frames between the messages let each toast take its place before the next one arrives.
    Rig.RunFrames(3);
  }
  Rectangle previousToastArea;
  for (int i = 0; i < 3; ++i) {
    const Rectangle toastArea = RectOf(*NotificationArea->Child(static_cast<std::size_t>(i))).ScreenRectangle();
    for (const Rectangle& buttonArea : buttonAreas) EXPECT_FALSE(buttonArea.Overlaps(toastArea)) << i;
    EXPECT_FALSE(userMarkerArea.Overlaps(toastArea)) << i;
    if (i > 0) {
      // Toasts form one column with a gap of 8 pixels and a common left edge, even though each
      // arrived separately.
      EXPECT_NEAR(previousToastArea.Minimum.y - toastArea.Maximum.y, 8, 0.5) << i;
      EXPECT_EQ(previousToastArea.Minimum.x, toastArea.Minimum.x) << i;
    }
    previousToastArea = toastArea;
  }
}

// Waits one second, then delivers a result with the given status, or throws if there is none. The
// status is passed by value because the coroutine reads it only after it has been resumed.
RoutineOf<PlacemarksSearchResultPtr> SimulateSearch(std::optional<PlacemarksSearchStatus> status) {
  co_yield Seconds{1};
  if (!status) throw std::runtime_error("no network");
  auto result = std::make_shared<PlacemarksSearchResult>();
  result->Status = *status;
  co_yield PlacemarksSearchResultPtr(result);
}

TEST_F(ScreenTest, ShowsSearchProgressAndOutcome) {
  struct Case {
    std::optional<PlacemarksSearchStatus> Status;
    Texts ExpectedTexts;
  };
  for (const auto& [status, expectedTexts] :
       {Case{PlacemarksSearchStatus::Success, {}},
        {PlacemarksSearchStatus::PartialSuccess, {"Incomplete: pipes and cables may be missing."}},
        {PlacemarksSearchStatus::GisUnavailable, {"GIS not available: pipes and cables may be missing."}},
        {std::nullopt, {"Not loaded: pipes and cables may be missing."}}}) {
    bool hasCalledContinuation = false;
    PlacemarksRequestNotificationsDecorator decorator(AsTask(SimulateSearch(status)));
    RunCoroutine(decorator.Decorate([&](const auto&) { hasCalledContinuation = true; }), *ToastManager);
    // The progress toast must be there as soon as the coroutine starts, before a frame has run.
    EXPECT_EQ(ToastTexts(), Texts{"Loading GIS data…"});
    // The simulated search takes 1 s, so the limit of 2 s is enough. The continuation must also be
    // called if the search throws.
    Rig.RunUntil([&] { return hasCalledContinuation; }, 2);
    // The progress toast is gone by now. Success leaves no toast, and each other outcome leaves
    // exactly one.
    EXPECT_EQ(ToastTexts(), expectedTexts);
    decorator.Dispose();
    Wait(6);
  }
}

// Each response of the server reports the same missing records. The user is warned only about new ones.
TEST_F(ScreenTest, WarnsOnceAboutMissingRecord) {
  const Texts warningTexts{"Incomplete: pipes and cables may be missing."};
  // The third step repeats "a" and stays silent, the fourth warns because of "b", and the last has
  // the same ids in another order, which is nothing new.
  for (const auto& [recordIds, expectedTexts] : {std::pair{Texts{}, Texts{}},
                                                 {{"a"}, warningTexts},
                                                 {{"a"}, {}},
                                                 {{"a", "b"}, warningTexts},
                                                 {{"b", "a"}, {}}}) {
    WarnAboutMissingRecords(recordIds);
    EXPECT_EQ(ToastTexts(), expectedTexts);
    // The warning has to expire first, or it would still be listed in the next step, which may
    // expect none.
    Wait(6);
  }
}

class LoaderTest : public ScreenTest {
 protected:
  // The object's name is part of the message that the loader logs at a timeout, and a test below
  // compares it.
  LoaderController& Loader = SceneObject::Create("Map")->Add<LoaderController>();
};

TEST_F(LoaderTest, OverlayStaysUntilLastOperationEnds) {
  // Hiding without a previous ShowLoader must not count. If it lowered the count to -1, two calls
  // to show and one to hide would give 0, and the overlay would disappear too early.
  Loader.HideLoader();
  Loader.ShowLoader();
  Loader.ShowLoader();
  Loader.HideLoader();
  Rig.RunFrames(2);
  ASSERT_TRUE(Loader.IsShown());
  const SceneObject& valve = *Loader.Object().FindByPath("Loader/LoaderCanvas/Valve");
  const float previousAngle = valve.LocalEuler().z;
  Rig.RunFrames(1, 0.1);
  // Adding 360 before fmod handles the wrap at zero: from 5 to 355 degrees, 5 - 355 + 360 = 10.
  // Without a wrap, 100 - 90 + 360 = 370 also gives 10.
  EXPECT_NEAR(std::fmod(previousAngle - valve.LocalEuler().z + 360, 360), 10, 0.01);  // clockwise
  Loader.HideLoader();
  EXPECT_FALSE(Loader.IsShown());
}

TEST_F(LoaderTest, TimeoutHidesOverlayAfter45Seconds) {
  Loader.ShowLoader();
  Wait(40);
  // The second call restarts the timeout. 84 s after the first call the overlay is still shown,
  // and it disappears only when 44 + 3 = 47 s have passed since the second. The timeout ends both
  // operations at once.
  Loader.ShowLoader();
  Wait(44);
  EXPECT_TRUE(Loader.IsShown());
  Wait(3);
  EXPECT_FALSE(Loader.IsShown());
  EXPECT_EQ(Rig.LogCount("LoaderController: Loader Map is timed out. False"), 1);

  int timeoutCount = 0;
  // With this switch, a timeout calls the listeners and keeps the overlay, and the next 45 s
  // begin. In 100 s that happens at 45 and 90.
  Loader.WithTimoutNotification = true;
  Loader.OnLoaderTimout.AddListener(&Loader, [&] {
    if (++timeoutCount == 3) throw std::runtime_error("listener");
  });
  Loader.ShowLoader();
  Wait(100);
  EXPECT_EQ(timeoutCount, 2);
  EXPECT_TRUE(Loader.IsShown());
  // The third timeout comes at 135 s. Its listener throws, and the loader must then log the
  // exception and hide the overlay rather than leave the screen blocked.
  Wait(45);
  EXPECT_FALSE(Loader.IsShown());
  EXPECT_EQ(Rig.LogCount("Exception at the loader."), 1);
}

// The application may or may not run frames in the background. The time in the background must never count.
TEST_F(LoaderTest, TimeoutPausesInBackground) {
  Loader.ShowLoader();
  for (const bool hasFramesInBackground : {true, false}) {
    Wait(20);
    Rig.TheEngine().NotifyPause(true);
    // The first pass runs frames while paused, the second moves the clock without any frame. Each
    // adds 20 s in the foreground, so 40 of the 45 s are used up after the loop.
    hasFramesInBackground ? Wait(200) : Rig.AdvanceWithoutFrames(200);
    Rig.TheEngine().NotifyPause(false);
  }
  // 43 s in the foreground are below the limit, and the next 3 s make 46.
  Wait(3);
  EXPECT_TRUE(Loader.IsShown());
  Wait(3);
  EXPECT_FALSE(Loader.IsShown());
}

TEST_F(LoaderTest, CancelButtonRequiresCancelFunction) {
  int cancelCount = 0;
  const auto findCancelButton = [&] { return Loader.Object().FindByPath("Loader/CancelCanvas/CancelButton"); };
  Loader.ShowLoader();
  Wait(2);
  EXPECT_FALSE(findCancelButton()->IsActive());
  Loader.SetCancelFunction([&] {
    ++cancelCount;
    Loader.HideLoader();
  });
  // The overlay has been visible for 2 s, but setting the function does not show the button at
  // once. It follows within the next 1.5 s.
  EXPECT_FALSE(findCancelButton()->IsActive());
  Wait(1.5);
  ASSERT_TRUE(findCancelButton()->IsActive());
  // An empty function removes the button immediately, without waiting for a frame.
  Loader.SetCancelFunction({});
  EXPECT_FALSE(findCancelButton()->IsActive());
  Loader.SetCancelFunction([&] {
    ++cancelCount;
    Loader.HideLoader();
  });
  Wait(1.5);
  findCancelButton()->Get<Button>()->Click();
  EXPECT_EQ(cancelCount, 1);
  EXPECT_FALSE(Loader.IsShown());
  // Hiding the overlay also discards the cancel function, so the next operation does not offer to
  // cancel the previous one.
  Loader.ShowLoader();
  Wait(2);
  EXPECT_FALSE(findCancelButton()->IsActive());
}

}  // namespace
}  // namespace plom
