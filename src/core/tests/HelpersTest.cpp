/*
 * Checks small helpers against worked values: number and length formatting, comparisons with a
 * precision, list batches, colours, images, scene objects and rectangle offsets. The plain tests
 * call functions and compare results. Those on the SceneHelpers fixture also build scene objects,
 * and where a component does the work they run frames before they look at the outcome. Several
 * tests cover further helpers that their names don't mention.
 */
#include "CalibrationResult.h"
#include "Camera.h"
#include "CameraFollowers.h"
#include "CanvasExtensions.h"
#include "Files.h"
#include "FloatingPoint.h"
#include "Graphics.h"
#include "Localisation.h"
#include "MeasurementUnits.h"
#include "PlomTest.h"
#include "Renderer.h"
#include "SceneExtensions.h"
#include "StoredData.h"
#include "SymbolsCache.h"
#include "TextAndLists.h"
#include "Vector2dConverter.h"
#include "VectorExtensions.h"

namespace plom {
namespace {

TEST(Helpers, FormatsMetricAndImperialLengths) {
  struct Case {
    double Metres;
    MeasurementSystem System;
    const char* Text;
  };
  constexpr auto METRIC = MeasurementSystem::Metric, IMPERIAL = MeasurementSystem::Imperial;
  // Metric lengths get two decimals at 1.234 but none at 20.4, and -0.001 must not become "-0m".
  // Imperial inches are cut, not rounded: 1.8 m is 5 feet 10.87 inches and gives 5'10". Only a
  // value a hair below the next inch goes up, so 0.99997 feet gives 12 inches, without a carry
  // into the feet. At 15.3 m, just over 50 feet, the inches are dropped.
  for (const auto& [metres, system, text] : {Case{25.5, METRIC, "26m"},
                                             {1.234, METRIC, "1.23m"},
                                             {2, METRIC, "2m"},
                                             {20, METRIC, "20m"},
                                             {20.4, METRIC, "20m"},
                                             {-0.001, METRIC, "0m"},
                                             {1.8, IMPERIAL, "5'10\""},
                                             {-1.8, IMPERIAL, "-5'10\""},
                                             {-0.15, IMPERIAL, "-0'5\""},
                                             {15.24, IMPERIAL, "50'0\""},
                                             {15.3, IMPERIAL, "50'"},
                                             {0.99997 * 0.3048, IMPERIAL, "0'12\""},
                                             {0.9144f, IMPERIAL, "3'0\""},
                                             {-2.1336f, IMPERIAL, "-7'0\""}})
    EXPECT_EQ(MetersToMeasurementUnitsInText(metres, system), text) << metres;
  // A value outside the enumeration must throw, not fall back to one of the two systems.
  EXPECT_THROW(MetersToMeasurementUnitsInText(1, MeasurementSystem{7}), std::out_of_range);
  LoadLocalisation(ResourceFolder() / "Localisation");
  SetLanguage("de");
  EXPECT_EQ(MetersToMeasurementUnitsInText(1.234, METRIC), "1,23m");
  // The language is a global setting, so it goes back to English for the tests that follow.
  SetLanguage("en");
}

// Also tests the helper functions for texts, lists and vectors.
TEST(Helpers, ComparesNumbersWithGivenPrecision) {
  // The last argument is the number of decimals that count: a difference of 0.0001 vanishes at 3
  // and shows at 4.
  EXPECT_TRUE(AlmostEquals(1.0001f, 1.0f, 3));
  EXPECT_FALSE(AlmostEquals(1.0001f, 1.0f, 4));
  EXPECT_TRUE(GreaterThan(1.0001f, 1.0f, 4) && LessThanOrEqualTo(1.0001f, 1.0f, 3));
  // A leading digit and an empty text stay as they are. "Ü" takes more than one byte in UTF-8, so
  // changing the case of the first byte alone would not do.
  EXPECT_EQ(ToUpperFirstChar("pipe") + ToUpperFirstChar("7a") + ToUpperFirstChar("") + ToLowerFirstChar("Überlauf"),
            "Pipe7aüberlauf");
  const std::vector<int> numbers{1, 2, 3, 4, 5, 6, 7};
  // Seven numbers in batches of three give 3, 3 and 1. The last batch is left short, not padded.
  const auto batches = Batch(numbers, 3);
  ASSERT_EQ(batches.size(), 3u);
  EXPECT_EQ(batches[2].front(), 7);
  EXPECT_EQ(batches[2].size(), 1u);
  EXPECT_TRUE(Batch(std::vector<int>(), 3).empty());
  // The foot of the perpendicular at x = 9 lies beyond the end of the line, so the result is the
  // end point at 5. At x = 2 it lies within.
  EXPECT_EQ(NearestPointOnFiniteLine({9, 1}, {0, 0, 0}, {5, 0, 0}), Vector3(5, 0, 0));
  EXPECT_EQ(NearestPointOnFiniteLine({2, 1}, {0, 0, 0}, {5, 0, 0}), Vector3(2, 0, 0));
  EXPECT_EQ(ToJson(Vector2d{1.5, 2, 9}), R"({"x":1.5,"y":2})");
}

// Also tests the text of GnssDataViewModel, and the factor of StoredFloatData.
TEST(Helpers, GnssDataComparisonIgnoresAccuracy) {
  const GnssDataViewModel gnssData{{45.1234567891, -75.5, 10.456}, 0, 0.0126};
  EXPECT_EQ(ToText(gnssData), "Lat: 45.1234568; Lng: -75.5; Alt: 10.46; Az: 0; Acc: 0.013");
  // Accuracies of 0.0126 and 5 compare as equal, while an azimuth of 1 instead of 0 makes the data
  // differ.
  EXPECT_EQ(gnssData, (GnssDataViewModel{gnssData.Location, 0, 5}));
  EXPECT_NE(gnssData, (GnssDataViewModel{gnssData.Location, 1, 0.0126}));
  StoredFloatData percentData(100);
  float notifiedValue = 0;
  const auto subscription = percentData.ValueChanged.Subscribe([&](float value) { notifiedValue = value; });
  // Listeners get the value times the factor, 0.5 * 100 = 50, while DataWithoutFactor() returns
  // what was set.
  percentData.SetData(0.5f);
  EXPECT_EQ(notifiedValue, 50);
  EXPECT_EQ(percentData.DataWithoutFactor(), 0.5f);
}

class SceneHelpers : public PlomTest {};

// Also tests HexToColor() and LoadPNG().
TEST_F(SceneHelpers, DecodesEachSymbolOnce) {
  const std::string redImageBase64 = ToBase64(EncodePng(Image(3, 2, {1, 0, 0, 1})));
  SymbolsCache symbolsCache;
  // Three ways to fail: no text, text that is not Base64, and valid Base64 whose content is no
  // image. Only the first may log the message counted below.
  symbolsCache.AddSymbols({{"red", redImageBase64}, {"empty", ""}, {"broken", "?"}, {"no image", ToBase64("text")}});
  const TexturePtr redTexture = symbolsCache.at("red");
  EXPECT_EQ(redTexture->Width(), 3);
  EXPECT_EQ(Rig.LogCount("Symbol string is null or empty"), 1);
  // The keys are known by now, so the good images must be ignored: "red" keeps its texture object,
  // and the failed keys stay null. An unknown key throws instead of giving null.
  symbolsCache.AddSymbols(
      {{"red", redImageBase64}, {"empty", redImageBase64}, {"broken", redImageBase64}, {"no image", redImageBase64}});
  EXPECT_EQ(symbolsCache.at("red"), redTexture);
  for (const char* key : {"empty", "broken", "no image"}) EXPECT_EQ(symbolsCache.at(key), nullptr) << key;
  EXPECT_THROW(symbolsCache.at("unknown"), std::out_of_range);
  // The last two hexadecimal digits are the alpha value: 80 is 128 of 255.
  EXPECT_EQ(HexToColor("#FF000080").A, 128 / 255.0f);
  EXPECT_EQ(HexToColor("Fuchsia"), (Colour{1, 0, 1, 1}));
  EXPECT_EQ(HexToColor("reddish"), TRANSPARENT);
  EXPECT_EQ(LoadPNG(Phone.System->Folder / "none.png"), nullptr);
  // The file holds just the first four bytes of the PNG signature, so it exists but can't be
  // decoded.
  ReplaceFile(Phone.System->Folder / "cut off.png", "\x89PNG");
  EXPECT_EQ(LoadPNG(Phone.System->Folder / "cut off.png"), nullptr);
}

// Also tests AddToRoot(), SetYPosition() and the number of children.
TEST_F(SceneHelpers, FindsObjectsAndTheirBounds) {
  const Ref<SceneObject> root = FindObject("/DynamicObjects");
  const auto object = SceneObject::Create("object");
  // With the root at x = 5, world and local positions differ. The object must keep its world
  // position 0 when it is added, which makes its local x -5.
  root->SetPosition({5, 0, 0});
  AddToRoot(*object);
  EXPECT_EQ(object->Parent(), root.Get());
  EXPECT_EQ(object->Position(), Vector3(0));
  SetYPosition(*object, 3, false);
  EXPECT_EQ(object->LocalPosition(), Vector3(-5, 3, 0));

  const auto tile = SceneObject::Create("tile 19-1-2", object.Get());
  EXPECT_EQ(FindDeepChild(*root, "tile 19-1-2"), tile.Get());
  EXPECT_EQ(FindDeepChild(*root, "19-1-2"), nullptr);
  EXPECT_EQ(GetObjectBounds(*root).Size(), Vector3(0));
  // Cubes of side 1 centred at -2 and 2 reach from -2.5 to 2.5, hence the width of 5 below.
  for (const float x : {-2.0f, 2.0f}) {
    const auto cube = SceneObject::Create("part", tile.Get());
    cube->SetLocalPosition({x, 0, 0});
    cube->Add<MeshRenderer>().SetSharedMesh(CubeMesh());
  }
  EXPECT_TRUE(NearlyEqual(GetObjectBounds(*root).Size(), {5, 1, 1}));
  tile->Child(0)->SetActive(false);
  EXPECT_EQ(GetChildrenCount(*tile), 2);
  EXPECT_EQ(GetChildrenCount(*tile, true), 1);
  DestroyChildren(*tile);
  EXPECT_EQ(GetChildrenCount(*tile), 0);
}

TEST_F(SceneHelpers, PlacesObjectsRelativeToCamera) {
  const auto camera = SceneObject::Create("eye"), signObject = SceneObject::Create("sign"),
             objectBelow = SceneObject::Create("below");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  camera->SetPosition({0, 2, 0});
  camera->SetEuler({30, 90, 0});
  SpawnFacedToCamera(*signObject, 0.1f, 0, false);
  EXPECT_NEAR(glm::distance(signObject->Position(), camera->Position()), 1, 1e-5);
  EXPECT_TRUE(NearlyEqual(signObject->Forward(), camera->Forward()));
  // The sign is at the camera's height, 4 metres along x. Its forward direction must point away
  // from the camera, which is RIGHT.
  signObject->SetPosition({4, 2, 0});
  EXPECT_TRUE(NearlyEqual(LookAtCamera(*signObject, true).Forward(), RIGHT));
  signObject->Add<LinearScale>();
  objectBelow->Add<OcclusionRadius>();
  Rig.RunFrames();
  EXPECT_TRUE(NearlyEqual(signObject->LocalScale(), Vector3(2)));
  EXPECT_EQ(objectBelow->Position(), Vector3(0, -250, 0));
}

TEST_F(SceneHelpers, SettingOneRectangleSideKeepsOthers) {
  auto& rectangle = RectOf(*SceneObject::Create("panel"));
  rectangle.FillParent(1, 2, 3, 4);
  SetLeft(rectangle, 10);
  SetTop(rectangle, 40);
  // The bottom 2 and the right 3 from FillParent() survive. OffsetMax holds the right and top
  // distances negated.
  EXPECT_EQ(rectangle.OffsetMin(), Vector2(10, 2));
  EXPECT_EQ(rectangle.OffsetMax(), Vector2(-3, -40));
  SetRight(rectangle, 30);
  SetBottom(rectangle, 20);
  EXPECT_EQ(rectangle.OffsetMin(), Vector2(10, 20));
  EXPECT_EQ(rectangle.OffsetMax(), Vector2(-30, -40));
}

}  // namespace
}  // namespace plom
