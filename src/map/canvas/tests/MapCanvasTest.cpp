/*
 * Checks the movable map canvas without the rest of the map screen: how fingers change its pose,
 * which tiles are loaded and kept, and how lines and markers react to zooming and highlighting.
 * The fixture nests the scaling, rotation and pan transforms and puts the tile provider on the map
 * object. A typical test sets a fault on the demo server, opens the map, lets simulated time pass,
 * and then looks at the transforms, the tiles and the count of requests. Scale and centre are set
 * before the tile provider is initialised, because it prepares its map at the centre of the view.
 */
#include <set>

#include "CanvasMesh.h"
#include "LoaderController.h"
#include "Mercator.h"
#include "MobileMapObjectHighlighter.h"
#include "OrganisationTest.h"
#include "TileProvider.h"
#include "Widgets.h"

namespace plom {
namespace {

using ::testing::FloatNear;

// A map on a screen of 400 × 800 units. The constructor creates its objects from the outermost to the innermost.
class MapCanvasTest : public OrganisationTest {
 protected:
  MapCanvasTest() {
    const auto canvas = SceneObject::Create("Canvas");
    canvas->Add<Canvas>();
    SceneObject& mapObject = AddRectangle(*canvas, "Map");
    mapObject.Add<ImageGraphic>();
    RectOf(mapObject).FillParent();
    mapObject.Add<TransformGesture>();
    Transformer = &mapObject.Add<RectTransformer>();
    // Scaling contains rotation, and rotation contains the pan. The pan is therefore measured in
    // unscaled, unrotated map units: a drag of 60 pixels at scale 2 changes it by 30.
    Transformer->ScalingTransform = SceneObject::Create("Scaling", &mapObject);
    Transformer->RotationTransform = SceneObject::Create("Rotation", &*Transformer->ScalingTransform);
    Transformer->TranslationTransform = SceneObject::Create("Pan", &*Transformer->RotationTransform);
    MapTileProvider = &mapObject.Add<TileProvider>();
    MapTileProvider->TileContainer = SceneObject::Create("Tiles", &*Transformer->TranslationTransform);
    MapTileProvider->RectTransformer = Transformer;
    Loader = &mapObject.Add<LoaderController>();
    MapTileProvider->Loader = Loader.Get();
  }

  void OpenMap(float scale = 6) {
    const TileId centreTile = TileId::CoordinateToTileId(Site, 18);
    PositionController =
        std::make_shared<MapPositionController>(MapTile::GetMercatorBounds(centreTile).Center, 18, *Transformer);
    Transformer->ScalingTransform->SetLocalScale(Vector3(scale));
    CentreMap(*PositionController, *Transformer, Site);
    // The ranges of neighbouring levels overlap: level 18 is kept for scales from 3 to 7, and
    // level 17 from 1 to 5. Between 3 and 5, the level depends on the one that was current before.
    MapTileProvider->Initialize(PositionController,
                                {{19, 7, 2, true}, {18, 5, 2, true}, {17, 3, 2, true}, {16, 1, 2, true}},
                                MapProvider::ArcGis, {}, nullptr);
    MapTileProvider->StartProcess();
  }
  // Makes the downloads of pictures fail, for tests that need only the tiles' positions. Drawing pictures takes most of
  // a test's time.
  void DisablePictures() { Server.AddFault({.Path = "/tiles/", .Status = 404}); }
  void Scale(float scale) { Transformer->ScalingTransform->SetLocalScale(Vector3(scale)); }
  std::string DescribePose() const {
    const Vector3 mapTranslation = Transformer->TranslationTransform->LocalPosition();
    return Format("{0:F1} {1:F1} | {2:F0} | {3:F2}", mapTranslation.x, mapTranslation.y,
                  Transformer->RotationTransform->LocalEuler().z, Transformer->ScalingTransform->LocalScale().x);
  }
  // Count of the tiles in this container that have a picture.
  std::size_t CountPictures(std::string_view containerName) const {
    // A level's container may not exist yet. This counts as no pictures.
    const SceneObject* container = MapTileProvider->TileContainer->FindChild(containerName);
    return container
               ? static_cast<std::size_t>(std::ranges::count_if(
                     container->Children(),
                     [](SceneObject* tile) { return tile->Get<ImageGraphic>()->CurrentSprite().Image != nullptr; }))
               : 0;
  }
  // True if a sharp tile covers this pixel.
  bool IsPixelCovered(const Vector2& pixel) const {
    RectOf(Transformer->Object()).PlaceWithParents();
    for (const Ref<MapTile>& tile : MapTileProvider->GetLoadedTiles()) {
      // The pixel is converted into the tile's own space, so the comparison with an upright
      // rectangle also holds on a rotated map.
      const Vector3 localPoint = tile->Object().ToLocal({pixel, 0});
      if (RectOf(tile->Object()).LocalRectangle().Contains(Vector2(localPoint))) return true;
    }
    return false;
  }

