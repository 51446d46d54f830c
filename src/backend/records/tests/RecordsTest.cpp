// Tests how the backend's records are read and written.
#include <gtest/gtest.h>

#include "Company.h"
#include "EngineLog.h"
#include "PlacemarkSearch.h"
#include "RealityCaptures.h"
#include "ShownHeights.h"
#include "Tags.h"
#include "Templates.h"

namespace plom {
namespace {

// Reads the JSON as a T and returns the error message, or an empty text if the JSON is valid.
template <class T>
std::string JsonErrorOf(const std::string& json) {
  // The value that was read is discarded. Exceptions other than JsonError are not caught here, so
  // they make the calling test fail.
  try {
    FromJson<T>(json);
  } catch (const JsonError& error) {
    return error.what();
  }
  return {};
}

// A pole or a phone lower than 0.3 m means that no height was entered.
TEST(ApplicationOptions, LowPoleGivesNoPhoneHeight) {
  ApplicationOptions options;
  options.GnssMode = GnssMode::ExternalOnly;
  // The phone's height is the pole's height minus the antenna's offset, and both heights are
  // checked. In the second case the difference would be 0.52 m, but the pole of 0.02 m is too low.
  // In the third the pole is high enough, but the phone would be at 0.1 m. The last gives 1.8 -
  // 0.1 = 1.7 m.
  for (const auto& [poleHeight, antennaOffset, phoneHeight] :
       std::vector<std::tuple<float, float, std::optional<float>>>{
           {0, 0.1f, {}}, {0.02f, -0.5f, {}}, {0.5f, 0.4f, {}}, {1.8f, 0.1f, 1.7f}}) {
    options.ElevationPole = ElevationPole{.IsEnabled = true, .Height = poleHeight};
    options.AntennaPositionOffset.emplace().Offset.y = antennaOffset;
    // Compared separately, because value_or(0) on the next line makes a missing height look like a
    // height of 0.
    EXPECT_EQ(options.PhoneHeightOnPole().has_value(), phoneHeight.has_value()) << poleHeight;
    EXPECT_NEAR(options.PhoneHeightOnPole().value_or(0), phoneHeight.value_or(0), 1e-5f);
  }
}

TEST(Geometry, ReadsNestedGeometriesByType) {
  // Types 0, 1, 2 and 3 are a point, a line, a multi-geometry and a polygon. One multi-geometry
  // lies inside another, so reading has to be recursive. The lower-case "longitude" must be
  // accepted, unlike a lower-case "geometryType", which is rejected below.
  const auto geometry = FromJson<GeometryPtr>(R"({"GeometryType":2,"Geometries":[
      {"GeometryType":0,"Latitude":1,"longitude":2,"Altitude":null},
      {"GeometryType":2,"Geometries":[{"GeometryType":1,"Points":[{"Latitude":3,"Altitude":4}]},{"GeometryType":3,"Points":[]}]}]})");
  // A dynamic_cast to a reference throws std::bad_cast if the object has another class, so each
  // cast also checks the type that was read.
  const auto& parts = dynamic_cast<MultiGeometry&>(*geometry).Geometries;
  EXPECT_EQ(dynamic_cast<PointGeometry&>(*parts.at(0)).Longitude, 2);
  const auto& innerParts = dynamic_cast<MultiGeometry&>(*parts.at(1)).Geometries;
  EXPECT_EQ(dynamic_cast<LineGeometry&>(*innerParts.at(0)).Points.at(0).Altitude, 4);
  // The geometries are compared as JSON text, which covers all nested parts at once. The first
  // line checks the deep copy, the second checks writing and reading again.
  EXPECT_EQ(ToJson(CopyOf(geometry)), ToJson(geometry));
  EXPECT_EQ(ToJson(FromJson<GeometryPtr>(ToJson(geometry))), ToJson(geometry));

  EXPECT_EQ(JsonErrorOf<GeometryPtr>(R"({"GeometryType":4})"), "Unsupported type of geometry 4");
  EXPECT_NE(JsonErrorOf<GeometryPtr>(R"({"geometryType":0})"), "");  // invalid, because this name needs a capital G
  // A multi-geometry must have its Geometries, while a JSON null is valid and gives a null
  // pointer.
  EXPECT_NE(JsonErrorOf<GeometryPtr>(R"({"GeometryType":2})"), "");
  EXPECT_EQ(FromJson<GeometryPtr>("null"), nullptr);
}

