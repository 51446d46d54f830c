// The demo organisation: who may sign in, its companies, and every object of its records, made from a readable
// description (scenarios/demo.site).
#pragma once

#include <filesystem>
#include <map>
#include <set>

#include "Colour.h"
#include "Company.h"
#include "GeoCoordinate.h"
#include "GpsUtils.h"
#include "LineFile.h"
#include "Tags.h"
#include "Templates.h"

namespace plom {

class SiteGround;

// Metres east and north of the site.
struct SitePoint {
  double East = 0;
  double North = 0;
};

struct SiteHouse {
  SitePoint SouthWest;
  double Width = 0, Depth = 0, Height = 0;  // east, north, up
};

// A building's model that somebody has made: a binary glTF file, x east and z south of its place.
struct SiteBuilding {
  std::filesystem::path Model;
  SitePoint Place;
};

using FullPlacemarkPtr = std::shared_ptr<PlacemarkFullDataViewModel>;

class DemoSite {
 public:
  // FileLineError where the description cannot be understood.
  explicit DemoSite(const std::filesystem::path& description);
  static std::filesystem::path DemoDescription();

  struct Identity {
    std::string Token;
    std::vector<std::pair<std::string, std::string>> Teams;  // company and team; empty: it has none yet
  };

  GeoCoordinate CoordinateOf(SitePoint point) const;
  SitePoint PointOf(double latitude, double longitude) const;
  double EllipsoidalHeight(SitePoint point) const;  // of the ground
  double SurveyedHeight(SitePoint point) const;     // the same, as the terrain model has it
  bool HasTerrain(SitePoint point) const;           // a survey knows no heights of water
  double Undulation() const { return _undulation; }

  std::vector<Identity> Identities;
  std::vector<CompanyViewModel> Teams;  // one entry for each company and team
  std::vector<PlacemarkCreationTemplateViewModel> Templates;
  std::vector<FullPlacemarkPtr> Placemarks;
  std::map<std::string, FullPlacemarkPtr> Built;  // by id: as it lies in the street, whatever the office has on record
  std::vector<TagViewModel> Tags;
  std::vector<SiteHouse> Houses;
  std::vector<SiteBuilding> Buildings;

 private:
  struct Pond {
    SitePoint Middle;
    double Radius = 0;  // metres
  };
  struct Layer {
    std::string Id;
    SceneLayerViewModel Record;
    plom::AltitudeMode AltitudeMode{};
  };

  struct Company {
    std::string Name, Disclaimer;
    JsonMap<std::string> Maps, Terrains;  // its own ones: id to name
  };
  void ReadStreet(const std::filesystem::path& scenario);
  void ReadCompany(const FileLine& line);
  void ReadOwnTiles(const FileLine& line);
  void ReadLayer(const FileLine& line);
  void ReadTeam(const FileLine& line);
  void ReadIdentity(const FileLine& line);
  void ReadAttribute(const FileLine& line);
  void ReadLabel(const FileLine& line);
  void ReadDetail(const FileLine& line);
  void ReadObjects(const FileLine& line);
  void MakeOdd(PlacemarkFullDataViewModel& placemark) const;
  void AddTags();

  Company& CompanyOf(const FileLine& line);
  const Layer& LayerOf(const FileLine& line, std::size_t index) const;
  PointGeometry PlaceOf(SitePoint point, double metresAboveGround, plom::AltitudeMode mode) const;

  GeoCoordinate _origin;
  std::optional<EnuFrame> _frame;
  std::shared_ptr<SiteGround> _ground;
  double _undulation = 0;
  double _terrainOff = 0;  // metres
  std::vector<Pond> _ponds;
  std::map<std::string, Company> _companies;                   // by id
  std::map<std::string, LabelConfigurationViewModel> _labels;  // by the objects' name
  std::vector<Layer> _layers;
  JsonMap<AttributeInfoViewModel> _attributes;
  std::map<std::string, std::string> _attributeLabels;  // where they are not the names
  std::set<std::string> _unknown, _locked;  // attributes without a value, and objects that nobody may change
  std::vector<FileLine> _oddities;          // of the next objects' records
};

// The same for the same text, whenever it is made.
Guid GuidOf(std::string_view text);

}  // namespace plom
