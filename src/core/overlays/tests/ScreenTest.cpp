// What shows over the screen: toasts and the loading overlay.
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

class ScreenTest : public PlomTest {
 protected:
  ScreenTest() {
    LoadLocalisation(ResourceFolder() / "Localisation");
    const auto screen = SceneObject::Create("Screen");
    screen->Add<Canvas>();
    Area = Instantiate(&BuildNotificationArea, "Notifications", screen.Get());
    Toasts = Area->Get<NotificationManager>();
  }

  // The text of every toast on the screen.
  std::vector<std::string> Shown() const {
    std::vector<std::string> shown;
    for (const auto* toast : FindComponents<NotificationController>()) shown.push_back(toast->NotificationText->Text());
    return shown;
  }
  using Texts = std::vector<std::string>;

  Ref<SceneObject> Area;
  Ref<NotificationManager> Toasts;
};

TEST_F(ScreenTest, ShortToastsGoAfterFiveSecondsAndAreNotRepeated) {
  Toasts->ShowNotification(NotificationType::Warning, "low");
  Toasts->ShowNotification(NotificationType::Warning, "low");
  Toasts->ShowNotification(NotificationType::Info, "low");
  EXPECT_EQ(Shown(), (Texts{"low", "low"}));
  Wait(4.8);
  EXPECT_EQ(Shown().size(), 2u);
  Wait(0.5);
  EXPECT_EQ(Shown(), Texts());
  Toasts->ShowNotification(NotificationType::Warning, "low");
  EXPECT_EQ(Shown(), Texts{"low"});
  EXPECT_THROW(Toasts->ShowNotification(NotificationType::Custom, "no template"), std::out_of_range);
}

// He sends something and takes a call at once.
TEST_F(ScreenTest, NobodyReadsAToastWhileTheApplicationRests) {
  Toasts->ShowNotification(NotificationType::Warning, "please check");
  Wait(2);
  Rig.TheEngine().NotifyPause(true);
  Wait(100);
  Rig.TheEngine().NotifyPause(false);
  Wait(2);
  EXPECT_EQ(Shown(), Texts{"please check"});
  Wait(1.5);
  EXPECT_EQ(Shown(), Texts());
}

TEST_F(ScreenTest, PermanentToastsStayUntilTheyAreHidden) {
  const Guid first = Toasts->ShowNotificationPermanent(NotificationType::Info, "busy");
  EXPECT_EQ(Toasts->ShowNotificationPermanent(NotificationType::Info, "busy"), first);
  Wait(60);
  EXPECT_EQ(Shown(), Texts{"busy"});

  Toasts->ShowNotification(NotificationType::Info, "short");  // forgets what is older than 5 s
  const Guid second = Toasts->ShowNotificationPermanent(NotificationType::Info, "busy");
  EXPECT_NE(second, first);
  EXPECT_TRUE(Toasts->ShowNotificationPermanent(NotificationType::Info, "short").IsEmpty());
  Toasts->HideNotification(first);
  Toasts->HideNotification(first);
  Toasts->HideNotification({});
  EXPECT_EQ(Shown(), (Texts{"short", "busy"}));

  const auto bar = SceneObject::Create("bar"), other = SceneObject::Create("other");
  const Guid custom = Toasts->ShowCustomNotificationPermanent(bar, "Progress");
  EXPECT_EQ(Toasts->ShowCustomNotificationPermanent(other, "Progress"), custom);
  EXPECT_EQ(bar->Parent(), Area.Get());
  EXPECT_EQ(other->Parent(), nullptr);
  Toasts->HideNotification(custom);
  EXPECT_FALSE(bar);
}