TEST(ObjectTypeData, ReadsAndWritesEachType) {
  // ObjectType selects the family, then the subtype selects the class. The point subtypes 2 and 7
  // give the class for unknown points, and line subtype 5 gives the same class as subtype 1.
  // ObjectType 5 gives the base class. The references to type_info stay valid, because these
  // objects live until the program ends.
  const struct {
    const char* Json;
    const std::type_info& Type;
  } cases[] = {{R"({"ObjectType":1,"PointSubtype":1,"BoundingBoxShape":30})", typeid(ObjectPointDataViewModel)},
               {R"({"ObjectType":1,"PointSubtype":2})", typeid(UnknownPointDataViewModel)},
               {R"({"ObjectType":1,"PointSubtype":3,"Shape":12})", typeid(ManholePointDataViewModel)},
               {R"({"ObjectType":1,"PointSubtype":4,"DynamicProperties":{"a":"b"}})", typeid(CustomPointDataViewModel)},
               {R"({"ObjectType":1,"PointSubtype":7})", typeid(UnknownPointDataViewModel)},
               {R"({"ObjectType":2,"LineSubtype":0,"Diameter":0.3})", typeid(PipeLineDataViewModel)},
               {R"({"ObjectType":2,"LineSubtype":1,"Width":0.3})", typeid(PlainLineDataViewModel)},
               {R"({"ObjectType":2,"LineSubtype":5})", typeid(PlainLineDataViewModel)},
               {R"({"ObjectType":3,"Height":2})", typeid(AreaDataViewModel)},
               {R"({"ObjectType":5})", typeid(ObjectTypeDataViewModel)}};
  for (const auto& [json, expectedType] : cases) {
    SCOPED_TRACE(json);
    const auto objectTypeData = FromJson<ObjectTypeDataPtr>(json);
    // typeid gives the dynamic class only for the object itself, not for the pointer to it.
    const auto& originalObject = *objectTypeData;
    EXPECT_EQ(typeid(originalObject), expectedType);
    const auto typeDataCopy = FromJson<ObjectTypeDataPtr>(ToJson(objectTypeData));
    const auto& copiedObject = *typeDataCopy;
    EXPECT_EQ(typeid(copiedObject), expectedType);
    // Shows that a second round of reading and writing changes nothing. A member dropped by the
    // first read would be missing in both texts, so this comparison would not reveal it.
    EXPECT_EQ(ToJson(typeDataCopy), ToJson(objectTypeData));
  }
  // ObjectType is required, and points and lines also need their subtype. Areas are valid without
  // one, as the table above shows.
  for (const char* invalidJson : {R"({})", R"({"ObjectType":1})", R"({"ObjectType":2})"})
    EXPECT_NE(JsonErrorOf<ObjectTypeDataPtr>(invalidJson), "") << invalidJson;

  ManholePointDataViewModel manhole;
  // The class alone does not make a manhole: IsPointOfType also needs ObjectType to be Point.
  // ToRecordAltitude depends on this when it decides whether an altitude is a depth.
  manhole.ObjectType = ObjectType::Area;
  EXPECT_FALSE(manhole.IsPointOfType(PointSubtype::Manhole));
  manhole.ObjectType = ObjectType::Point;
  EXPECT_TRUE(manhole.IsPointOfType(PointSubtype::Manhole));
  EXPECT_FALSE(manhole.IsPointOfType(PointSubtype::Object));
}

