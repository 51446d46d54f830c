/*
 * Points the camera at objects of a loaded scene and checks what the cursor's focus brings about:
 * outlines, the depth bar, depth columns, marks on the ground, selection by tap, and the gaps that
 * a pit cuts into marks. The fixture loads the scene with outlines switched on. The tests then
 * place the camera, let frames or time pass, and read the result from components found in the
 * scene. The waiting times matter, as some effects come with the next frame and others only after
 * the user has aimed for about half a second. Tests that loop over cases share one scene, so each
 * round has to leave it fit for the next.
 */
#include "Clock.h"
#include "DepthIndicators.h"
#include "HoverHelper.h"
#include "OutlineFocusIndicator.h"
#include "PitWatcher.h"
#include "PlacemarkMobileClicker.h"
#include "ProjectionsRadiusDetector.h"
#include "SceneRig.h"
#include "TubeTooltipController.h"

namespace plom {
namespace {

class FocusTest : public SceneTest {
 protected:
  FocusTest() {
    Scene->ChangeOutlinesVisiblity(true);
    // Fatal assertions cannot be used in a constructor, so a failed load is reported here without
    // stopping the test.
    EXPECT_TRUE(Load());
    Rig.RunFrames(3);
  }
  // Moves the camera to 1 m south of the object, at this depth in metres below the ground. With depth 0, the camera
  // looks down from above.
  void LookAt(const SceneObject& object, float cameraDepth) {
    // The centre gives the place on the map, and its height is replaced by one measured from the
    // terrain. With a depth of 1.2, the camera is 1.2 m below the surface and looks level to the
    // north. With 0, it is 1 m above the surface and looks straight down.
    Vector3 position = GetObjectBounds(object).Centre();
    position.y = Scene->GetLandscape().GetSurfacePoint(position).y - cameraDepth;
    CameraObject->SetPosition(cameraDepth > 0 ? position - FORWARD : position + UP);
    CameraObject->SetEuler({cameraDepth > 0 ? 0 : 90, 0, 0});
  }
  void LookAway() {
    // High above the site and facing the sky, the cursor has nothing to hit.
    CameraObject->SetPosition({0, 50, 0});
    CameraObject->SetEuler({-90, 0, 0});
  }
  bool IsDepthBarVisible() const { return FindComponent<MobileDepthIndicatorController>() != nullptr; }
  bool IsOutlineVisible() const { return FindComponent<OutlineRenderer>() != nullptr; }
  std::size_t DepthColumnCount() const {
    const SceneObject* columnContainer = FindObject("ColumnContainer");
    // The container may not exist before the first column is shown, which counts as no columns.
    return columnContainer ? columnContainer->ChildCount() : 0;
  }
  // Adds a drain with a diameter of 1.2 m this many metres north of the site. Its top is 1.2 m below the ground. If
  // endHeight is higher than the drain, the drain ends with a vertical part up to this height.
  PlacemarkRefPtr AddDrain(double metresNorth, double endHeight = -1.8) {
    // The drain takes the remaining values from the water main's record. Geometry and type data
    // are replaced by new objects instead of being edited through the copied pointers, so the
    // water main itself does not change.
    const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Water main")->PlacemarkViewModel);
    const auto lineGeometry = std::make_shared<LineGeometry>();
    const auto pipeData = std::make_shared<PipeLineDataViewModel>();
    for (const double metresEast : {0, 8})
      lineGeometry->Points.emplace_back(Site.Latitude + metresNorth * DEGREES_PER_METRE,
                                        Site.Longitude + metresEast * DEGREES_PER_METRE, -1.8);
    // The last point is repeated and then raised, which makes the vertical part. With an endHeight
    // of -0.8 it is 1 m long. The default equals the drain's own height, so no point is added.
    if (endHeight > -1.8) lineGeometry->Points.emplace_back(lineGeometry->Points.back()).Altitude = endHeight;
    pipeData->ObjectType = ObjectType::Line;
    pipeData->Diameter = 1.2;
    record->Id = "drain";
    record->Geometry = lineGeometry;
    record->ObjectTypeData = pipeData;
    const PlacemarkRefPtr drain = Placemarks->AddPlacemark(record, Site);
    Rig.RunFrames(3);
    return drain;
  }
  // Returns the texts of the columns that show the depth along a pipe.
  std::set<std::string> DepthColumnTexts() const {
    // Equal texts merge, so a set with one text means that all columns show the same depth. Unlike
    // DepthColumnCount, this needs the container to exist, so wait for the columns first.
    std::set<std::string> texts;
    for (const SceneObject* column : FindObject("ColumnContainer")->Children())
      texts.insert(column->FindChild("Information")->Get<TextRenderer>()->Text());
    return texts;
  }
  static constexpr double DEGREES_PER_METRE = 1 / 111'000.0;  // degrees of latitude
};

TEST_F(FocusTest, ShowsDepthOfObjectUnderCursor) {
  // Depth is positive below the ground here, while GetDepth returns negative values there, hence
  // the changed sign in the check. The tank rises 0.4 m above the ground, so it is -0.4 here, and
  // is viewed from above.
  const struct {
    const char* Title;
    float CameraDepth, Depth;  // metres
    bool HasColumns;
  } cases[]{{"Water main", 1.2f, 1.05f, true},
            {"Gas main", 0.8f, 0.71f, true},
            {"Manhole 5", 1.3f, 2.6f, false},
            {"Cable trench 2", 0.65f, 0.55f, false},
            {"Settling tank 1", 0, -0.4f, false}};
  for (const auto& [title, cameraDepth, expectedDepth, hasColumns] : cases) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr placemark = Find(title);
    ASSERT_TRUE(placemark);
    LookAt(placemark->Placemark(), cameraDepth);
    Rig.RunFrames();
    ASSERT_TRUE(IsDepthBarVisible());
    EXPECT_TRUE(IsOutlineVisible());
    EXPECT_NEAR(*placemark->Placemark().Get<IIndicatorController>()->GetDepth(), -expectedDepth, 0.03);
    // The bar and the outline are there after one frame, but the columns wait until the user has
    // aimed for a while. After 0.4 s there must be none yet, and after 0.6 s a pipe must have
    // them.
    Wait(0.4);
    EXPECT_EQ(DepthColumnCount(), 0u);
    Wait(0.2);
    EXPECT_EQ(DepthColumnCount() > 0, hasColumns);
    LookAway();
    Rig.RunFrames();
    EXPECT_FALSE(IsDepthBarVisible() || IsOutlineVisible());
    // The columns may take a moment to go, unlike the bar and the outline, which must be gone
    // after the first frame.
    Wait(0.6);
    EXPECT_EQ(DepthColumnCount(), 0u);
  }
}

TEST_F(FocusTest, OutlineWidthIsEqualOnAllPhones) {
  LookAt(Find("Water main")->Placemark(), 1.2f);
  for (const float pixelsPerMillimetre : {10.0f, 20.0f}) {
    // The outline is to be half a millimetre wide on any screen. 10 pixels per millimetre are 254
    // per inch and give a width of 5 pixels, and 20 give 10. The camera stays on the pipe, so the
    // outline has to follow the change.
    Phone.Screen->PixelsPerInch = pixelsPerMillimetre * 25.4f;
    Wait(0.6);
    ASSERT_TRUE(IsOutlineVisible());
    EXPECT_FLOAT_EQ(FindComponent<OutlineRenderer>()->SharedMaterial()->GetFloat("_OutlineWidth"),
                    pixelsPerMillimetre / 2);
  }
}

TEST_F(FocusTest, PipeDepthIsMeasuredAtItsTop) {
  const PlacemarkRefPtr drain = AddDrain(12);
  // The drain reaches from 1.2 m to 2.4 m below the ground. The first three views meet it near its
  // top, at its middle and near its bottom, and the last one looks down at its mark. The depth
  // must be that of the top, -1.2, in each of them.
  const std::pair<const SceneObject*, float> cameraViews[]{{&drain->Placemark(), 1.3f},
                                                           {&drain->Placemark(), 1.8f},
                                                           {&drain->Placemark(), 2.3f},
                                                           {drain->PlacemarkProjection.Get(), 0}};
  for (const auto& [targetObject, cameraDepth] : cameraViews) {
    SCOPED_TRACE(cameraDepth);
    LookAt(*targetObject, cameraDepth);
    Wait(0.6);
    EXPECT_NEAR(*targetObject->Get<IIndicatorController>()->GetDepth(), -1.2, 0.01);
    EXPECT_EQ(DepthColumnTexts(), std::set<std::string>{" -1.2m"});
  }
  // The text is drawn after the marks on the ground, which would cover it otherwise.
  const auto* columnText = FindObject("ColumnContainer")->GetInChildren<TextRenderer>();
  EXPECT_GT(columnText->SharedMaterial()->RenderQueue(),
            drain->PlacemarkProjection->Get<ProjectionRenderer>()->MarkMaterial().RenderQueue());
}

// Seen from above, all points within the drain's radius of 0.6 m count as equally near. The highest of them is found.
TEST_F(FocusTest, FindsTopOfVerticalPipe) {
  // The horizontal part has its axis at -1.8 m, and the vertical part rises from there to -0.8 m.
  const auto* pipe = AddDrain(12, -0.8)->Placemark().GetInChildren<AbstractLineRenderer>();
  const Vector3 pipeEnd = pipe->Object().ToWorld(pipe->Vertices().back());
  // At 0.5 m from the vertical part, its upper end is within the radius, so the top is that end
  // plus 0.6 m. At 0.7 m it is too far away, and the horizontal part is found, whose axis lies 1 m
  // lower.
  EXPECT_NEAR(pipe->FindLineTopNear(pipeEnd - RIGHT * 0.5f, true).y, pipeEnd.y + 0.6f, 0.01);
  EXPECT_NEAR(pipe->FindLineTopNear(pipeEnd - RIGHT * 0.7f, true).y, pipeEnd.y + 0.6f - 1, 0.01);
}

// A hidden pipe is moved to its height on the hill only when the user aims at its mark.
TEST_F(FocusTest, HiddenPipeOnHillShowsCorrectDepth) {
  Scene->SetLandscapeMode(true);
  Scene->ChangeProjectionMode(SceneMode::ProjectionsOnly);
  Wait(15);
  // The mode was applied before this, so the drain is added to a scene that already shows marks
  // only.
  const PlacemarkRefPtr drain = AddDrain(70);
  LookAt(*drain->PlacemarkProjection, 0);
  // Aiming at the mark for more than half a second brings up the pipe, which the next line relies
  // on.
  Wait(0.7);
  ASSERT_TRUE(drain->Placemark().IsActive());
  for (const std::string& text : DepthColumnTexts()) EXPECT_TRUE(text.starts_with(" -1.2")) << text;
}

TEST_F(FocusTest, ShowsNoDepthWithoutRecordedHeight) {
  for (const auto& [title, cameraDepth] :
       {std::pair("Unknown cable", 0.0f), {"Lateral 9", 2.0f}, {"Hydrant 4", 0.0f}}) {
    SCOPED_TRACE(title);
    const PlacemarkRefPtr placemark = Find(title);
    LookAt(placemark->Placemark(), cameraDepth);
    Wait(0.6);
    // Without this check, the test would also pass if the camera missed the object, since there
    // would be no depth to show in that case either.
    ASSERT_TRUE(SingletonOf<ICursorState>().HitObject());
    for (const SceneObject* objectPart : {&placemark->Placemark(), placemark->PlacemarkProjection.Get()})
      EXPECT_FALSE(objectPart->Get<IIndicatorController>()->GetDepth());
    EXPECT_FALSE(IsDepthBarVisible());
    EXPECT_EQ(DepthColumnCount(), 0u);
  }
}

// The record has the height of the manhole's cover, but not the depth of its shaft.
TEST_F(FocusTest, ManholeWithoutDepthShowsCoverHeight) {
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Inspection shaft 3")->PlacemarkViewModel);
  // The point and its type data are copied before they are changed, because the new record would
  // otherwise point to the data of the existing shaft.
  const auto coverPoint = std::make_shared<PointGeometry>(dynamic_cast<const PointGeometry&>(*record->Geometry));
  const auto pointData = std::make_shared<ObjectPointDataViewModel>(
      dynamic_cast<const ObjectPointDataViewModel&>(*record->ObjectTypeData));
  coverPoint->Altitude = 0.03;
  pointData->BoundingBoxHeight.reset();
  record->Id = "cover";
  record->Geometry = coverPoint;
  record->ObjectTypeData = pointData;
  const PlacemarkRefPtr manhole = Placemarks->AddPlacemark(record, Site);
  Rig.RunFrames(3);
  LookAt(manhole->Placemark(), 0.5f);
  Rig.RunFrames();
  // If no depth were found, the 0 used instead would be 0.03 away from the expected value, more
  // than the tolerance of 0.02, so the test would fail as it should.
  EXPECT_NEAR(manhole->Placemark().Get<IIndicatorController>()->GetDepth().value_or(0), 0.03, 0.02);
}

TEST_F(FocusTest, TapSelectsPipeUnderCursor) {
  auto& selector = SingletonOf<PlacemarkSelector>();
  const PlacemarkRefPtr waterMain = Find("Water main");
  const std::pair<const SceneObject*, float> cameraViews[]{{&waterMain->Placemark(), 1.2f},
                                                           {waterMain->PlacemarkProjection.Get(), 0}};
  const Vector2 screenCentre = ScreenSize() / 2.0f;
  std::string pipeEvents;
  const SceneObject& pipe = waterMain->Placemark();
  // The handlers write to pipeEvents. The subscriptions are declared after it, so they are
  // destroyed before the text is.
  const std::array subscriptions{
      pipe.Get<PlacemarkMobileClicker>()->OnPlacemarkClickRequested.Subscribe([&] { pipeEvents += "tapped "; }),
      pipe.Get<HoverHelper>()->OnObjectGetFocus.Subscribe([&] { pipeEvents += "focused "; }),
      pipe.Get<HoverHelper>()->OnObjectLostFocus.Subscribe([&] { pipeEvents += "unfocused "; })};
  for (const auto& [targetObject, cameraDepth] : cameraViews) {
    LookAt(*targetObject, cameraDepth);
    // What is under the cursor at the press decides what is selected, even if the phone has turned
    // away by the time of the release.
    Rig.Press(screenCentre);
    LookAway();  // during the tap, the phone turns away from the object
    Rig.Release(screenCentre);
    EXPECT_EQ(selector.GetCurrentPlacemark(), waterMain);
    selector.DeselectPlacemark();
  }
  // Nothing is under the cursor now, so this tap selects nothing and adds nothing to the events.
  Rig.Tap(screenCentre);
  EXPECT_FALSE(selector.GetCurrentPlacemark());
  // Both taps reach the pipe: in the view from above, the cursor misses the narrow mark on the ground and hits the pipe
  // below.
  EXPECT_EQ(pipeEvents, "focused tapped unfocused focused tapped unfocused ");
}

TEST_F(FocusTest, TapSelectsPipeBelowTransparentArea) {
  const auto opacityOf = [&](std::string_view title) {
    return Find(title)->Placemark().Get<MeshRenderer>()->SharedMaterial()->MainColour().A;
  };
  EXPECT_EQ(opacityOf("Protection zone"), 0.5f);
  EXPECT_EQ(opacityOf("Settling tank 1"), 1);
  // Seen from above, the zone lies over the gas main. It is half transparent, so the tap goes to
  // the pipe below instead of the zone.
  LookAt(Find("Protection zone")->Placemark(), 0);
  Rig.Tap(ScreenSize() / 2.0f);
  EXPECT_EQ(SingletonOf<PlacemarkSelector>().GetCurrentPlacemark(), Find("Gas main"));
}

TEST_F(FocusTest, DisplayOptionsApplyAtOnceToFocusedObject) {
  const PlacemarkRefPtr waterMain = Find("Water main");
  LookAt(waterMain->Placemark(), 1.2f);
  Rig.RunFrames();
  for (const bool areOutlinesOn : {false, true}) {
    // No frame is run before the check, so the change must reach the focused object within this
    // call.
    Scene->ChangeOutlinesVisiblity(areOutlinesOn);
    EXPECT_EQ(IsOutlineVisible(), areOutlinesOn);
  }
  // The focus is given to the mark directly, without aiming the camera at it.
  waterMain->PlacemarkProjection->Get<HoverHelper>()->OnFocusEnter();
  Wait(1.2);
  for (const bool isAutosizeOn : {true, false}) {
    Scene->ChangeProjectionAutosize(isAutosizeOn);
    Wait(0.3);
    const SceneObject* realSizeMark = waterMain->PlacemarkProjection->FindChild("RealsizeProjection");
    // With autosize off, the mark of real size may be missing or merely inactive. Both count as
    // not shown.
    EXPECT_EQ(realSizeMark && realSizeMark->IsActive(), isAutosizeOn);
  }
}

TEST_F(FocusTest, HidesIndicatorsWhenFocusedObjectDisappears) {
  // The object can vanish in three ways: the mode hides it, a highlighted copy takes its place, or
  // it is deleted. Deletion has to stay last, because each case looks up the same title again and
  // would no longer find it.
  const std::pair<const char*, std::function<void(const PlacemarkRefPtr&)>> cases[]{
      {"hidden", [&](const PlacemarkRefPtr&) { Scene->ChangeProjectionMode(SceneMode::ProjectionsOnly); }},
      {"highlighted",
       [&](const PlacemarkRefPtr& placemark) { SingletonOf<PlacemarkSelector>().SelectPlacemark(placemark); }},
      {"destroyed", [&](const PlacemarkRefPtr& placemark) { Placemarks->DeletePlacemark(*placemark); }}};
  for (const char* title : {"Water main", "Manhole 5", "Settling tank 1"})
    for (const auto& [caseName, changePlacemark] : cases) {
      SCOPED_TRACE(std::string(title) + " " + caseName);
      const PlacemarkRefPtr placemark = Find(title);
      ASSERT_TRUE(placemark);
      // The title is compared as a string, since comparing two char pointers would compare
      // addresses.
      LookAt(placemark->Placemark(), title == std::string("Settling tank 1") ? 0 : 1.2f);
      Wait(1);
      ASSERT_TRUE(IsDepthBarVisible());
      changePlacemark(placemark);
      Wait(15);  // a new mode is applied to a few placemarks in each frame
      LookAway();
      Wait(1);
      EXPECT_FALSE(IsDepthBarVisible() || IsOutlineVisible());
      EXPECT_EQ(DepthColumnCount(), 0u);
      // Selection and mode are put back here, so that the next case starts with a visible object
      // that is not selected.
      SingletonOf<PlacemarkSelector>().DeselectPlacemark();
      Scene->ChangeProjectionMode(SceneMode::SmartProjections);
      Wait(15);
      // After deletion the container is gone, and there is no object left to check.
      if (placemark->PlacemarkContainer) {
        EXPECT_TRUE(placemark->Placemark().IsActive());
      }
    }
}

TEST_F(FocusTest, AimingAtMarkShowsHiddenPipe) {
  Scene->ChangeProjectionMode(SceneMode::ProjectionsOnly);
  Wait(15);
  const PlacemarkRefPtr waterMain = Find("Water main");
  // The camera goes above the middle vertex, because that point surely lies on the pipe, which the
  // centre of the bounds need not do if the pipe bends.
  const auto& vertices = waterMain->Placemark().Get<VertexRenderer>()->Vertices();
  const Vector3 position = waterMain->Placemark().ToWorld(vertices[vertices.size() / 2]);
  // Bringing up the pipe must not give it further colliders, so the number before is compared with
  // the number after.
  const std::size_t colliderCount = waterMain->Placemark().GetAll<Collider>().size();
  CameraObject->SetPosition(Scene->GetLandscape().GetSurfacePoint(position) + UP);
  CameraObject->SetEuler({90, 0, 0});
  Wait(0.4);
  EXPECT_FALSE(waterMain->Placemark().IsActiveSelf());
  Wait(0.2);
  EXPECT_TRUE(waterMain->Placemark().IsActiveSelf());
  EXPECT_EQ(waterMain->Placemark().GetAll<Collider>().size(), colliderCount);
  Scene->DisableScene();  // hides the scene, as the screen for videos and scans does
  Wait(1);
  // The user turns away while the scene is hidden. When the scene returns, the end of the focus
  // must still be noticed, or the pipe would stay visible in a mode that shows marks only.
  LookAway();
  Scene->EnableScene();
  Wait(1);
  EXPECT_FALSE(waterMain->Placemark().IsActiveSelf());
}

// Columns along a pipe show its depth. This pipe has a bend, so a third column would be only 1.6 m from the second one,
// and is left out.
TEST_F(FocusTest, OmitsDepthColumnNearAnotherColumn) {
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>(*Find("Water main")->PlacemarkViewModel);
  const auto lineGeometry = std::make_shared<LineGeometry>();
  // The points go 3 m north and then 3 m east. A degree of longitude is shorter than one of
  // latitude by the cosine of the latitude, so the second part is divided by it to be really 3 m
  // long.
  for (const auto& [metresNorth, metresEast] : {std::pair(0, 0), {3, 0}, {3, 3}})
    lineGeometry->Points.emplace_back(
        Site.Latitude + metresNorth * DEGREES_PER_METRE,
        Site.Longitude + metresEast * DEGREES_PER_METRE / std::cos(Site.Latitude * 3.14159 / 180), 0);
  record->Id = "bent";
  record->Geometry = lineGeometry;
  auto& depthColumns = *Placemarks->AddPlacemark(record, Site)->PlacemarkContainer->Get<TubeTooltipController>();
  // The columns are requested directly, so neither aiming nor waiting is needed.
  depthColumns.ShowTooltip();
  EXPECT_EQ(DepthColumnCount(), 2u);
}

// The highlight is a copy in the same position. If the original stayed visible, both would flicker.
TEST_F(FocusTest, HighlightedObjectHidesItsOriginal) {
  Scene->ChangeProjectionMode(SceneMode::ProjectionsOnly);
  Wait(15);
  const PlacemarkRefPtr manhole = Find("Manhole 5");
  SingletonOf<PlacemarkSelector>().SelectPlacemark(manhole);
  // Focus on a mark normally brings up the hidden object. While the highlighted copy is shown, the
  // original must stay hidden.
  manhole->PlacemarkProjection->Get<HoverHelper>()->OnFocusEnter();
  Wait(1);
  EXPECT_FALSE(manhole->Placemark().IsActive());
  EXPECT_TRUE(manhole->HighlightedPlacemarkController()->Object().IsActive());
  SingletonOf<PlacemarkSelector>().DeselectPlacemark();
  LookAway();
  Wait(1);
  // With both selection and focus gone, the mode decides again, and it shows marks only.
  EXPECT_FALSE(manhole->Placemark().IsActive());
}

TEST_F(FocusTest, EachSceneModeShowsObjectsOrMarks) {
  using enum SceneMode;
  // The two columns differ only for Projections, where underground objects are replaced by their
  // marks, while those above the ground stay visible beside them.
  const struct {
    SceneMode Mode;
    const char *UndergroundParts, *AboveGroundParts;  // the parts that are visible: "object", "mark" or both
  } cases[]{{Infrastructure, "object", "object"},
            {Projections, "mark", "object mark"},
            {Visible, "object mark", "object mark"},
            {ProjectionsOnly, "mark", "mark"},
            {SmartProjections, "object mark", "object mark"}};
  const auto visibleParts = [&](const char* title) {
    const PlacemarkRefPtr placemark = Find(title);
    std::string text = placemark->Placemark().IsActive() ? "object" : "";
    if (placemark->PlacemarkProjection->IsActive()) text += text.empty() ? "mark" : " mark";
    return text;
  };
  for (const auto& [mode, undergroundParts, aboveGroundParts] : cases) {
    SCOPED_TRACE(ToText(mode));
    Scene->ChangeProjectionMode(mode);
    Wait(15);
    for (const char* title : {"Water main", "Lateral 9", "Cable trench 1"})
      EXPECT_EQ(visibleParts(title), undergroundParts);
    for (const char* title : {"Hydrant 4", "Settling tank 1"}) EXPECT_EQ(visibleParts(title), aboveGroundParts);
    const auto& waterMain = *Find("Water main");
    // These are the two modes in which the main is shown by its mark alone, which then has the
    // main colour. In the other modes the mark has the second colour.
    const bool hasMainColour = mode == Projections || mode == ProjectionsOnly;
    waterMain.PlacemarkProjection->Get<ProjectionRenderer>()->Rebuild();
    Rig.RunFrames(2);
    EXPECT_EQ(waterMain.PlacemarkProjection->Get<ProjectionRenderer>()->MarkMaterial().MainColour(),
              ParseColour(hasMainColour ? waterMain.PlacemarkViewModel->MainColor
                                        : waterMain.PlacemarkViewModel->SecondColor));
  }
}

// Opens a pit above the water main, and checks where the main's mark is cut out. Positions are in metres east of the
// main's third vertex.
class PitTest : public FocusTest {
 protected:
  void OpenPit(float metresEast) {
    // The vertex is read anew at each call, because its position changes when the scene is lifted.
    const Vector3 position =
        WaterMain->Placemark().ToWorld(WaterMain->Placemark().Get<VertexRenderer>()->Vertices()[2]);
    Pit->Configuration = {Scene->GetLandscape().GetSurfacePoint(position + RIGHT * metresEast), 1, 2};
  }
  bool IsMarkCut(float metresEast) const {
    const Vector3 position =
        WaterMain->Placemark().ToWorld(WaterMain->Placemark().Get<VertexRenderer>()->Vertices()[2]);
    const Vector3 groundPoint = Scene->GetLandscape().GetSurfacePoint(position + RIGHT * metresEast);
    RayHit hit;
    // The ray starts 1 m above the ground and is tested against the mark's collider alone, so
    // neither the terrain nor the pipe can stop it. A miss means a gap, but only at points above
    // the main, as the ray misses everywhere else too.
    return !CastRay(*WaterMain->PlacemarkProjection->Get<Collider>(), {groundPoint + UP, -UP}, 3, hit);
  }
  // These members are set after the base class has loaded the scene, so the water main can already
  // be found.
  const PlacemarkRefPtr WaterMain = Find("Water main");
  ScenePit* const Pit = &SingletonOf<ScenePit>();
};

// The mark has a gap above the pit after each of these changes, but not in portal mode.
TEST_F(PitTest, MarkIsCutAtPit) {
  auto& markRenderer = *WaterMain->PlacemarkProjection->Get<ProjectionRenderer>();
  // The cases build on each other, and the pit stays open between them. After the last move its
  // centre is at 1.2 m, so the point at 1 m is still within the gap, and the one at 2.2 m is still
  // outside.
  const std::pair<const char*, std::function<void()>> cases[]{{"pit was opened", [] {}},
                                                              {"mark was built again", [&] { markRenderer.Rebuild(); }},
                                                              {"height was corrected",
                                                               [&] {
                                                                 Scene->LiftSceneRoot(3);
                                                                 // The pit keeps a fixed position in the world, so it
                                                                 // is opened again at the new height of the ground.
                                                                 OpenPit(1);
                                                               }},
                                                              {"pit was moved", [&] { OpenPit(1.2f); }}};
  OpenPit(1);
  for (const auto& [caseName, applyChange] : cases) {
    SCOPED_TRACE(caseName);
    applyChange();
    Rig.RunFrames(3);
    EXPECT_TRUE(IsMarkCut(1));
    EXPECT_FALSE(IsMarkCut(2.2f));
    // At the pit the mark's mesh reaches down to the pit's floor, 2 m below its upper edge.
    EXPECT_NEAR(markRenderer.Object().Get<MeshRenderer>()->WorldBounds().Minimum.y, Pit->Configuration.Position.y - 2,
                0.05f);
  }
  Scene->SetRenderMode(RenderMode::PortalMode, true);
  Rig.RunFrames(3);
  EXPECT_FALSE(IsMarkCut(1));
  Scene->SetRenderMode(RenderMode::PitViewClippingMode, true);
  Rig.RunFrames(3);
  EXPECT_TRUE(IsMarkCut(1));
  // An empty configuration closes the pit, and the gap must close with it.
  Pit->Configuration = {};
  Rig.RunFrames(3);
  EXPECT_FALSE(IsMarkCut(1));
}

// A mark with thousands of vertices is built on another thread.
TEST_F(PitTest, PitAlsoCutsMarksBeingBuilt) {
  // The points jump between two rows about 1.1 m apart while moving slowly east, which gives a
  // band with very many vertices. The point checked below lies 0.5 m north, inside this band.
  const auto lineGeometry = std::make_shared<LineGeometry>();
  for (int i = 0; i < 3000; ++i)
    lineGeometry->Points.emplace_back(Site.Latitude + (i % 2 ? 1e-5 : 0), Site.Longitude + 1e-7 * i, 0);
  const auto record = std::make_shared<PlacemarkBaseDataViewModel>();
  record->Id = "17";
  record->GeometryType = GeometryType::Line;
  record->Geometry = lineGeometry;
  const PlacemarkRefPtr placemark = Placemarks->AddPlacemark(record, Site);
  const auto& markRenderer = *placemark->PlacemarkProjection->Get<ProjectionRenderer>();
  Rig.RunFrames();
  // The pit is opened while the mark is still being built, so the finished mark has to take
  // account of a pit that was not there when the work began.
  EXPECT_FALSE(markRenderer.IsBuilt());
  const Vector3 groundPoint = Scene->GetLandscape().GetSurfacePoint({10, 0, 0.5f});
  Pit->Configuration = {groundPoint, 1, 2};
  Rig.RunFrames();
  ASSERT_TRUE(Rig.RunUntil([&] { return markRenderer.IsBuilt(); }));
  const auto isMarkCutAt = [&](const Vector3& position) {
    RayHit hit;
    return !CastRay(*markRenderer.Object().Get<Collider>(), {position + UP, -UP}, 2, hit);
  };
  // The cut may come some frames after the mark is first finished, so the test waits for it.
  EXPECT_TRUE(Rig.RunUntil([&] { return isMarkCutAt(groundPoint); }));
  EXPECT_FALSE(isMarkCutAt(groundPoint + RIGHT * 3.0f));
}

TEST_F(PitTest, DeselectedPipeUsesCurrentRenderMode) {
  auto& selector = SingletonOf<PlacemarkSelector>();
  Scene->SetRenderMode(RenderMode::PitViewClippingMode, true);
  selector.SelectPlacemark(WaterMain);
  // The mode changes while the pipe is selected. Deselecting must give the pipe the shader of the
  // current mode, and not the one it had when it was selected.
  Scene->SetRenderMode(RenderMode::TransparentMode, true);
  selector.DeselectPlacemark();
  EXPECT_EQ(WaterMain->Placemark().Get<MeshRenderer>()->SharedMaterial()->Shader(),
            ShaderOf(RenderMode::TransparentMode));
}

TEST_F(PitTest, ClosingPitRestoresShadingOfAreas) {
  using enum SurfaceShadingType;
  const auto& tankRenderer = *Find("Settling tank 1")->Placemark().Get<MeshRenderer>();
  for (const SurfaceShadingType shading : {EdgeOutlines, Wireframe, Grid, Plain}) {
    Scene->ChangeSurfaceShadingType(shading);
    // The name is copied, as the material's shader changes below. After the pit mode, the tank
    // must return to the shader of its shading type, whichever of the four that is.
    const std::string shaderBefore = tankRenderer.SharedMaterial()->Shader();
    Scene->SetRenderMode(RenderMode::PitViewClippingMode, false);
    EXPECT_EQ(tankRenderer.SharedMaterial()->Shader(), ShaderOf(RenderMode::PitViewClippingMode));
    Scene->SetRenderMode(RenderMode::TransparentMode, false);
    EXPECT_EQ(tankRenderer.SharedMaterial()->Shader(), shaderBefore) << ToText(shading);
  }
}

TEST_F(FocusTest, GlowHasColourOfMark) {
  Scene->Object().Get<ProjectionsRadiusDetector>()->SetEnabled(true);
  const auto colourOf = [](const SceneObject& mark) {
    return mark.Get<MeshRenderer>()->SharedMaterial()->MainColour();
  };
  for (const char* title : {"Joint 5", "Sewer"}) {
    const SceneObject& mark = *Find(title)->PlacemarkProjection;
    for (const SceneMode mode : {SceneMode::SmartProjections, SceneMode::ProjectionsOnly}) {
      SCOPED_TRACE(Format("{0} {1}", title, mode));
      Scene->ChangeProjectionMode(mode);
      Wait(15);
      // The camera is moved but not turned, and after the first round it still faces the sky. The
      // glow therefore depends on being near the mark, not on aiming at it.
      CameraObject->SetPosition(GetObjectBounds(mark).Centre() + UP);
      Wait(1);
      const SceneObject* glow = mark.FindChild("HighlightProjection");
      ASSERT_TRUE(glow && glow->IsActive());
      EXPECT_EQ(colourOf(*glow), colourOf(mark));
      LookAway();
      Wait(1);
      // The glow is switched off but not destroyed, so the pointer found above can still be used.
      EXPECT_FALSE(glow->IsActive());
    }
  }
}

// While the user aims at a pipe, its mark is visible in all modes. After that, the current mode decides if the mark is
// visible.
TEST_F(FocusTest, SceneModeAppliesAgainAfterFocus) {
  const auto& waterMain = *Find("Water main");
  for (const SceneMode mode : {SceneMode::Infrastructure, SceneMode::Projections}) {
    SCOPED_TRACE(ToText(mode));
    // Both rounds start in the mode that hides the mark, so its appearance below can only come
    // from the focus.
    Scene->ChangeProjectionMode(SceneMode::Infrastructure);
    Wait(15);
    LookAt(waterMain.Placemark(), 1.2f);
    Wait(0.4);
    EXPECT_FALSE(waterMain.PlacemarkProjection->IsActive());
    Wait(0.2);
    EXPECT_TRUE(waterMain.PlacemarkProjection->IsActive());
    // The new mode must not be lost because of the focus. When the user looks away, the mark
    // vanishes in the first round and stays in the second.
    Scene->ChangeProjectionMode(mode);  // while the user still aims at the pipe
    LookAway();
    Wait(15);
    EXPECT_EQ(waterMain.PlacemarkProjection->IsActive(), mode == SceneMode::Projections);
  }
}

}  // namespace
}  // namespace plom