  Ref<RectTransformer> Transformer;
  Ref<TileProvider> MapTileProvider;
  Ref<LoaderController> Loader;
  MapPositionPtr PositionController;
};

TEST_F(MapCanvasTest, ConvertsBetweenLocalAndGeoCoordinates) {
  OpenMap();
  const TileId originTile = TileId::CoordinateToTileId(Site, 18);
  // The Mercator world is 40,075,016.7 m wide, and level 18 divides it into 2^18 = 262,144
  // columns, which gives 152.874 m for each tile.
  EXPECT_NEAR(MapTile::GetMercatorBounds(originTile).Size.x, 152.874, 0.001);
  // At level 1 the world has 2 × 2 tiles, and (0, 0) is their common corner. The point belongs to
  // the tile that has this corner as its minimum.
  EXPECT_EQ(ToText(TileId::CoordinateToTileId({0, 0}, 1)), "1-1-1");
  EXPECT_NEAR(MapTile::GetMercatorBounds(TileId(1, 1, 1)).Min.x, 0, 1e-6);
  EXPECT_NEAR(MapTile::GetMercatorBounds(TileId(1, 1, 1)).Min.y, 0, 1e-6);
  EXPECT_LT(GeoCoordinate::Distance(PositionController->GetCurrentGeoCoordinates(), Site), 0.01);

  const Vector2 mapPoint(40, -25);
  EXPECT_LT(glm::distance(PositionController->GeoToLocalCoordinates(PositionController->LocalToGeoCoordinate(mapPoint)),
                          mapPoint),
            0.001f);
}

// Each case starts from a known pose and gives the pan, the rotation and the scale after the
// gesture. In the first pinch, the distance between the fingers grows from 100 to 200, so the
// scale goes from 2 to 4. On the map turned by 90°, 60 pixels to the right become a pan of -60
// along the map's y axis.
TEST_F(MapCanvasTest, GesturesMoveRotateAndZoomMap) {
  struct Case {
    const char* Name;
    float Scale, Degrees;
    std::vector<Vector2> FirstFinger, SecondFinger;  // path of each finger; SecondFinger may be empty
    const char* ExpectedPose;
  };
  const std::vector<Case> cases{
      {"a drag follows the finger", 1, 0, {{100, 100}, {160, 130}}, {}, "60.0 30.0 | 0 | 1.00"},
      {"half as far on a map twice as large", 2, 0, {{100, 100}, {160, 130}}, {}, "30.0 15.0 | 0 | 2.00"},
      {"to the right on a turned map", 1, 90, {{100, 100}, {160, 100}}, {}, "0.0 -60.0 | 90 | 1.00"},
      {"a pinch zooms", 2, 0, {{150, 400}, {100, 400}}, {{250, 400}, {300, 400}}, "0.0 0.0 | 0 | 4.00"},
      {"not beyond the limit", 6, 0, {{150, 400}, {100, 400}}, {{250, 400}, {300, 400}}, "0.0 0.0 | 0 | 6.00"},
      {"two fingers turn", 1, 0, {{200, 300}, {300, 400}}, {{200, 500}, {100, 400}}, "0.0 0.0 | 90 | 1.00"},
  };
  for (const Case& testCase : cases) {
    SCOPED_TRACE(testCase.Name);
    Transformer->TranslationTransform->SetLocalPosition({});
    Transformer->RotationTransform->SetLocalEuler({0, 0, testCase.Degrees});
    Scale(testCase.Scale);
    // Both fingers are queued before the input frame runs, so that they move at the same time.
    // Otherwise a pinch would be seen as two movements of one finger.
    for (std::size_t i = 0; i < testCase.FirstFinger.size(); ++i) {
      Rig.AddTouch(i == 0 ? TouchPhase::Began : TouchPhase::Moved, testCase.FirstFinger[i], 0);
      if (!testCase.SecondFinger.empty())
        Rig.AddTouch(i == 0 ? TouchPhase::Began : TouchPhase::Moved, testCase.SecondFinger[i], 1);
      Rig.RunInputFrame();
    }
    EXPECT_EQ(DescribePose(), testCase.ExpectedPose);
    Rig.AddTouch(TouchPhase::Ended, testCase.FirstFinger.back(), 0);
    if (!testCase.SecondFinger.empty()) Rig.AddTouch(TouchPhase::Ended, testCase.SecondFinger.back(), 1);
    Rig.RunInputFrame();
    // The map must be idle before the next case sets its pose, so that no gesture carries over.
    EXPECT_EQ(Transformer->State(), TransformerState::Idle);
  }
}

TEST_F(MapCanvasTest, PinchKeepsTouchedPointsUnderFingers) {
  // Converts a pixel into the space below all three transforms, where a point of the map keeps its
  // coordinates during a gesture.
  const auto mapPointAt = [this](const Vector2& pixel) {
    return Vector2(Transformer->TranslationTransform->ToLocal({pixel, 0}));
  };
  const auto moveFingers = [this](TouchPhase phase, const Vector2& first, const Vector2& second) {
    Rig.AddTouch(phase, first, 0);
    Rig.AddTouch(phase, second, 1);
    Rig.RunInputFrame();
  };
  Scale(2);
  Rig.RunFrames();
  const Vector2 firstMapPoint = mapPointAt({60, 600}), secondMapPoint = mapPointAt({120, 600});
  moveFingers(TouchPhase::Began, {60, 600}, {120, 600});
  moveFingers(TouchPhase::Moved, {50, 620}, {130, 600});
  // The distance between the fingers is now about 180 instead of 60, and the line between them has
  // turned. Scale, rotation and pan must change together to keep both points in place.
  moveFingers(TouchPhase::Moved, {80, 500}, {180, 650});
  EXPECT_LT(glm::distance(mapPointAt({80, 500}), firstMapPoint), 0.01f);
  EXPECT_LT(glm::distance(mapPointAt({180, 650}), secondMapPoint), 0.01f);
  // At the maximum scale, the map cannot follow both fingers. Only the map point halfway between the fingers must stay
  // there.
  const Vector2 middleMapPoint = mapPointAt({130, 575});
  moveFingers(TouchPhase::Moved, {10, 395}, {390, 785});
  EXPECT_LT(glm::distance(mapPointAt({200, 590}), middleMapPoint), 0.01f);
  moveFingers(TouchPhase::Ended, {10, 395}, {390, 785});

  Transformer->RotatesAboutCentre = true;
  const Vector2 centreMapPoint = mapPointAt({200, 400});
  // The fingers are around (100, 200) and come together from 200 to 100 pixels apart. Zooming
  // about their middle would move the point at the centre of the screen, so this tells the two
  // modes apart.
  moveFingers(TouchPhase::Began, {100, 100}, {100, 300});
  moveFingers(TouchPhase::Moved, {100, 150}, {100, 250});
  moveFingers(TouchPhase::Ended, {100, 150}, {100, 250});
  EXPECT_LT(glm::distance(mapPointAt({200, 400}), centreMapPoint), 0.01f);
}

TEST_F(MapCanvasTest, SmoothedMapReachesItsTarget) {
  Transformer->EnableSmoothing = true;
  const auto dragMap = [this] {
    Transformer->TranslationTransform->SetLocalPosition({});
    Rig.Press({100, 100});
    Rig.MoveTo({200, 100});
  };
  dragMap();
  // The finger has moved by 100, but the first step covers just a part of this way.
  const float positionAfterFirstStep = Transformer->TranslationTransform->LocalPosition().x;
  EXPECT_GT(positionAfterFirstStep, 20);
  EXPECT_LT(positionAfterFirstStep, 60);
  Rig.Release({200, 100});
  EXPECT_TRUE(Rig.RunUntil([this] { return Transformer->State() == TransformerState::Idle; }, 2));
  // The comparison is exact: smoothing must end on the target itself, and not merely come close to
  // it.
  EXPECT_EQ(Transformer->TranslationTransform->LocalPosition().x, 100);

  // Other code moves the map during smoothing. This must have an effect only if AllowChangingFromOutside is true.
  for (const bool isChangeAllowed : {false, true}) {
    Transformer->AllowChangingFromOutside = isChangeAllowed;
    dragMap();
    Transformer->TranslationTransform->SetLocalPosition({-50, 0, 0});
    Rig.Release({200, 100});
    Wait(2);
    EXPECT_EQ(Transformer->TranslationTransform->LocalPosition().x, isChangeAllowed ? -50 : 100);
  }
}

TEST_F(MapCanvasTest, LoadsSharpTilesWhenMapRests) {
  OpenMap();
  int frameCount = 0;
  EXPECT_TRUE(Rig.RunUntil([&] {
    // A small movement in each frame keeps the map from resting. Meanwhile only coarse tiles may
    // be requested, here those of level 16 for a map at level 18.
    Transformer->TranslationTransform->SetLocalPosition(Transformer->TranslationTransform->LocalPosition() +
                                                        Vector3(0.2f, 0, 0));
    return ++frameCount > 30 && RequestCount("/tiledata/16-") > 0;
  }));
  EXPECT_EQ(RequestCount("/tiledata/18-"), 0);
  // This is longer than several update intervals of 0.33 s, so the provider notices that the map
  // rests and loads the sharp tiles.
  Wait(1.5);
  EXPECT_GT(CountPictures("18hq"), 0u);
  // All tiles have loaded, so the loading sign must be hidden.
  EXPECT_FALSE(Loader->IsShown());

  const int requestCount = RequestCount("/tiledata/");
  Wait(3);
  EXPECT_EQ(RequestCount("/tiledata/"), requestCount);
}

TEST_F(MapCanvasTest, ZoomLevelFollowsScale) {
  DisablePictures();
  OpenMap(5);
  struct Case {
    float Scale;
    int Zoom;
  };
  // The order of the cases matters, because the level changes only if the scale is more than 2
  // away from the current level's own. Scale 2.9 leaves level 18 (5 - 2.9 = 2.1), but 4 then stays
  // at 17 (4 - 3 = 1). Likewise 5.5 stays at 19 (7 - 5.5 = 1.5), and 4.9 returns to 18.
  for (const Case& testCase :
       std::vector<Case>{{2.9f, 17}, {4, 17}, {5.1f, 18}, {7.1f, 19}, {5.5f, 19}, {4.9f, 18}, {0.5f, 16}}) {
    Scale(testCase.Scale);
    Wait(1.5);
    EXPECT_EQ(MapTileProvider->CurrentZoom(), testCase.Zoom) << testCase.Scale;
  }
}

TEST_F(MapCanvasTest, TilesCoverWholeView) {
  DisablePictures();
  for (const float mapRotationDegrees : {0.0f, 40.0f})
    for (const float scale : {6.0f, 1.5f, 0.5f}) {
      Transformer->RotationTransform->SetLocalEuler({0, 0, mapRotationDegrees});
      OpenMap(scale);
      Wait(4);
      // Samples 7 × 15 points of the view. The rotated map matters because its view reaches into
      // tiles that an upright rectangle of the same size would not touch.
      for (float x = 1; x < 400; x += 57)
        for (float y = 1; y < 800; y += 57)
          ASSERT_TRUE(IsPixelCovered({x, y})) << mapRotationDegrees << " " << scale << " " << x << " " << y;
      const int requestCount = RequestCount("/tiledata/");
      Wait(2);
      EXPECT_EQ(RequestCount("/tiledata/"), requestCount) << "tiles in view went and came again";
    }
}

TEST_F(MapCanvasTest, KeepsOldTilesUntilNewPicturesLoad) {
  // With no allowance for unused tiles, the old ones can survive only because the new ones have no
  // pictures yet.
  MapTileProvider->MaxUnusedTiles = 0;
  OpenMap(4);
  Wait(2);
  const std::size_t pictureCountBefore = CountPictures("18hq");
  EXPECT_GT(pictureCountBefore, 0u);
  Server.AddFault({.Path = "/tiles/", .Status = 500});
  // At scale 4 the map stayed at level 18, as 4 is within 2 of 5. Scale 2.9 is not, so level 17
  // takes over.
  Scale(2.9f);
  Wait(2);
  EXPECT_EQ(MapTileProvider->CurrentZoom(), 17);
  EXPECT_EQ(CountPictures("18hq"), pictureCountBefore);  // old pictures stay until new ones are loaded
  Server.ClearFaults();
  // Failed downloads are repeated only after a pause, so this wait is longer than the others.
  Wait(12);
  EXPECT_GT(CountPictures("17hq"), 0u);
  EXPECT_EQ(CountPictures("18hq"), 0u);
}

TEST_F(MapCanvasTest, RetriesFailedTileRequestsAfterPause) {
  struct TestPlacemarksProvider : Component, IMapPlacemarksProvider {
    int RequestCount = 0, RemovalCount = 0;
    bool IsBroken = true;
    Routine CreatePlacemarks(TileId, SceneLayersOptions) override {
      ++RequestCount;
      // Waits for a frame before the exception, so that the failure happens while the routine is
      // running and not when it starts.
      co_yield NextFrame{};
      if (IsBroken) throw std::runtime_error("no placemarks");
    }
    void RemovePlacemarks(const TileId&) override { ++RemovalCount; }
    void RemovePlacemark(const Guid&, const std::string&) override {}
  };
  auto& placemarksProvider = RoutineHost->Object().Add<TestPlacemarksProvider>();
  Server.AddFault({.Path = "/tiles/", .Status = 500});
  OpenMap();
  // Initialises the provider again, now with a source of placemarks and a single zoom level, so
  // that each tile makes a known number of requests.
  MapTileProvider->Initialize(PositionController, {{18, 5, 2, true}}, MapProvider::Street, {}, &placemarksProvider);
  Wait(3);
  const int pictureRequestCount = RequestCount("/tiles/"), placemarkRequestCount = placemarksProvider.RequestCount;
  EXPECT_GT(placemarkRequestCount, 0);
  EXPECT_FALSE(Loader->IsShown());
  Wait(4);
  // The counts must stay the same for these 4 s: the tiles wait before a retry and do not ask
  // again with each update.
  EXPECT_EQ(RequestCount("/tiles/"), pictureRequestCount);
  EXPECT_EQ(placemarksProvider.RequestCount, placemarkRequestCount);
  EXPECT_EQ(CountPictures("18hq"), 0u);

  Server.ClearFaults();
  placemarksProvider.IsBroken = false;
  Wait(8);
  // Each tile has tried twice: once with the failure, and once after the pause. A higher count
  // would mean that loaded placemarks are requested again.
  EXPECT_EQ(placemarksProvider.RequestCount, 2 * placemarkRequestCount);
  EXPECT_EQ(CountPictures("18hq"), MapTileProvider->GetLoadedTiles().size());
  for (const Ref<MapTile>& tile : MapTileProvider->GetLoadedTiles()) EXPECT_TRUE(tile->PlacemarkLoaded());
  MapTileProvider->GetLoadedTiles().front()->ClearPlacemarks();
  EXPECT_EQ(placemarksProvider.RemovalCount, 1);
}

TEST_F(MapCanvasTest, ResumesLoadingTilesWhenShownAgain) {
  Server.AddFault({.Path = "/tiles/", .DelaySeconds = 0.3});
  OpenMap();
  Wait(0.5);
  // The answers take 0.3 s, so the map can be hidden while downloads are still running. They must
  // not leave the loading sign on, and no tile may stay without its picture later.
  Transformer->Object().SetActive(false);
  Wait(0.5);
  EXPECT_FALSE(Loader->IsShown());
  Transformer->Object().SetActive(true);
  Wait(4);
  EXPECT_GT(CountPictures("18hq"), 0u);
  EXPECT_EQ(CountPictures("18hq"), MapTileProvider->GetLoadedTiles().size());
}

// Without a network, unused tiles must stay on the map, because they could not be loaded again.
TEST_F(MapCanvasTest, ReopeningMapOnlineRemovesUnusedTiles) {
  DisablePictures();
  OpenMap();
  Wait(2);
  const std::size_t tileCountInView = MapTileProvider->GetLoadedTiles().size();
  Transformer->TranslationTransform->SetLocalPosition(Transformer->TranslationTransform->LocalPosition() +
                                                      Vector3(300, 0, 0));
  Wait(2);
  const std::size_t tileCountBefore = MapTileProvider->GetLoadedTiles().size();
  // Makes sure that there are unused tiles at all. Otherwise the comparisons below would prove
  // nothing.
  ASSERT_GT(tileCountBefore, tileCountInView);
  const auto countTilesAfterReopening = [&](double afterSeconds, bool hasNetwork) {
    Phone.System->HasNetwork = hasNetwork;
    Transformer->Object().SetActive(false);
    Wait(afterSeconds);
    Transformer->Object().SetActive(true);
    Wait(1);
    return MapTileProvider->GetLoadedTiles().size();
  };
  // The case that removes tiles comes last, because the others need the full count. A short
  // absence keeps the tiles, and so does a long one without a network.
  EXPECT_EQ(countTilesAfterReopening(10, true), tileCountBefore);
  EXPECT_EQ(countTilesAfterReopening(60, false), tileCountBefore);
  EXPECT_EQ(countTilesAfterReopening(60, true), tileCountBefore - tileCountInView);
}

RoutineOf<PlacemarksSearchResultPtr> FindWithUnavailableGis() {
  const auto searchResult = std::make_shared<PlacemarksSearchResult>();
  // The search itself succeeds and reports the problem only in its status. Find() has to turn this
  // into an exception.
  searchResult->Status = PlacemarksSearchStatus::GisUnavailable;
  co_yield PlacemarksSearchResultPtr(searchResult);
}

TEST_F(MapCanvasTest, PlacemarkSearchFailsIfGisIsUnavailable) {
  const TileSearches searches;
  const BoxSearch boxSearch([](const auto&) { return FindWithUnavailableGis(); });
  for (const bool isQuiet : {false, true})
    EXPECT_TRUE(Run(searches.Find({1, 1, 1}, boxSearch, {}, isQuiet)).IsFaulted()) << isQuiet;
}

TEST_F(MapCanvasTest, ZoomingKeepsLineWidthOnScreen) {
  const std::vector<MapLine> lines{{{0, 0}, {100, 0}}, {{100, 0}, {100, 50}, {0, 50}}};
  Scale(1);
  SceneObject& lineObject = CanvasMesh::CreateAllInOneLineMesh(*Transformer->TranslationTransform, lines, nullptr,
                                                               *Transformer->ScalingTransform);
  const auto& lineGraphic = *lineObject.GetInChildren<MultiPointsLineGraphic>();
  for (const float scale : {1.0f, 4.0f}) {
    Scale(scale);
    Wait(0.3);
    std::vector<CanvasBatch> paintedBatches;
    lineGraphic.Paint(paintedBatches, {});
    // The lines have 1 + 2 = 3 segments, and each is drawn as two triangles with 6 vertices, which
    // gives 18.
    ASSERT_EQ(paintedBatches.front().Vertices.size(), 18u);
    float minY = 1e9f, maxY = -1e9f;
    // The first 6 vertices belong to the horizontal segment, so their extent in y is the line's
    // width. Its product with the scale must be 6.4 both times: the width is 6.4 at scale 1 and
    // 1.6 at scale 4.
    for (int i = 0; i < 6; ++i) {
      minY = std::min(minY, paintedBatches.front().Vertices[static_cast<std::size_t>(i)].Position.y);
      maxY = std::max(maxY, paintedBatches.front().Vertices[static_cast<std::size_t>(i)].Position.y);
    }
    EXPECT_THAT((maxY - minY) * scale, FloatNear(0.8f * 8, 0.01f));
    // The lowest line is at y = -25. Touches below this line are hits only within the tolerance.
    const float touchTolerance = TOUCH_TOLERANCE / scale;
    EXPECT_TRUE(lineGraphic.IsHitAt({0, -25 - touchTolerance * 0.9f}));
    EXPECT_FALSE(lineGraphic.IsHitAt({0, -25 - touchTolerance * 1.1f}));
  }
}

TEST_F(MapCanvasTest, HighlightingDoublesMarkerSize) {
  SceneObject& marker = AddRectangle(*Transformer->TranslationTransform, "Marker");
  RectOf(marker).SetSizeDelta({20, 12});
  SceneObject& markerBorder = AddRectangle(marker, "Border");
  MobileMapObjectHighlighter highlighter;
  highlighter.HighlightObject(marker, WHITE, "");
  EXPECT_EQ(RectOf(marker).Size(), Vector2(40, 24));
  EXPECT_FALSE(markerBorder.IsActive());
  // Undoing must restore the size and also show the border that highlighting has hidden.
  highlighter.UndoHighlightObject();
  EXPECT_EQ(RectOf(marker).Size(), Vector2(20, 12));
  EXPECT_TRUE(markerBorder.IsActive());
}

}  // namespace
}  // namespace plom