// Toasts stand on the topmost free place, as wide as that allows, and leave it for a sheet that opens there.
TEST_F(ScreenTest, ToastsCoverNothingThatIsInUse) {
  struct Case {
    std::string Name;
    Vector2 Screen;
    std::vector<Rectangle> Things;  // pixels, from the lower left corner
    float Top;                      // of the toast, from the upper edge
  };
  const auto screen = SceneObject::Create("Work");
  screen->Add<Canvas>().Order = -1;
  const auto show = [&](const Rectangle& thing) {
    RectOf(AddImage(*screen, "Thing", BLACK).Object()).Place({0, 0}, thing.Size(), thing.Minimum);
  };
  const Rectangle cornerButton{{260, 580}, {320, 640}};
  for (const auto& [name, size, things, top] :
       {Case{"empty", {320, 640}, {}, 12}, Case{"button", {320, 640}, {cornerButton}, 68},
        Case{"card", {320, 640}, {cornerButton, {{0, 400}, {320, 550}}}, 244},
        Case{"form", {640, 320}, {{{0, 0}, {330, 320}}}, 12},
        Case{"form and button", {640, 320}, {{{0, 0}, {420, 320}}, {{580, 260}, {640, 320}}}, 68}}) {
    SCOPED_TRACE(name);
    SetScreenSize(static_cast<int>(size.x), static_cast<int>(size.y));
    const Guid id = Toasts->ShowNotificationPermanent(NotificationType::Info, "Low");
    Rig.RunFrames(1);
    for (const Rectangle& thing : things) show(thing);
    Wait(1);
    const Rectangle toast = RectOf(*Area->Child(0)).ScreenRectangle();
    EXPECT_NEAR(size.y - toast.Maximum.y, top, 8);
    EXPECT_GE(toast.Minimum.x, 0);
    EXPECT_LE(toast.Maximum.x, size.x);
    for (const Rectangle& thing : things) EXPECT_FALSE(thing.Overlaps(toast));
    while (screen->ChildCount() > 0) DestroyNow(Ref<SceneObject>(screen->Child(0)));
    Toasts->HideNotification(id);
    Rig.RunFrames(2);
  }

  // Nobody works beneath a shade over the whole screen.
  show({{0, 20}, {640, 320}});
  show({{0, 0}, {640, 320}});
  show({{0, 0}, {640, 160}});
  Toasts->ShowNotification(NotificationType::Info, "Low");
  Rig.RunFrames(1);
  EXPECT_EQ(RectOf(*Area->Child(0)).ScreenRectangle().Maximum.y, 308);
  Toasts->ShowNotification(NotificationType::Info, "Lower");
  Rig.RunFrames(1);
  EXPECT_LT(RectOf(*Area->Child(1)).ScreenRectangle().Maximum.y, RectOf(*Area->Child(0)).ScreenRectangle().Minimum.y);
}

TEST_F(ScreenTest, TheLargestSheetIsKnown) {
  SetScreenSize(320, 640);
  const auto screen = SceneObject::Create("Work");
  screen->Add<Canvas>().Order = -1;
  const auto& place = *Area->Get<ToastLayout>();
  const auto show = [&](const char* name, const Vector2& size) -> ImageGraphic& {
    auto& thing = AddImage(*screen, name, WHITE);
    RectOf(thing.Object()).Place({0, 0}, size);
    return thing;
  };
  Toasts->ShowNotificationPermanent(NotificationType::Info, "No sheet");
  for (int i = 0; i < 8; ++i) show("Button", {56, 56});
  EXPECT_LT(place.LargestSheetShare(), 0.02f);
  show("Sheet", {320, 320});
  EXPECT_NEAR(place.LargestSheetShare(), 0.5f, 0.01f);
  auto& veil = show("Veil", {320, 640});
  veil.IsHittable = false;  // as a picture's frame, through which he works on
  EXPECT_NEAR(place.LargestSheetShare(), 0.5f, 0.01f);
  veil.IsHittable = true;
  show("Dialog", {200, 100});
  EXPECT_NEAR(place.LargestSheetShare(), 1, 0.01f);
}