TEST(Placemark, ObjectTypeOverridesGeometryType) {
  // The first two cases have a point's GeometryType, but ObjectType wins. The others have no
  // ObjectType, so the geometry decides. The last one is a multi-geometry with a polygon and a
  // point, and counts as an area.
  const struct {
    const char* Json;
    const char* ExpectedKind;  // "point", "line", "area" or "model"
  } cases[] = {
      {R"({"ObjectType":2,"GeometryType":0})", "line"},
      {R"({"ObjectType":5,"GeometryType":0})", "model"},
      {R"({"GeometryType":0})", "point"},
      {R"({"GeometryType":3})", "area"},
      {R"({"GeometryType":5})", "model"},
      {R"({"GeometryType":2,"Geometry":{"GeometryType":2,"Geometries":[{"GeometryType":3},{"GeometryType":0}]}})",
       "area"}};
  for (const auto& [json, expectedKind] : cases) {
    const auto placemark = FromJson<PlacemarkBaseDataViewModel>(json);
    // Joins the names of all kinds that apply. A placemark of two kinds would give a text such as
    // "linemodel" and one of no kind an empty text, so the comparison also proves that exactly one
    // kind applies.
    const std::string foundKind = std::string(placemark.IsPoint() ? "point" : "") + (placemark.IsLine() ? "line" : "") +
                                  (placemark.IsArea() ? "area" : "") + (placemark.IsModel() ? "model" : "");
    EXPECT_EQ(foundKind, expectedKind) << json;
  }

  SetConsoleLogEnabled(false);
  // This record is a line by its ObjectType but has no geometry. Asking for the line gives an
  // empty result, while asking for a point throws.
  const auto wrongGeometry = FromJson<PlacemarkBaseDataViewModel>(cases[0].Json);
  EXPECT_TRUE(wrongGeometry.GetLineGeometry().empty());
  EXPECT_THROW(wrongGeometry.GetPointGeometry(), std::invalid_argument);
  // Counting as an area does not guarantee that the polygons can be read: this geometry also
  // contains a point, and the call throws.
  EXPECT_THROW(FromJson<PlacemarkBaseDataViewModel>(cases[5].Json).GetPoligonGeometries(), std::invalid_argument);
  SetConsoleLogEnabled(true);
}

// Also tests that a point without a valid altitude gets the record's altitude.
TEST(Placemark, HeaderShowsIdIfTitleIsMissing) {
  PlacemarkBaseDataViewModel placemark;
  placemark.Id = "7";
  // This is "<Null>" with escaped brackets. It counts as a missing title, so the header falls back
  // to ExternalId, or to Id if there is no ExternalId.
  placemark.Title = "&lt;Null&gt;";
  placemark.Altitude = 3;
  EXPECT_EQ(placemark.ValidateHeaderText(), "7");
  placemark.ExternalId = "outside";
  EXPECT_EQ(placemark.ValidateHeaderText(), "outside");
  // The unique ID is still built from Id, although ExternalId is now set and is preferred in the
  // header.
  EXPECT_EQ(placemark.UniqueId(), "7_00000000-0000-0000-0000-000000000000");
  // An altitude as close to 0 as 1e-10 counts as missing, so the record's 3 is used. 12.5 is valid
  // and wins, until ClampToGround makes the record's altitude win again.
  EXPECT_EQ(placemark.GetAltitudeOrDefault(1e-10), 3);
  EXPECT_EQ(placemark.GetAltitudeOrDefault(12.5), 12.5);
  placemark.AltitudeMode = AltitudeMode::ClampToGround;
  EXPECT_EQ(placemark.GetAltitudeOrDefault(12.5), 3);
}

