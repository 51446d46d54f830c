/*
 * Builds the demo organisation's data once, in the constructor, from a text description that is
 * read from top to bottom. Commands fill lists and maps that later lines look up, so a company,
 * layer, team or attribute must stand above the lines that use it. Lines of objects combine these
 * into placemarks, unchanged copies of them and templates for new ones. The street's file gives
 * the origin and the ground, from which positions in metres become coordinates and heights. After
 * the last line, the constructor checks that the essential parts exist and adds the tags.
 */
#include "DemoSite.h"

#include "Graphics.h"
#include "SiteGround.h"
#include "Text.h"

namespace plom {
namespace {

constexpr const char* POSITION_DESCRIPTION = "a position: metres east and north";
constexpr const char* EACH_SHAPE = "each";  // instead of a shape's name: the objects of this line get different shapes

// The properties of an object that depend on the command that creates it, such as pipe or manhole.
struct ObjectProperties {
  // ReadObjects takes the placemark's object type from this data, so it must be set for every
  // command.
  ObjectTypeDataPtr Data;
  // The shape if the line has the fewest positions; ReadObjects replaces Point if there are
  // several.
  GeometryType Shape = GeometryType::Point;
  // Goes into the height of each vertex. Depths are negative here: a pipe 1.5 m deep has -1.5.
  double MetresAboveGround = 0;
  std::string Subtype;
};

Point3DShape ReadShape(const FileLine& line, std::size_t argumentIndex, int objectNumber) {
  const std::string& shapeName = line.Text(argumentIndex, "a shape");
  if (shapeName == EACH_SHAPE) {
    // The objects of the line go through all shapes and then start again: object 0 and object
    // SHAPE_COUNT get the same one. This needs enumerators that count up from 0 and end with
    // ManholeBoxType1; a shape added after it would not be used.
    constexpr int SHAPE_COUNT = static_cast<int>(Point3DShape::ManholeBoxType1) + 1;
    return static_cast<Point3DShape>(objectNumber % SHAPE_COUNT);
  }
  const auto shape = ParseEnum<Point3DShape>(shapeName);
  if (!shape) line.ThrowError("there is no shape \"" + shapeName + "\".");
  return *shape;
}

// The caller gives the type, because it does not follow from the class alone:
// ObjectTypeDataViewModel serves both Model3D and Unknown.
template <class Data>
std::shared_ptr<Data> CreateData(ObjectType type) {
  auto data = std::make_shared<Data>();
  data->ObjectType = type;
  return data;
}

// Reads the arguments that only this command has, such as a pipe's diameter, and increases argumentIndex by their
// number. objectNumber is the number of the object among those that the line creates, from 0.
ObjectProperties ReadObjectProperties(const FileLine& line, std::size_t& argumentIndex, int objectNumber) {
  const std::string& command = line.Command();
  // Moves to the next argument with each call, so the order of the calls is the order of the
  // numbers in the file. For a pipe, 0.3 1.5 means a diameter of 0.3 and a depth of 1.5.
  const auto readNextNumber = [&](const char* meaning) { return line.NumberArgument(argumentIndex++, meaning); };
  ObjectProperties properties;
  if (command == "pipe") {
    const auto pipeData = CreateData<PipeLineDataViewModel>(ObjectType::Line);
    pipeData->Diameter = readNextNumber("a diameter");
    pipeData->IsForwardDirection = true;
    pipeData->DisplayAtCalibration = true;
    properties = {pipeData, GeometryType::Line, -readNextNumber("a depth"), "Pipe"};
  } else if (command == "line") {
    const auto cableData = CreateData<PlainLineDataViewModel>(ObjectType::Line);
    cableData->Width = readNextNumber("a width");
    cableData->Height = readNextNumber("a height");
    properties = {cableData, GeometryType::Line, -readNextNumber("a depth"), "Line"};
  } else if (command == "area") {
    const auto areaData = CreateData<AreaDataViewModel>(ObjectType::Area);
    areaData->Height = readNextNumber("a height");
    properties = {areaData, GeometryType::Polygon, 0, ""};
  } else if (command == "manhole") {
    const auto manholeData = CreateData<ManholePointDataViewModel>(ObjectType::Point);
    manholeData->Shape = ReadShape(line, argumentIndex++, objectNumber);
    manholeData->Diameter = readNextNumber("a diameter");
    manholeData->DisplayAtCalibration = manholeData->DefaultMaterial = true;
    properties = {manholeData, GeometryType::Point, -readNextNumber("a depth"), "Manhole"};
  } else if (command == "object") {
    const auto objectData = CreateData<ObjectPointDataViewModel>(ObjectType::Point);
    objectData->BoundingBoxShape = ReadShape(line, argumentIndex++, objectNumber);
    objectData->BoundingBoxWidth = readNextNumber("a width");
    objectData->BoundingBoxHeight = readNextNumber("a height");
    // The depth describes only the connector. It does not lower the object itself, whose position
    // stays on the ground, unlike a manhole's. With 0, the connector's depth keeps its initial
    // value.
    if (const double depth = readNextNumber("a depth"); depth > 0) objectData->UndergroundConnectorDepth = depth;
    properties = {objectData, GeometryType::Point, 0, "Object"};
  } else if (command == "lateral") {
    const auto lateralData = CreateData<CustomPointDataViewModel>(ObjectType::Point);
    // This property belongs to the data of the object's type. The site's attributes go into the
    // placemark's own DynamicProperties instead.
    lateralData->DynamicProperties.emplace_back("angle", NumberText(readNextNumber("an angle")));
    properties = {lateralData, GeometryType::Point, 0, "Custom"};
  } else if (command == "marker") {
    properties = {CreateData<UnknownPointDataViewModel>(ObjectType::Point), GeometryType::Point, 0, ""};
  } else if (command == "model") {
    properties = {CreateData<ObjectTypeDataViewModel>(ObjectType::Model3D), GeometryType::Point, 0, ""};
  } else {
    // Of the commands that ReadObjects accepts, only "other" arrives here.
    properties = {CreateData<ObjectTypeDataViewModel>(ObjectType::Unknown), GeometryType::Point, 0, ""};
  }
  return properties;
}

// These commands have names because they are compared twice: the constructor chooses the method by
// them, and the method then tells the variants apart.
constexpr const char* MAP_TEAM_COMMAND = "map-team";
constexpr const char* LOCKED_TEAM_COMMAND = "locked-team";
constexpr const char* OWN_MAP_COMMAND = "own-map";

// Needs at least one point. A Point keeps only the first, so ReadObjects changes the shape before
// this call if there are more.
GeometryPtr MakeGeometry(GeometryType type, const std::vector<PointGeometry>& points) {
  if (type == GeometryType::Point) return std::make_shared<PointGeometry>(points.front());
  if (type == GeometryType::Line) {
    const auto lineGeometry = std::make_shared<LineGeometry>();
    lineGeometry->Points = points;
    return lineGeometry;
  }
  const auto polygon = std::make_shared<PolygonGeometry>();
  polygon->Points = points;
  return polygon;
}

// Returns the text that people see for a default value. A coded value shows the text of its key:
// with the key 1 for Steel, the default 1 is shown as Steel. A key without a text, and the default
// of a range, are shown unchanged.
std::string DisplayedDefaultValue(const AttributeInfoViewModel& attribute) {
  if (attribute.FieldType == "datetime")
    return FormatTime(FromUnixTime(ParseInteger(attribute.DefaultValueKey).value_or(0)), "yyyy-MM-dd");
  const std::string* displayedText =
      attribute.Type == AttributeType::CodedValue ? FindByKey(attribute.Values, attribute.DefaultValueKey) : nullptr;
  return displayedText ? *displayedText : attribute.DefaultValueKey;
}

}  // namespace

// Derives the guid only from the text, so ids are the same in every run, and separate places get
// the same id by using the same text. Prefixes such as "layer " and "source " keep the ids of
// things with equal names apart.
Guid GuidFromText(std::string_view text) {
  std::string guidDigits;
  // One 64-bit hash gives 16 hexadecimal digits and a guid needs 32, so the text is hashed twice
  // from different starts.
  for (const std::uint64_t hashStart : {14695981039346656037ull, 1099511628211ull}) {
    std::uint64_t hash = hashStart;
    // The cast keeps bytes above 127 positive where char is signed; otherwise they would change
    // the upper bits too, and the ids would depend on the platform. The product wraps around,
    // which is well defined for unsigned numbers.
    for (const char c : text) hash = (hash ^ static_cast<unsigned char>(c)) * 1099511628211ull;
    // Has room for 16 digits and the final zero. The format pads with zeros, so that small hashes
    // also give 16 digits.
    std::array<char, 17> hashDigits{};
    std::snprintf(hashDigits.data(), hashDigits.size(), "%016llx", static_cast<unsigned long long>(hash));
    guidDigits += hashDigits.data();
  }
  return *Guid::Parse(guidDigits);
}

std::filesystem::path DemoSite::DemoDescriptionPath() { return ResourceFolder().parent_path() / "scenarios/demo.site"; }

DemoSite::DemoSite(const std::filesystem::path& description) : _ground(std::make_shared<SiteGround>()) {
  for (const FileLine& line : ReadLines(description)) {
    // Files that the description names, for streets and buildings, are looked up from its own
    // folder. A command without a branch below goes to ReadObjects, which reports an error if it
    // does not know it either.
    const std::string& command = line.Command();
    if (command == "street")
      ReadStreet(description.parent_path() / line.Text(0, "a scenario's file"));
    else if (command == "undulation")
      _geoidUndulation = line.NumberArgument(0, "metres");
    else if (command == "terrain-off")
      _terrainError = line.NumberArgument(0, "metres");
    else if (command == "pond")
      _ponds.push_back({{line.NumberArgument(0, "metres east"), line.NumberArgument(1, "metres north")},
                        line.NumberArgument(2, "a radius")});
    else if (command == "company")
      ReadCompany(line);
    else if (command == OWN_MAP_COMMAND || command == "own-terrain")
      ReadTileProvider(line);
    else if (command == "layer")
      ReadLayer(line);
    else if (command == "team" || command == MAP_TEAM_COMMAND || command == LOCKED_TEAM_COMMAND)
      ReadTeam(line);
    else if (command == "identity")
      ReadIdentity(line);
    else if (command == "attribute")
      ReadAttribute(line);
    else if (command == "label")
      ReadLabelMarker(line);
    else if (command == "detail")
      ReadDetail(line);
    else if (command == "odd")
      _recordChanges.push_back(line);
    else if (command == "building")
      Buildings.push_back({description.parent_path() / line.Text(0, "a model's file"),
                           {line.NumberArgument(1, "metres east"), line.NumberArgument(2, "metres north")}});
    else
      ReadObjects(line);
  }
  // The frame exists only after a site line in a street's file, so a street without such a line
  // also ends here.
  if (!_enuFrame || Identities.empty() || Teams.empty())
    throw FileLineError(description.string() + ": expected at least one street, one team and one identity.");
  // Must come after the check, because the tags use the first team and the street's origin.
  AddTags();
}

void DemoSite::ReadStreet(const std::filesystem::path& scenario) {
  for (const FileLine& line : ReadLines(scenario)) {
    // The ground gets every line, including those that are also read here. Commands other than
    // site and house matter only to the ground.
    _ground->Read(line);
    if (line.Command() == "site") {
      _siteOrigin = GeoCoordinate(line.NumberArgument(0, "a latitude"), line.NumberArgument(1, "a longitude"),
                                  line.NumberArgument(2, "a height"));
      // The origin and the frame must change together: ToGeoCoordinate uses the first, ToSitePoint
      // the second. If there are several site lines, the last one counts.
      _enuFrame.emplace(_siteOrigin.Latitude, _siteOrigin.Longitude, _siteOrigin.Altitude);
    } else if (line.Command() == "house") {
      Houses.push_back({{line.NumberArgument(0, "metres east"), line.NumberArgument(1, "metres north")},
                        line.NumberArgument(2, "a width"),
                        line.NumberArgument(3, "a depth"),
                        line.NumberArgument(4, "a height")});
    }
  }
}

GeoCoordinate DemoSite::ToGeoCoordinate(SitePoint point) const {
  // Converts the point at the origin's height and drops the resulting height. Callers that need
  // one add it themselves, as MakePointGeometry does.
  const Geodetic coordinate = GpsUtils::EnuToGeodetic({point.East, point.North, 0}, _siteOrigin.Latitude,
                                                      _siteOrigin.Longitude, _siteOrigin.Altitude);
  return GeoCoordinate(coordinate.Latitude, coordinate.Longitude);
}

SitePoint DemoSite::ToSitePoint(double latitude, double longitude) const {
  // The way back from ToGeoCoordinate. It needs the frame, so a street must have been read before.
  const Enu offsetFromOrigin = _enuFrame->FromGeodetic(latitude, longitude, _siteOrigin.Altitude);
  return {offsetFromOrigin.East, offsetFromOrigin.North};
}

double DemoSite::EllipsoidalHeight(SitePoint point) const {
  // The ground's heights are relative to the origin: with the origin at 50 m and the ground at 0.5
  // m, the result is 50.5 m.
  return _siteOrigin.Altitude + _ground->HeightAt(point.East, point.North);
}

// Differs from the real ground by the number of the terrain-off line: with 0.3, a ground at 50.5 m
// is reported as 50.8 m. Placemarks use EllipsoidalHeight and so do not shift with it.
double DemoSite::TerrainModelHeight(SitePoint point) const { return EllipsoidalHeight(point) + _terrainError; }

bool DemoSite::HasTerrain(SitePoint point) const {
  // Ponds are holes in the terrain. A point exactly on the edge still has terrain: for a pond at
  // 10, 0 with radius 5, the point 13, 4 is 5 m away and counts as land.
  return std::ranges::none_of(_ponds, [point](const Pond& pond) {
    return std::hypot(point.East - pond.Centre.East, point.North - pond.Centre.North) < pond.Radius;
  });
}

void DemoSite::ReadCompany(const FileLine& line) {
  // The disclaimer is optional. The lists of tile providers start empty, so a second line with the
  // same id also discards the providers read so far.
  _companies[line.Text(0, "a company's id")] = {
      line.Text(1, "its name"), line.ArgumentCount() > 2 ? line.Text(2, "") : "", {}, {}};
}

// Returns the stored company and not a copy, because ReadTileProvider adds to it.
DemoSite::Company& DemoSite::FindCompanyOfLine(const FileLine& line) {
  const std::string& companySlug = line.Text(0, "a company");
  const auto company = _companies.find(companySlug);
  if (company == _companies.end()) line.ThrowError("there is no company \"" + companySlug + "\" above this line.");
  return company->second;
}

void DemoSite::ReadTileProvider(const FileLine& line) {
  Company& company = FindCompanyOfLine(line);
  // The id comes from the name alone, so a map and a terrain with the same name also have the same
  // id.
  const std::string& providerName = line.Text(1, "its name");
  (line.Command() == OWN_MAP_COMMAND ? company.MapProviders : company.TerrainProviders)
      .emplace_back(GuidFromText("tiles " + providerName).Text(), providerName);
}

void DemoSite::ReadLayer(const FileLine& line) {
  const std::string& layerId = line.Text(0, "a layer's id");
  const std::string& colour = line.Text(2, "a colour");
  // The colour stands in the file without "#", which is added below: ff0000 becomes #ff0000. The
  // check here reports a mistake with its line, before any placemark takes over the colour.
  if (!ParseColour(colour)) line.ThrowError("there is no colour \"" + colour + "\".");
  const bool isAltitudeAbsolute = line.ChoiceArgument(3, {"relative", "absolute"}) == "absolute";
  // The last argument can be left out, and the layer is then visible.
  const bool isLayerHidden = line.ArgumentCount() > 4 && line.ChoiceArgument(4, {"off"}) == "off";
  _layers.push_back({layerId,
                     {GuidFromText("layer " + layerId), line.Text(1, "its name"), isLayerHidden, "#" + colour},
                     isAltitudeAbsolute ? AltitudeMode::Absolute : AltitudeMode::RelativeToGround});
}

// Searches by the short id of the file, not by the guid that clients get. The callers use the
// result before another layer is read.
const DemoSite::Layer& DemoSite::FindLayerOfLine(const FileLine& line, std::size_t argumentIndex) const {
  const std::string& layerId = line.Text(argumentIndex, "a layer");
  const auto foundLayer =
      std::find_if(_layers.begin(), _layers.end(), [&](const Layer& layer) { return layer.Id == layerId; });
  if (foundLayer == _layers.end()) line.ThrowError("there is no layer \"" + layerId + "\" above this line.");
  return *foundLayer;
}

// Copies the company's data and the layers into the team. Lines such as own-map that follow below
// the team therefore no longer change it.
void DemoSite::ReadTeam(const FileLine& line) {
  const std::string& companySlug = line.Text(0, "a company");
  const Company& company = FindCompanyOfLine(line);
  CompanyViewModel team;
  team.Id = GuidFromText("company " + companySlug);
  team.Slug = companySlug;
  team.Name = company.Name;
  team.Disclaimer = company.Disclaimer;
  team.CustomMapTilesProviders = company.MapProviders;
  team.CustomElevationTilesProviders = company.TerrainProviders;
  team.TeamSlug = line.Text(1, "a team's id");
  team.TeamName = line.Text(2, "its name");
  for (std::size_t i = 3; i < line.ArgumentCount(); ++i) team.Layers.push_back(FindLayerOfLine(line, i).BackendRecord);
  // Without a street above this line, the team keeps its initial view of the map.
  if (_enuFrame) {
    team.DefaultLatitude = _siteOrigin.Latitude;
    team.DefaultLongitude = _siteOrigin.Longitude;
    team.DefaultZoom = 18;
  }
  team.SufficientAccuracy = 0.1;
  team.AllowedAccuracyCalculationError = 0.5;
  // A locked team also starts with the calibration; only map-team starts with the map.
  team.ApplicationOptions->StartState = line.Command() == MAP_TEAM_COMMAND ? StartState::Map : StartState::Calibration;
  team.ApplicationOptions->IsLocalAuthenticationEnabled = line.Command() == LOCKED_TEAM_COMMAND;
  team.ApplicationOptions->IsLandscapeEnabled = true;
  team.RealityCaptureProvider = RealityCaptureProvider::Quorvprocess;
  team.UseLidar = true;

  const auto buttonsField = std::make_shared<ButtonsGroupField>();
  buttonsField->Options = {"Good", "Worn", "Damaged"};
  const auto photoField = std::make_shared<PhotoField>();
  photoField->Type = FormFieldType::Photo;
  const auto voiceField = std::make_shared<VoiceField>();
  voiceField->Type = FormFieldType::Voice;
  // ReadObjects refers to this form by the same text, "form", so both must change together. The
  // forms of all teams share this id.
  InspectionFormViewModel inspectionForm{
      .Id = GuidFromText("form"), .Name = "Yearly inspection", .Fields = {buttonsField, photoField, voiceField}};
  // The labels belong to the fields by their position, so both lists need the same order and
  // length: Condition names the buttons, Picture the photo and Remarks the voice recording. Each
  // label is also the field's id.
  const std::array fieldLabels{"Condition", "Picture", "Remarks"};
  for (std::size_t i = 0; i < fieldLabels.size(); ++i)
    inspectionForm.Fields[i]->Id = inspectionForm.Fields[i]->Label = fieldLabels[i];
  team.InspectionForms.push_back(inspectionForm);
  Teams.push_back(std::move(team));
}

void DemoSite::ReadIdentity(const FileLine& line) {
  Identity identity{line.Text(0, "a token"), {}};
  for (std::size_t i = 1; i < line.ArgumentCount(); ++i) {
    const std::vector<std::string> companyAndTeam = Split(line.Text(i, "a team"), '/');
    // A team can be empty, as in "acme/", if any team of this company stands above. The slash is
    // still needed: "acme" alone gives one part and is rejected.
    const bool isKnownTeam =
        companyAndTeam.size() == 2 && std::any_of(Teams.begin(), Teams.end(), [&](const CompanyViewModel& team) {
          return team.Slug == companyAndTeam[0] && (team.TeamSlug == companyAndTeam[1] || companyAndTeam[1].empty());
        });
    if (!isKnownTeam)
      line.ThrowError("expected teams above this line as company/team, not \"" + line.Text(i, "a team") + "\".");
    // Stores the pair as written, in the form that HasAccess compares. An empty team therefore
    // stays empty and is not replaced by the company's teams.
    identity.Teams.emplace_back(companyAndTeam[0], companyAndTeam[1]);
  }
  Identities.push_back(std::move(identity));
}

void DemoSite::ReadAttribute(const FileLine& line) {
  AttributeInfoViewModel attribute;
  attribute.FieldType = line.Text(1, "a field type");
  const std::string& valueKind = line.ChoiceArgument(2, {"simple", "coded", "range"});
  attribute.DefaultValueKey = line.Text(3, "a default value");
  // Called only for its check of the number; the value itself stays a text. DisplayedDefaultValue
  // would otherwise take a text that is not a number as 0.
  if (attribute.FieldType == "datetime") line.NumberArgument(3, "milliseconds since 1970");
  attribute.IsDisplayable = attribute.IsNullable = true;
  if (valueKind == "coded") {
    attribute.Type = AttributeType::CodedValue;
    // Keys and texts alternate from the fifth argument on: 1 Steel 2 Clay gives two values.
    for (std::size_t i = 4; i < line.ArgumentCount(); i += 2)
      attribute.Values.emplace_back(line.Text(i, "a key"), line.Text(i + 1, "a text"));
  } else if (valueKind == "range") {
    attribute.Type = AttributeType::Range;
    // A limit has no text of its own, so it is both key and text: 0 10 gives the values 0/0 and
    // 10/10, the lower limit first if the file has this order.
    for (const std::size_t limitIndex : {4, 5})
      attribute.Values.emplace_back(line.Text(limitIndex, "a limit"), line.Text(limitIndex, "a limit"));
  }
  // The order of the lines is kept, and ReadObjects relies on it to match attributes with their
  // values by index.
  _attributes.emplace_back(line.Text(0, "a name"), attribute);
}

void DemoSite::ReadDetail(const FileLine& line) {
  const std::string& attributeOrObjectName = line.Text(0, "a name");
  const std::string& detailKind = line.ChoiceArgument(1, {"required", "hidden", "unknown", "label", "locked"});
  // This kind names objects, not an attribute, so it must be handled before the search below. It
  // affects only objects that are created later.
  if (detailKind == "locked") {
    _lockedObjects.insert(attributeOrObjectName);
    return;
  }
  const auto attribute =
      std::ranges::find(_attributes, attributeOrObjectName, &std::pair<std::string, AttributeInfoViewModel>::first);
  if (attribute == _attributes.end())
    line.ThrowError("there is no attribute \"" + attributeOrObjectName + "\" above this line.");
  // Changes the stored attribute, so objects and templates from lines further up keep the earlier
  // state. An attribute can have several detail lines, each for one kind.
  if (detailKind == "required") attribute->second.IsNullable = false;
  if (detailKind == "hidden") attribute->second.IsDisplayable = false;
  if (detailKind == "unknown") _attributesWithoutValue.insert(attributeOrObjectName);
  if (detailKind == "label") _attributeLabels[attributeOrObjectName] = line.Text(2, "a label");
}

PointGeometry DemoSite::MakePointGeometry(SitePoint point, double metresAboveGround, plom::AltitudeMode mode) const {
  const GeoCoordinate coordinate = ToGeoCoordinate(point);
  // An absolute height includes the ground, a relative one does not. For a pipe 1.5 m deep under a
  // ground at 50.5 m, the altitude is 49 or -1.5.
  const double referenceHeight = mode == AltitudeMode::Absolute ? EllipsoidalHeight(point) : 0;
  return PointGeometry(coordinate.Latitude, coordinate.Longitude, referenceHeight + metresAboveGround);
}

void DemoSite::ReadLabelMarker(const FileLine& line) {
  // The choices must be spelled like the enumerators, because the parsed result is used without
  // another check.
  const auto labelMarker = ParseEnum<LabelMarkerViewModel>(line.ChoiceArgument(1, {"Triangle", "Pin", "Point"}));
  // The name is that of the objects' line, without the number that titles get. The label applies
  // to lines of this name further down.
  _labelConfigurations[line.Text(0, "the objects' name")] = {*labelMarker, true, true};
}

// Creates all objects of one line. Its arguments are the layer, the name, the count, the distance
// to the east and north, then those of the command and at last one or more positions.
void DemoSite::ReadObjects(const FileLine& line) {
  const std::string& command = line.Command();
  static const std::vector<std::string> objectCommands{"pipe",    "line",   "area",  "manhole", "object",
                                                       "lateral", "marker", "model", "other"};
  if (std::find(objectCommands.begin(), objectCommands.end(), command) == objectCommands.end())
    line.ThrowError("there is no command \"" + command + "\" in a site's description.");
  if (!_enuFrame || Teams.empty()) line.ThrowError("a street and a team must stand above the objects.");
  const Layer& layer = FindLayerOfLine(line, 0);
  const std::string& objectName = line.Text(1, "a name");
  // The cast cuts off decimals: 2.7 creates two objects, and 0.5 becomes 0 and is rejected.
  const int objectCount = static_cast<int>(line.NumberArgument(2, "how many"));
  if (objectCount < 1) line.ThrowError("expected at least one object.");
  const SitePoint objectSpacing{line.NumberArgument(3, "the distance to the east"),
                                line.NumberArgument(4, "the distance to the north")};

  for (int objectNumber = 0; objectNumber < objectCount; ++objectNumber) {
    // Each object reads the same arguments again from here. Its data is thus a separate instance,
    // and only its number changes the shape and the position.
    std::size_t argumentIndex = 5;
    ObjectProperties properties = ReadObjectProperties(line, argumentIndex, objectNumber);
    std::vector<PointGeometry> points;
    // Reads at least one position, which the code below needs for points.front(). With a distance
    // of 5 to the east and the position 10 3, the third object stands at 20 3.
    do {
      const SitePoint sitePoint{
          line.NumberArgument(argumentIndex, POSITION_DESCRIPTION) + objectNumber * objectSpacing.East,
          line.NumberArgument(argumentIndex + 1, POSITION_DESCRIPTION) + objectNumber * objectSpacing.North};
      points.push_back(MakePointGeometry(sitePoint, properties.MetresAboveGround, layer.AltitudeMode));
      argumentIndex += 2;
    } while (argumentIndex < line.ArgumentCount());

    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>();
    // The number counts the placemarks of the whole site, not of the layer: after water-1 and
    // water-2 comes gas-3. This keeps ids unique, and they change if lines are inserted above.
    placemark->Id = layer.Id + "-" + std::to_string(Placemarks.size() + 1);
    placemark->CompanyId = Teams.front().Id;
    placemark->CompanySlug = Teams.front().Slug;
    placemark->DataSourceSlug = layer.Id;
    placemark->DataSourceId = GuidFromText("source " + layer.Id);
    placemark->ExternalId = std::to_string(Placemarks.size() + 1);
    // Only several objects get numbers in their titles, from 1: "Valve 1", "Valve 2".
    placemark->Title = objectCount > 1 ? objectName + " " + std::to_string(objectNumber + 1) : objectName;
    placemark->Name = placemark->Title;
    // An object whose type needs only one point becomes a line if it has two points, and a polygon if it has more.
    if (properties.Shape == GeometryType::Point && points.size() > 1)
      properties.Shape = points.size() == 2 ? GeometryType::Line : GeometryType::Polygon;
    placemark->GeometryType = properties.Shape;
    placemark->Geometry = MakeGeometry(properties.Shape, points);
    placemark->HasDescription = true;
    placemark->LayerId = layer.Id + "/" + objectName;
    placemark->LayerName = objectName;
    placemark->Latitude = points.front().Latitude;
    placemark->Longitude = points.front().Longitude;
    // The placemark's own position is that of its first vertex, also for lines and polygons.
    placemark->Altitude = points.front().Altitude.value_or(0);
    placemark->AltitudeMode = layer.AltitudeMode;
    placemark->MainColor = layer.BackendRecord.LayerColor;
    // Must be read after the shape has been adjusted to the number of points: a marker with two
    // positions counts as a line and gets no symbol.
    const bool isLine = properties.Shape == GeometryType::Line;
    placemark->SecondColor = isLine ? layer.BackendRecord.LayerColor : "#FFFFFF";  // the colour on maps
    placemark->ObjectType = properties.Data->ObjectType;
    placemark->Subtype = properties.Subtype;
    placemark->ObjectTypeData = properties.Data;
    if (const auto labelConfiguration = _labelConfigurations.find(objectName);
        labelConfiguration != _labelConfigurations.end())
      placemark->LabelConfiguration = labelConfiguration->second;
    placemark->SceneLayer = layer.BackendRecord.Id;
    placemark->FeatureLayerConfigurationId = GuidFromText("features " + layer.Id + " " + objectName);
    // The symbol is a name here. WithSymbolImage replaces it with a picture in the responses that
    // need one.
    if (!isLine) placemark->GISSymbol = placemark->GISSymbolHash = layer.Id;
    placemark->InspectionForms = {GuidFromText("form")};
    // Locked objects keep the permissions of a new placemark record.
    if (!_lockedObjects.contains(objectName))
      placemark->Permissions = {Permission::AttributeChanges, Permission::PositionChanges, Permission::NewPlacemark};
    // Adds one entry to each of the two lists per attribute, so that equal indexes mean the same
    // attribute. One list has the attribute's name and raw value, the other its label and
    // displayed text.
    for (const auto& [attributeName, attribute] : _attributes) {
      const auto attributeLabel = _attributeLabels.find(attributeName);
      KeyValue displayedAttribute{attributeLabel == _attributeLabels.end() ? attributeName : attributeLabel->second,
                                  DisplayedDefaultValue(attribute)};
      std::optional<std::string> attributeValue = attribute.DefaultValueKey;
      // Comes before the test for required attributes: a value that is missing here is not equal
      // to "" below and so stays missing, even if the attribute is required.
      if (_attributesWithoutValue.contains(attributeName)) displayedAttribute.Value = attributeValue = std::nullopt;
      // A required attribute must not be empty, so it gets the placemark's id, which also differs
      // between objects.
      if (!attribute.IsNullable && attributeValue == "") displayedAttribute.Value = attributeValue = placemark->Id;
      placemark->DynamicProperties.emplace_back(attributeName, std::move(attributeValue));
      placemark->DescriptionData.push_back(std::move(displayedAttribute));
    }
    Placemarks.push_back(placemark);
    // Keeps the object as it really is, before odd lines change its record. The key is the id,
    // which these changes leave alone.
    ActualPlacemarks[placemark->Id] = std::make_shared<PlacemarkFullDataViewModel>(*placemark);
    // The copy above shares the geometry through its pointer. Without a separate geometry for the
    // record, changed heights would also move the actual object.
    placemark->Geometry = CopyOf(placemark->Geometry);
    ApplyRecordChanges(*placemark);
  }
  // Odd lines apply to all objects of the next line of objects and to no others. This must happen
  // before the return below, or they would carry over to the line after it.
  _recordChanges.clear();

  // The last object serves as the example, after its odd changes, so that a changed colour also
  // reaches the template.
  const PlacemarkFullPtr& examplePlacemark = Placemarks.back();
  // There is one template for each pair of layer and name. A second line with the same pair adds
  // placemarks but no template.
  const bool hasTemplate = std::ranges::any_of(Templates, [&](const PlacemarkCreationTemplateViewModel& existing) {
    return existing.FeatureLayerConfigurationId == examplePlacemark->FeatureLayerConfigurationId;
  });
  if (hasTemplate) return;
  PlacemarkCreationTemplateViewModel creationTemplate;
  creationTemplate.CompanyId = examplePlacemark->CompanyId;
  creationTemplate.CompanySlug = examplePlacemark->CompanySlug;
  creationTemplate.DataSourceId = examplePlacemark->DataSourceId;
  creationTemplate.DataSourceSlug = examplePlacemark->DataSourceSlug;
  creationTemplate.FeatureLayerConfigurationId = examplePlacemark->FeatureLayerConfigurationId;
  creationTemplate.FeatureLayerName = objectName;
  creationTemplate.Template = std::make_shared<PlacemarkFullDataViewModel>(*examplePlacemark);
  // Removes the example's number or changed title: "Valve 3" becomes "Valve".
  creationTemplate.Template->Title = creationTemplate.Template->Name = objectName;
  // Empties the template's attributes whose value is the example's id, because each object has its own id.
  for (std::size_t i = 0; i < _attributes.size(); ++i)
    if (creationTemplate.Template->DynamicProperties[i].second == examplePlacemark->Id)
      creationTemplate.Template->DynamicProperties[i].second = creationTemplate.Template->DescriptionData[i].Value = "";
  if (examplePlacemark->GeometryType == GeometryType::Line)
    creationTemplate.Template->Geometry = std::make_shared<LineGeometry>();
  // A copy, so attribute and detail lines further down do not change this template.
  creationTemplate.AttributesInfos = _attributes;
  Templates.push_back(std::move(creationTemplate));
}

// Changes the record of one placemark, in the order of the odd lines, so a later line works on the
// result of an earlier one. The caller must have given the placemark its own geometry.
void DemoSite::ApplyRecordChanges(PlacemarkFullDataViewModel& placemark) const {
  // Treats all shapes alike as a list of vertices. The pointers stay valid because the changes
  // below neither add nor remove points.
  std::vector<PointGeometry*> vertices;
  if (auto* pointGeometry = dynamic_cast<PointGeometry*>(placemark.Geometry.get())) vertices.push_back(pointGeometry);
  if (auto* lineGeometry = dynamic_cast<LineGeometry*>(placemark.Geometry.get()))
    for (PointGeometry& vertex : lineGeometry->Points) vertices.push_back(&vertex);
  if (auto* polygon = dynamic_cast<PolygonGeometry*>(placemark.Geometry.get()))
    for (PointGeometry& vertex : polygon->Points) vertices.push_back(&vertex);

  for (const FileLine& line : _recordChanges) {
    const std::string& changeKind =
        line.ChoiceArgument(0, {"called", "flat", "gap", "absolute", "colour", "captions", "source", "lost"});
    if (changeKind == "called") {
      // All objects of the line get this same title, without numbers.
      placemark.Title = placemark.Name = line.Text(1, "a title");
    } else if (changeKind == "flat") {
      for (PointGeometry* vertex : vertices) vertex->Altitude.reset();
    } else if (changeKind == "gap") {
      // The file counts vertices from 1, so "gap 2" means the index 1.
      const auto vertexIndex = static_cast<std::size_t>(line.NumberArgument(1, "a vertex") - 1);
      if (vertexIndex >= vertices.size()) line.ThrowError("there is no such vertex.");
      vertices[vertexIndex]->Altitude.reset();
      // An optional number takes the place of the missing height, for data that marks gaps with a
      // special value. The placemark's own altitude is removed in both cases.
      if (line.ArgumentCount() > 2) vertices[vertexIndex]->Altitude = line.NumberArgument(2, "what stands for no height");
      placemark.Altitude.reset();
    } else if (changeKind == "absolute") {
      // Adds the ground's height at each vertex: -1.5 over a ground at 50.5 m becomes 49. The
      // heights must still be there and relative, so this line belongs above flat and gap, and on
      // a relative layer.
      for (PointGeometry* vertex : vertices)
        *vertex->Altitude += EllipsoidalHeight(ToSitePoint(vertex->Latitude, vertex->Longitude));
      placemark.Altitude = vertices.front()->Altitude;
      placemark.AltitudeMode = AltitudeMode::Absolute;
    } else if (changeKind == "captions") {
      std::vector<KeyValue>& displayedAttributes = placemark.DescriptionData;
      // Replaces labels by attribute names. This must precede the next steps, because they shift
      // the entries, and the indexes then no longer match. The attributes a, b, c end up as c, b.
      for (std::size_t i = 0; i < displayedAttributes.size(); ++i)
        displayedAttributes[i].Key = placemark.DynamicProperties[i].first;
      displayedAttributes.erase(displayedAttributes.begin());
      std::ranges::reverse(displayedAttributes);
    } else if (changeKind == "source") {
      placemark.DataSourceSlug = line.Text(1, "a source");
      // Uses the same prefix as ReadObjects, so the record gets the id of the real source if a
      // layer has this name.
      placemark.DataSourceId = GuidFromText("source " + placemark.DataSourceSlug);
    } else if (changeKind == "colour") {
      // The text is taken without a check, unlike a layer's colour, so records can also contain
      // colours that cannot be parsed.
      placemark.MainColor = placemark.SecondColor = line.Text(1, "a colour's text");
    } else {
      // Only "lost" remains here; a new kind needs its own branch above. The vertices keep their
      // coordinates, and only the placemark's own latitude becomes invalid.
      placemark.Latitude = NAN;
    }
  }
}

void DemoSite::AddTags() {
  constexpr double TAG_HEIGHT = 1.2;  // metres above the terrain
  struct TagData {
    SitePoint Position;
    TagType Type;
    const char* Comment;
  };
  // Positions are metres east and north of the street's origin, as in the description.
  const std::array tagData{TagData{{6, 3}, TagType::Warning, "Cover is loose"},
                           TagData{{-14, -4}, TagType::Comment, "Survey point"},
                           TagData{{24, 2}, TagType::Critical, "Smell of gas reported"},
                           TagData{{-32, 5}, TagType::Success, "Repaired in spring"}};
  for (const TagData& data : tagData) {
    const GeoCoordinate coordinate = ToGeoCoordinate(data.Position);
    TagViewModel tag;
    // The comment is the source of the id, so each tag needs a different comment.
    tag.Id = GuidFromText(data.Comment);
    tag.CompanyId = Teams.front().Id;
    // Holds the team's slug, while CompanyId holds a guid.
    tag.TeamId = Teams.front().TeamSlug;
    // A fixed time keeps the tags equal in every run.
    tag.CreatedAtUtc = tag.LastUpdatedAtUtc = *ParseIsoTime("2024-05-01T10:20:30Z");
    tag.CreatorDevice = "Office";
    tag.GeoLocation = {coordinate.Latitude, coordinate.Longitude, TAG_HEIGHT};
    tag.Type = data.Type;
    tag.Comment = data.Comment;
    Tags.push_back(tag);
  }
}

}  // namespace plom