// Where a sheet leaves no free place, its way out stays free.
TEST_F(ScreenTest, ToastsCoverASheetBeforeItsButtons) {
  SetScreenSize(320, 640);
  const auto screen = SceneObject::Create("Menu");
  screen->Add<Canvas>().Order = -1;
  const Guid bar = Toasts->ShowNotificationPermanent(NotificationType::Info, "Models");
  Toasts->ShowNotification(NotificationType::Info, "Low");
  Rig.RunFrames(1);
  RectOf(AddImage(*screen, "Sheet", WHITE).Object()).Place({0, 0}, {320, 530});
  SceneObject& close = AddImage(*screen, "Close", CLEAR).Object();
  close.Add<Button>();
  RectOf(close).Place({0, 0}, Vector2(56), {264, 474});
  for (int i = 0; i < 4; ++i)
    RectOf(AddButton(*screen, "Row", "").Object()).Place({0, 0}, {320, 100}, {0, static_cast<float>(i) * 110});
  Wait(1);
  for (SceneObject* toast : Area->Children())
    EXPECT_FALSE(RectOf(*toast).ScreenRectangle().Overlaps(RectOf(close).ScreenRectangle()));
  Toasts->HideNotification(bar);
}

TEST_F(ScreenTest, OneStackOfToastsLeavesButtonsFreeBeforeTheMap) {
  SetScreenSize(320, 640);
  const auto screen = SceneObject::Create("Map");
  screen->Add<Canvas>().Order = -1;
  SceneObject& map = AddRectangle(*screen, "Moved");
  map.Add<TransformGesture>();
  RectOf(map).Stretch();
  for (int i = 0; i < 400; ++i)  // everywhere but at the lower end
    RectOf(AddImage(map, "Marker", BLACK).Object())
        .Place({0, 0}, Vector2(20), {static_cast<float>(i % 16) * 20, 140 + static_cast<float>(i) / 16 * 20});
  const Rectangle user{{150, 420}, {170, 440}};
  SceneObject& dot = AddImage(map, "User", WHITE).Object();
  dot.Add<AvoidedByToasts>();
  RectOf(dot).Place({0, 0}, user.Size(), user.Minimum);
  const Rectangle buttons[]{{{260, 580}, {320, 640}}, {{0, 0}, {320, 130}}};
  for (const Rectangle& button : buttons)
    RectOf(AddButton(*screen, "Button", "").Object()).Place({0, 0}, button.Size(), button.Minimum);
  for (const char* text : {"One", "Two", "Three"}) {
    Toasts->ShowNotification(NotificationType::Info, text);
    Rig.RunFrames(3);
  }
  Rectangle above;
  for (int i = 0; i < 3; ++i) {
    const Rectangle toast = RectOf(*Area->Child(static_cast<std::size_t>(i))).ScreenRectangle();
    for (const Rectangle& button : buttons) EXPECT_FALSE(button.Overlaps(toast)) << i;
    EXPECT_FALSE(user.Overlaps(toast)) << i;
    if (i > 0) {
      EXPECT_NEAR(above.Minimum.y - toast.Maximum.y, 8, 0.5) << i;
      EXPECT_EQ(above.Minimum.x, toast.Minimum.x) << i;
    }
    above = toast;
  }
}

RoutineOf<PlacemarksSearchResultPtr> Search(std::optional<PlacemarksSearchStatus> status) {
  co_yield Seconds{1};
  if (!status) throw std::runtime_error("no network");
  auto result = std::make_shared<PlacemarksSearchResult>();
  result->Status = *status;
  co_yield PlacemarksSearchResultPtr(result);
}

TEST_F(ScreenTest, SearchTellsHowItEnded) {
  struct Case {
    std::optional<PlacemarksSearchStatus> Status;
    Texts Toasts;
  };
  for (const auto& [status, expected] :
       {Case{PlacemarksSearchStatus::Success, {}},
        {PlacemarksSearchStatus::PartialSuccess, {"Incomplete: pipes and cables may be missing."}},
        {PlacemarksSearchStatus::GisUnavailable, {"GIS not available: pipes and cables may be missing."}},
        {std::nullopt, {"Not loaded: pipes and cables may be missing."}}}) {
    bool hasContinued = false;
    PlacemarksRequestNotificationsDecorator decorator(AsTask(Search(status)));
    RunCoroutine(decorator.Decorate([&](const auto&) { hasContinued = true; }), *Toasts);
    EXPECT_EQ(Shown(), Texts{"Loading GIS data…"});
    Rig.RunUntil([&] { return hasContinued; }, 2);
    EXPECT_EQ(Shown(), expected);
    decorator.Dispose();
    Wait(6);
  }
}