// In some records heights are missing, or have a number that means "no height".
TEST(Heights, InterpolatesMissingHeights) {
  constexpr std::optional<double> NO_HEIGHT;
  using Heights = std::vector<double>;
  const auto relativeMode = AltitudeMode::RelativeToGround, absoluteMode = AltitudeMode::Absolute;
  // Missing heights are interpolated by distance, not by vertex number. In "two missing", the
  // height falls from -1 to -5 over 400 m, which gives -2 at 100 m and -3 at 200 m.
  const struct {
    const char* Description;
    AltitudeMode Mode;
    // A valid record height replaces missing vertex heights before anything is interpolated. A
    // record height of 0 is not used for this, even in relative mode, where a vertex height of 0
    // is valid. When clamped to the ground, the record's height replaces all vertex heights.
    std::optional<double> RecordHeight;
    std::vector<std::optional<double>> VertexHeights;  // of vertices at 0, 100, 200 and 400 m
    // The two differ if heights are missing at the ends. A line repeats its nearest known height,
    // but an area interpolates around its closed outline. There, the way from -2 at 200 m through
    // the last and first vertices to -1 at 100 m is 200 + 400 + 100 = 700 m long. The last vertex
    // gets -2 + 200/700 = -1.714, and the first gets -2 + 600/700 = -1.143.
    Heights LineHeights, AreaHeights;
  } cases[]{{"all present", absoluteMode, NO_HEIGHT, {45, 46, 47, 48}, {45, 46, 47, 48}, {45, 46, 47, 48}},
            {"one missing", absoluteMode, 0, {44, NO_HEIGHT, 46, 48}, {44, 45, 46, 48}, {44, 45, 46, 48}},
            {"two missing", relativeMode, 0, {-1, 9999, -999, -5}, {-1, -2, -3, -5}, {-1, -2, -3, -5}},
            {"missing at the ends",
             relativeMode,
             NO_HEIGHT,
             {1e30, -1, -2, -99999},
             {-1, -1, -2, -2},
             {-1.143, -1, -2, -1.714}},
            {"the record's height is used first",
             absoluteMode,
             44,
             {NO_HEIGHT, 45, 0, -999},
             {44, 45, 44, 44},
             {44, 45, 44, 44}},
            {"the record's height is invalid",
             relativeMode,
             9999,
             {NO_HEIGHT, -2, -2, -2},
             {-2, -2, -2, -2},
             {-2, -2, -2, -2}},
            {"0 above the ground is valid",
             relativeMode,
             NO_HEIGHT,
             {-1, 0, NO_HEIGHT, -3},
             {-1, 0, -1, -3},
             {-1, 0, -1, -3}},
            {"0 above the ellipsoid is invalid",
             absoluteMode,
             NO_HEIGHT,
             {45, 0, 45, 45},
             {45, 45, 45, 45},
             {45, 45, 45, 45}},
            {"none at all",
             absoluteMode,
             -1.7976931348623157e308,
             {NO_HEIGHT, NAN, 9999, NO_HEIGHT},
             {0, 0, 0, 0},
             {0, 0, 0, 0}},
            {"clamped to the ground",
             AltitudeMode::ClampToGround,
             -1,
             {5, NO_HEIGHT, 5, 5},
             {-1, -1, -1, -1},
             {-1, -1, -1, -1}}};
  for (const auto& testCase : cases) {
    SCOPED_TRACE(testCase.Description);
    PlacemarkFullDataViewModel record;
    record.AltitudeMode = testCase.Mode;
    record.Altitude = testCase.RecordHeight;
    LineGeometry lineGeometry;
    PolygonGeometry areaGeometry;  // its last side, back to the first vertex, is 400 m long
    // The vertices lie on the equator, where dividing metres by 111319.5 gives degrees of
    // longitude. The size of Points before a vertex is added is the index of that vertex, so it
    // selects the matching height.
    for (const double metresFromStart : {0, 100, 200, 400})
      lineGeometry.Points.emplace_back(0, metresFromStart / 111319.5,
                                       testCase.VertexHeights[lineGeometry.Points.size()]);
    areaGeometry.Points = lineGeometry.Points;
    const auto expectNear = [](const Heights& shown, const Heights& expected) {
      // ASSERT leaves only this lambda, not the test. It keeps the loop from reading beyond the
      // shorter list. The tolerance is needed because expected values such as -1.143 are rounded.
      ASSERT_EQ(shown.size(), expected.size());
      for (std::size_t i = 0; i < shown.size(); ++i) EXPECT_NEAR(shown[i], expected[i], 1e-3) << i;
    };
    expectNear(ShownHeights(record, lineGeometry), testCase.LineHeights);
    expectNear(ShownHeights(record, areaGeometry), testCase.AreaHeights);
  }
}

// Laterals and points of an unknown subtype never use the record's height.
TEST(Heights, PointTypeDecidesIfRecordHeightIsUsed) {
  PlacemarkFullDataViewModel record = FromJson<PlacemarkFullDataViewModel>(R"({"Altitude":45,"ObjectType":1})");
  EXPECT_EQ(ShownHeight(record, {0, 0}), 45);
  EXPECT_EQ(ShownHeight(record, {0, 0, -9999}), 45);
  EXPECT_EQ(ShownHeight(record, {0, 0, 44}), 44);
  // From here on the record's 45 is no longer used: a point without its own height gets 0, while
  // its own 44 still counts.
  record.ObjectTypeData = std::make_shared<CustomPointDataViewModel>();
  EXPECT_EQ(ShownHeight(record, {0, 0}), 0);
  EXPECT_EQ(ShownHeight(record, {0, 0, 44}), 44);
}

