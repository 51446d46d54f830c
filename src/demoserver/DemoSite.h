// The data of the demo organisation: the identities that may sign in, the companies and all placemarks. It comes from a
// readable description, such as scenarios/demo.site.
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

// Metres east and north of the site's origin.
struct SitePoint {
  double East = 0;
  double North = 0;
};

struct SiteHouse {
  SitePoint SouthWest;
  double Width = 0, Depth = 0, Height = 0;  // metres to the east, to the north and up
};

// A building with a model from a binary glTF file. The file's x axis points east and its z axis south.
struct SiteBuilding {
  std::filesystem::path ModelPath;
  SitePoint Position;
};

class DemoSite {
 public:
  // Throws FileLineError if the description has an error.
  explicit DemoSite(const std::filesystem::path& description);
  static std::filesystem::path DemoDescriptionPath();

  struct Identity {
    std::string Token;
    // Slugs of a company and a team. The team's slug is empty if the identity has no team in this company yet.
    std::vector<std::pair<std::string, std::string>> Teams;
  };

  GeoCoordinate ToGeoCoordinate(SitePoint point) const;
  SitePoint ToSitePoint(double latitude, double longitude) const;
  double EllipsoidalHeight(SitePoint point) const;   // of the ground
  double TerrainModelHeight(SitePoint point) const;  // of the ground in the terrain model, which may be wrong
  bool HasTerrain(SitePoint point) const;            // false on water, where the terrain model has no heights
  double GeoidUndulation() const { return _geoidUndulation; }

  std::vector<Identity> Identities;
  std::vector<CompanyViewModel> Teams;  // the same company appears once for each of its teams
  std::vector<PlacemarkCreationTemplateViewModel> Templates;
  std::vector<PlacemarkFullPtr> Placemarks;
  // The real objects by their id. Records may have errors, such as a wrong position, but these objects have none.
  std::map<std::string, PlacemarkFullPtr> ActualPlacemarks;
  std::vector<TagViewModel> Tags;
  std::vector<SiteHouse> Houses;
  std::vector<SiteBuilding> Buildings;

 private:
  struct Pond {
    SitePoint Centre;
    double Radius = 0;  // metres
  };
  struct Layer {
    std::string Id;
    SceneLayerViewModel BackendRecord;
    plom::AltitudeMode AltitudeMode{};
  };

  struct Company {
    std::string Name, Disclaimer;
    JsonMap<std::string> MapProviders, TerrainProviders;  // names of the company's own tile providers, by id
  };

  // Each Read function handles one kind of line in the description.
  void ReadStreet(const std::filesystem::path& scenario);
  void ReadCompany(const FileLine& line);
  void ReadTileProvider(const FileLine& line);
  void ReadLayer(const FileLine& line);
  void ReadTeam(const FileLine& line);
  void ReadIdentity(const FileLine& line);
  void ReadAttribute(const FileLine& line);
  void ReadLabelMarker(const FileLine& line);
  void ReadDetail(const FileLine& line);  // changes an attribute that was read before, or locks objects
  void ReadObjects(const FileLine& line);
  void ApplyRecordChanges(PlacemarkFullDataViewModel& placemark) const;
  void AddTags();

  Company& FindCompanyOfLine(const FileLine& line);
  const Layer& FindLayerOfLine(const FileLine& line, std::size_t argumentIndex) const;
  PointGeometry MakePointGeometry(SitePoint point, double metresAboveGround, plom::AltitudeMode mode) const;

  GeoCoordinate _siteOrigin;
  std::optional<EnuFrame> _enuFrame;
  std::shared_ptr<SiteGround> _ground;
  double _geoidUndulation = 0;
  double _terrainError = 0;  // metres by which the terrain model is too high
  std::vector<Pond> _ponds;
  std::map<std::string, Company> _companies;                                // by company id
  std::map<std::string, LabelConfigurationViewModel> _labelConfigurations;  // by the objects' name, such as Hydrant
  std::vector<Layer> _layers;
  JsonMap<AttributeInfoViewModel> _attributes;
  std::map<std::string, std::string> _attributeLabels;  // by attribute name; attributes without a label show their name
  std::set<std::string> _attributesWithoutValue, _lockedObjects;  // by name; users cannot edit locked objects
  std::vector<FileLine> _recordChanges;  // for the records of the next line that creates objects
};

// Returns an id that depends only on the text.
Guid GuidFromText(std::string_view text);

}  // namespace plom