// Whoever walks past a record that nobody can read gets the same answer at every load.
TEST_F(ScreenTest, ARecordThatIsLeftOutIsWorthOneNotice) {
  const Texts notice{"Incomplete: pipes and cables may be missing."};
  for (const auto& [records, expected] :
       {std::pair{Texts{}, Texts{}}, {{"a"}, notice}, {{"a"}, {}}, {{"a", "b"}, notice}, {{"b", "a"}, {}}}) {
    WarnAboutMissingRecords(records);
    EXPECT_EQ(Shown(), expected);
    Wait(6);
  }
}

class LoaderTest : public ScreenTest {
 protected:
  LoaderController& Loader = SceneObject::Create("Map")->Add<LoaderController>();
};

TEST_F(LoaderTest, OverlayStaysUntilTheLastCallerIsDone) {
  Loader.HideLoader();
  Loader.ShowLoader();
  Loader.ShowLoader();
  Loader.HideLoader();
  Rig.RunFrames(2);
  ASSERT_TRUE(Loader.IsShown());
  const SceneObject& valve = *Loader.Object().FindByPath("Loader/LoaderCanvas/Valve");
  const float angle = valve.LocalEuler().z;
  Rig.RunFrames(1, 0.1);
  EXPECT_NEAR(std::fmod(angle - valve.LocalEuler().z + 360, 360), 10, 0.01);  // clockwise
  Loader.HideLoader();
  EXPECT_FALSE(Loader.IsShown());
}

TEST_F(LoaderTest, GivesUpAfter45SecondsWithoutANewCaller) {
  Loader.ShowLoader();
  Wait(40);
  Loader.ShowLoader();
  Wait(44);
  EXPECT_TRUE(Loader.IsShown());
  Wait(3);
  EXPECT_FALSE(Loader.IsShown());
  EXPECT_EQ(Rig.Logged("LoaderController: Loader Map is timed out. False"), 1);

  int timeouts = 0;
  Loader.WithTimoutNotification = true;
  Loader.OnLoaderTimout.AddListener(&Loader, [&] {
    if (++timeouts == 3) throw std::runtime_error("listener");
  });
  Loader.ShowLoader();
  Wait(100);
  EXPECT_EQ(timeouts, 2);
  EXPECT_TRUE(Loader.IsShown());
  Wait(45);
  EXPECT_FALSE(Loader.IsShown());
  EXPECT_EQ(Rig.Logged("Exception at the loader."), 1);
}

// With frames, as on the desk, and without, as in a pocket.
TEST_F(LoaderTest, WhileTheApplicationRestsNobodyWaits) {
  Loader.ShowLoader();
  for (const bool hasFrames : {true, false}) {
    Wait(20);
    Rig.TheEngine().NotifyPause(true);
    hasFrames ? Wait(200) : Rig.AdvanceWithoutFrames(200);
    Rig.TheEngine().NotifyPause(false);
  }
  Wait(3);
  EXPECT_TRUE(Loader.IsShown());
  Wait(3);
  EXPECT_FALSE(Loader.IsShown());
}

TEST_F(LoaderTest, ALongWaitHasAWayBackWhereOneIsOffered) {
  int ways = 0;
  const auto button = [&] { return Loader.Object().FindByPath("Loader/CancelCanvas/CancelButton"); };
  Loader.ShowLoader();
  Wait(2);
  EXPECT_FALSE(button()->IsActive());
  Loader.OfferCancel([&] {
    ++ways;
    Loader.HideLoader();
  });
  EXPECT_FALSE(button()->IsActive());
  Wait(1.5);
  ASSERT_TRUE(button()->IsActive());
  Loader.OfferCancel({});
  EXPECT_FALSE(button()->IsActive());
  Loader.OfferCancel([&] {
    ++ways;
    Loader.HideLoader();
  });
  Wait(1.5);
  button()->Get<Button>()->Click();
  EXPECT_EQ(ways, 1);
  EXPECT_FALSE(Loader.IsShown());
  Loader.ShowLoader();
  Wait(2);
  EXPECT_FALSE(button()->IsActive());
}

}  // namespace
}  // namespace plom