// Also tests that manholes get the template's altitude, which is their depth.
TEST(Template, ConvertsAltitudeToModeOfTemplate) {
  // The ground is at 46 in all cases. An altitude of 0 means "on the terrain", so it is stored as
  // 0 in relative mode but as 46 in absolute mode. 47.5 is stored as 47.5 - 46 = 1.5 in relative
  // mode.
  const struct {
    AltitudeMode Mode;
    double PlacedAltitude, StoredAltitude;
  } cases[] = {{AltitudeMode::RelativeToGround, 0, 0},
               {AltitudeMode::RelativeToGround, 47.5, 1.5},
               {AltitudeMode::Absolute, 0, 46},
               {AltitudeMode::Absolute, 47.5, 47.5},
               {AltitudeMode::ClampToGround, 47.5, 0}};
  PlacemarkFullDataViewModel templateRecord;
  for (const auto& [altitudeMode, placedAltitude, storedAltitude] : cases) {
    templateRecord.AltitudeMode = altitudeMode;
    // An exact comparison works, because 46, 47.5 and 1.5 have exact binary representations.
    EXPECT_EQ(ToRecordAltitude(templateRecord, placedAltitude, 46), storedAltitude);
  }
  templateRecord.ObjectTypeData = std::make_shared<ManholePointDataViewModel>();
  // Set explicitly, because IsPointOfType checks ObjectType as well as the subtype. The result is
  // then -2.6, whatever the placed altitude and the ground height are.
  templateRecord.ObjectTypeData->ObjectType = ObjectType::Point;
  templateRecord.Altitude = -2.6;
  EXPECT_EQ(ToRecordAltitude(templateRecord, 47.5, 46), -2.6);
}

TEST(Template, DistinguishesNullFromEmptyValues) {
  const auto templateWithoutInfos =
      FromJson<PlacemarkCreationTemplateViewModel>(R"({"Template":{"DynamicProperties":{"a":null,"b":""},
      "DescriptionData":[{"Key":"A","Value":null}]}})");
  // Missing AttributesInfos leave the optional empty, while an empty JSON object gives an optional
  // with an empty map. In the same way, a null attribute is std::nullopt and differs from an empty
  // text.
  EXPECT_FALSE(templateWithoutInfos.AttributesInfos);
  EXPECT_EQ(templateWithoutInfos.Template->DynamicProperties, (AttributeValues{{"a", std::nullopt}, {"b", ""}}));
  EXPECT_EQ(templateWithoutInfos.Template->DescriptionData, (std::vector<KeyValue>{{"A", std::nullopt}}));
  EXPECT_TRUE(FromJson<PlacemarkCreationTemplateViewModel>(R"({"AttributesInfos":{}})").AttributesInfos);
}

// Numbers may be missing. The altitude may also be null.
TEST(Search, RejectsRecordsWithNullNumbers) {
  // Reading is tolerant here: the list's name is in lower case, the numeric Id becomes the text
  // "5", and the unknown member is ignored. ObjectType 9 is kept as a number, although the enum
  // may have no name for it.
  const auto searchResult =
      FromJson<PlacemarksSearchResult>(R"({"placemarkbasedatalist":[{"Id":5,"ObjectType":9,"Unknown":{}}]})");
  EXPECT_EQ(searchResult.Status, PlacemarksSearchStatus::Success);
  EXPECT_TRUE(searchResult.Symbols.empty());
  EXPECT_EQ(searchResult.PlacemarkBaseDataList.at(0)->Id, "5");
  EXPECT_EQ(static_cast<int>(searchResult.PlacemarkBaseDataList.at(0)->ObjectType), 9);
  // Each member gets its own JSON, so that an error for one cannot hide that another accepts null.
  for (const char* memberName : {"Latitude", "HasDescription", "ObjectType", "CompanyId"})
    EXPECT_NE(JsonErrorOf<PlacemarkBaseDataViewModel>("{\"" + std::string(memberName) + "\":null}"), "") << memberName;
  EXPECT_EQ(FromJson<PlacemarkBaseDataViewModel>(R"({"Altitude":null})").Altitude, std::nullopt);
}

