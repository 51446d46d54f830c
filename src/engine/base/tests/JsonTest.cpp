/*
 * Checks the conversion between JSON texts and C++ types in both directions. The types below are
 * registered with PLOM_DESCRIBE and PLOM_DESCRIBE_ENUM, so FromJson and ToJson can reach them by
 * name; Asset mixes texts, numbers, an enum, optional values, a pointer, a list and a map to cover
 * the different conversions in one object. Successful reads are compared member by member or
 * written out again, while ErrorOf turns the JsonError of a failed read into a text that can be
 * compared.
 */
#include "Json.h"

#include <gtest/gtest.h>

namespace plom {
namespace {

// The numbers have gaps, so a value such as 99 has no name here but still fits the enum.
enum class Kind { Valve = 1, Pipe = 4 };
PLOM_DESCRIBE_ENUM(Kind, Valve, Pipe)

struct Place {
  double Latitude = 0;
  std::optional<double> Altitude;
};
PLOM_DESCRIBE(Place, Latitude, Altitude)

struct Asset {
  // The defaults of Id, IsOn and Comment are not empty, so a test can tell a member that the JSON
  // omits from one that it sets to null.
  std::string Id = "none";
  Guid Owner;
  Kind Type{};
  bool IsOn = true;
  std::uint8_t Small = 0;
  std::optional<Guid> Provider;
  std::optional<UtcTime> Made;
  std::shared_ptr<Place> At;
  std::vector<Place> Path;
  JsonMap<std::string> Notes;
  JsonNode Extra{nullptr};
  std::optional<std::string> Comment = "initial";
};
// The pair (Type, "type") gives the member a JSON name that differs from its C++ name.
PLOM_DESCRIBE(Asset, Id, Owner, (Type, "type"), IsOn, Small, Provider, Made, At, Path, Notes, Extra, Comment)

struct Shape {
  virtual ~Shape() = default;
};
struct Circle : Shape {
  double Radius = 0;
};
PLOM_DESCRIBE(Circle, Radius)
using ShapePtr = std::shared_ptr<Shape>;

}  // namespace

// A template can be specialised only in a namespace that encloses it, so this stands outside the
// unnamed one. It must also come before the first conversion of a ShapePtr, which would otherwise
// instantiate the general template.
template <>
struct JsonConverter<ShapePtr> {
  static ShapePtr Read(const JsonValue& value) {
    // Looks at the object twice: first for the kind that selects the type, then as a whole Circle.
    // Kind is not described for Circle, so the second pass skips it as an unknown member.
    if (value.RequiredMember("Kind").AsText() == "circle") return std::make_shared<Circle>(value.As<Circle>());
    throw JsonError("unknown shape.");
  }
  static void Write(JsonWriter& writer, const ShapePtr&) { writer.Null(); }
};

namespace {

// Catches JsonError alone, so an exception of another type leaves the function and fails the test.
std::string ErrorOf(std::string_view json) {
  try {
    FromJson<Asset>(json);
  } catch (const JsonError& error) {
    return error.what();
  }
  return "no error";
}

TEST(Json, ConvertsValuesToMemberTypes) {
  // "ID" and "owner" differ in case from the members, 17 is read into a text, and "51.5" into a
  // double.
  const auto asset = FromJson<Asset>(std::string(R"({
    "ID": 17, "owner": "0A1b2c3d-0000-4000-8000-00000000000f", "type": 4, "unknown": [1, {"a": 2}],
    "Provider": "", "Made": "2019-07", "At": {"Latitude": "51.5", "Altitude": null},
    "Path": [{"Latitude": 1}, {"Latitude": 2, "Altitude": 3.5}], "Notes": {"z": "1", "a": "ä\n"}, "Small": 255.0,
    "Extra": {"n": 7, "d": 7.5, "l": [true, null, 9007199254740994.0]}})"));
  EXPECT_EQ(asset.Id, "17");
  EXPECT_EQ(asset.Owner.Text(), "0a1b2c3d-0000-4000-8000-00000000000f");
  EXPECT_EQ(asset.Type, Kind::Pipe);
  EXPECT_TRUE(asset.IsOn);
  EXPECT_EQ(asset.Small, 255);
  // An empty text means no value for an optional Guid, whereas an optional text keeps it, as the
  // next test shows.
  EXPECT_FALSE(asset.Provider);
  EXPECT_EQ(FormatIsoTime(*asset.Made), "2019-07-01T00:00:00Z");
  EXPECT_EQ(asset.At->Latitude, 51.5);
  EXPECT_EQ(asset.Path.at(1).Altitude, 3.5);
  // The map keeps the order of the JSON: "z" stays before "a".
  EXPECT_EQ(asset.Notes.front().first, "z");
  EXPECT_EQ(*FindByKey(asset.Notes, "a"), "ä\n");
  EXPECT_EQ(ToJson(asset.Extra), R"({"n":7,"d":7.5,"l":[true,null,9007199254740994]})");
  EXPECT_EQ(asset.Comment, "initial");
  EXPECT_EQ(FromJson<int>("\xEF\xBB\xBF 7"), 7);  // with a byte order mark
}

// Also tests that null clears texts, pointers and optional values.
TEST(Json, KeepsUnknownEnumNumbers) {
  const auto asset =
      FromJson<Asset>(R"({"Id": null, "At": null, "Path": null, "Notes": null, "type": 99, "Comment": null})");
  EXPECT_FALSE(asset.Comment);
  EXPECT_EQ(FromJson<Asset>(R"({"Comment": ""})").Comment, "");
  EXPECT_EQ(asset.Id, "");
  EXPECT_FALSE(asset.At);
  EXPECT_EQ(static_cast<int>(asset.Type), 99);
  EXPECT_EQ(ToText(asset.Type), "99");
}

TEST(Json, RoundTripsTextsAndNumbers) {
  Asset asset;
  asset.Id = "a\"\\\n\x01é";
  // JSON has no NaN, so it is written as null and read back as an empty optional. The round trip
  // is therefore checked on the JSON text.
  asset.At = std::make_shared<Place>(Place{0.1, std::nan("")});
  const std::string json = ToJson(asset);
  EXPECT_NE(json.find(R"("Id":"a\"\\\n\u0001é")"), std::string::npos) << json;
  EXPECT_NE(json.find(R"("At":{"Latitude":0.1,"Altitude":null})"), std::string::npos) << json;
  EXPECT_EQ(ToJson(FromJson<Asset>(json)), json);
  EXPECT_EQ(ToJson(0.1f), "0.1");
  EXPECT_EQ(FromJson<std::string>(ToJson(std::string("cut \xC3"))), "cut \xEF\xBF\xBD");
  EXPECT_EQ(FromJson<std::string>("\"alone\""), "alone");
  EXPECT_EQ(FromJson<double>("0.3"), 0.3);
}

// Also tests that invalid characters are replaced by U+FFFD.
TEST(Json, KeepsHugeNumbersAsTexts) {
  const std::pair<const char*, const char*> cases[] = {
      {R"([123456789012345678901, -9223372036854775809, 1e999, 7])",
       R"(["123456789012345678901","-9223372036854775809","1e999",7])"},
      {R"(["\ud83d", "\uDE00x", "\ud83d\ud83d\ude00", "\\ud83d", "\"123456789012345678901", 1e999])",
       "[\"\uFFFD\",\"\uFFFDx\",\"\uFFFD\U0001F600\",\"\\\\ud83d\",\"\\\"123456789012345678901\",\"1e999\"]"},
      {"[\"M\xFCller\", \"\xF0\x9F\", \"\u00e4\"]", "[\"M\uFFFDller\",\"\uFFFD\",\"\u00e4\"]"}};
  for (const auto& [receivedJson, repairedJson] : cases)
    EXPECT_EQ(ToJson(FromJson<JsonNode>(receivedJson)), repairedJson);
  // Repairing numbers and characters must not make broken JSON acceptable, such as a number with a
  // leading zero.
  for (const char* brokenJson :
       {"[123456789012345678901", "[0123456789012345678901]", "[1e999x]", "[\"\\ud83d]", "[\"\\"})
    EXPECT_THROW(FromJson<JsonNode>(brokenJson), JsonError) << brokenJson;
}

TEST(Json, ErrorsNameMemberAndExpectedType) {
  const std::vector<std::pair<std::string, std::string>> cases{
      {R"({"Path": [{"Latitude": 1}, {"Latitude": "north"}]})", "Path[1].Latitude: expected a number, found a text."},
      {R"({"IsOn": null})", "IsOn: expected true or false, found null."},
      {R"({"Small": 256})", "Small: the number 256 is out of range."},
      {R"({"Owner": "x"})", "Owner: expected an identifier of 36 characters."},
      {R"({"Notes": [1]})", "Notes: expected an object, found a list."},
      {R"([])", "expected an object, found a list."},
      {"", "The text is empty, not JSON."},
  };
  for (const auto& [json, expectedError] : cases) EXPECT_EQ(ErrorOf(json), expectedError) << json;
  // The 100000 open brackets check that deep nesting ends in an error instead of exhausting the
  // stack.
  for (const std::string& brokenJson :
       {std::string("{\"Id\": \"a"), std::string("{]"), std::string(100000, '['), std::string("\xff")})
    EXPECT_TRUE(ErrorOf(brokenJson).starts_with("The text is not JSON")) << ErrorOf(brokenJson);
}

TEST(Json, ConverterCreatesDerivedType) {
  // Kind follows Radius here, so the converter cannot depend on the order of members.
  const auto shapes = FromJson<std::vector<ShapePtr>>(R"([{"Radius": 2, "Kind": "circle"}])");
  EXPECT_EQ(std::dynamic_pointer_cast<Circle>(shapes.at(0))->Radius, 2);
  EXPECT_THROW(FromJson<ShapePtr>(R"({"kind": "circle"})"), JsonError);  // RequiredMember("Kind") is case-sensitive
}

}  // namespace
}  // namespace plom