TEST(Company, ReadsInspectionFormsAndApplicationOptions) {
  SetConsoleLogEnabled(false);
  // The form "strange" has a field of an unsupported type. That drops this form, but not the
  // company or the form "good", so one form is left.
  const auto company = FromJson<CompanyViewModel>(R"({"InspectionForms":[
      {"Name":"good","Fields":[{"type":"photo","Id":"f1","IsRequired":true},{"type":"ButtonsGroup","Options":["a"],"GroupType":1}]},
      {"Name":"strange","Fields":[{"type":"Text"}]}],
      "CustomMapTilesProviders":{"01234567-89ab-cdef-0123-456789abcdef":"Own map"},"DataCollectionMinAccuracy":0.5})");
  SetConsoleLogEnabled(true);
  // Stops the test if the number is wrong, because the next line accesses the first form.
  ASSERT_EQ(company.InspectionForms.size(), 1u);
  const auto& formFields = company.InspectionForms[0].Fields;
  EXPECT_TRUE(dynamic_cast<PhotoField&>(*formFields.at(0)).IsRequired);
  EXPECT_EQ(formFields[0]->Type, FormFieldType::Photo);
  EXPECT_EQ(dynamic_cast<ButtonsGroupField&>(*formFields.at(1)).GroupType, GroupType::Checkbox);
  EXPECT_EQ(JsonErrorOf<FormFieldPtr>(R"({"type":"Text"})"), "Unsupported type of fieldText");
  EXPECT_EQ(company.CustomMapTilesProviders.at(0).second, "Own map");
  EXPECT_EQ(company.DataCollectionMinAccuracy, 0.5);

  EXPECT_EQ(company.ApplicationOptions->PitViewType, PitViewType::Pit);  // built-in, as the JSON has no options
  // Options that are present but incomplete get the default of each missing member, here Cylinder,
  // and not the built-in Pit. An explicit null gives no options at all.
  const auto companyWithPartialOptions = FromJson<CompanyViewModel>(R"({"ApplicationOptions":{"StartState":1}})");
  EXPECT_EQ(companyWithPartialOptions.ApplicationOptions->PitViewType, PitViewType::Cylinder);
  EXPECT_FALSE(FromJson<CompanyViewModel>(R"({"ApplicationOptions":null})").ApplicationOptions);
}

TEST(RealityCapture, ReadsStoredCapturesByType) {
  // The pointer has the base type, so this also tests that writing includes the members of the
  // derived class. The reader must then find the class from the JSON's members; an empty object
  // matches none and is an error.
  const RealityCapturePtr scanCapture = std::make_shared<RealityCaptureModelCreateViewModel>(
      RealityCaptureCoordinatesViewModel{.Time = "00:00:01"}, GnssMode::Internal, AltitudeMode::Absolute);
  const auto captureCopy = FromJson<RealityCapturePtr>(ToJson(scanCapture));
  EXPECT_EQ(dynamic_cast<RealityCaptureModelCreateViewModel&>(*captureCopy).Coordinate.Time, "00:00:01");
  const auto videoCapture = FromJson<RealityCapturePtr>(R"({"Coordinate":{},"VideoWidthResolution":640})");
  EXPECT_EQ(dynamic_cast<RealityCaptureVideoCreateViewModel&>(*videoCapture).VideoWidthResolution, 640);
  EXPECT_EQ(JsonErrorOf<RealityCapturePtr>("{}"),
            "Object could not be deserialized as RealityCaptureBaseCreateViewModel");
  // Both constructors must reject an empty text, the second one even if its first text is valid.
  EXPECT_THROW(RealityCaptureVideoCreateViewModel("", {}, GnssMode::Internal, 1, 1), std::invalid_argument);
  EXPECT_THROW(RealityCaptureVideoCreateViewModel("a", "", {}, GnssMode::Internal, 1, 1), std::invalid_argument);
}

TEST(Tag, PositionAlwaysHasAltitude) {
  // The location has no altitude, yet the converted coordinate must have one. The numeric
  // ObjectType becomes the text "3", and a null LayerId is accepted.
  const auto tag =
      FromJson<TagViewModel>(R"({"GeoLocation":{"Latitude":1,"Longitude":2},"ObjectType":3,"LayerId":null})");
  EXPECT_TRUE(tag.GeoLocation.ToGeoCoordinate().HasAltitude);
  EXPECT_EQ(tag.ObjectType, "3");
  // 91 is above the highest latitude of 90 degrees. The extra parentheses keep the macro from
  // treating the commas in braces as separators of its arguments.
  EXPECT_THROW((GeoCoordinateViewModel{91, 0, 0}.ToGeoCoordinate()), std::out_of_range);
}

}  // namespace
}  // namespace plom
