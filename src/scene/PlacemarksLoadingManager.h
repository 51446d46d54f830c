// Fetches a team's placemarks around a place, cuts them to a square about it, and keeps them for its next load nearby.
#pragma once

#include <unordered_set>

#include "CompaniesApiClient.h"
#include "SymbolsCache.h"

namespace plom {

class PlacemarksLoadingManager {
 public:
  using Placemarks = std::vector<PlacemarkPtr>;

  PlacemarksLoadingManager(CompaniesApiClient companiesApiClient, SessionPtr executionContext);

  int GetRequestRadiusMeters() const;
  float GetPreloadRadiusMeters() const;  // a load farther than this from the last centre starts anew
  bool NeedLoad(const GeoCoordinate& location) const;

  // Where a load there searches: what is known of a place nearby serves.
  GeoCoordinate CentreFor(const std::string& companySlug, const std::string& teamSlug,
                          const GeoCoordinate& location) const;

  // Yields Placemarks of the layers: points one by one, lines and areas as their parts within 119 m to each side of the
  // location. A failure changes nothing: centre and cache stay. Quietly, the user is not told.
  RoutineOf<Placemarks> GetPlacemarks(std::string companySlug, std::string teamSlug, GeoCoordinate location,
                                      std::vector<Guid> layers, bool isQuiet = false);
  void InvalidateCacheForLayer(const Guid& layer);
  // Whether all is known that its sources have on record round the last centre.
  bool IsWhole(const Guid& layer) const { return _cache.contains(layer); }
  // Of what stands, all that an answer leaves out though it reaches into the square about the location. On any thread.
  static Placemarks FindLeftOut(const Placemarks& standing, const Placemarks& answer, const GeoCoordinate& location);

  // Whether a record came as several geometries, which share a container.
  bool WasMultiGeometry(const std::string& uniqueId) const { return _multiGeometryIds.contains(uniqueId); }
  bool IsSymbolExists(const std::string& gisSymbol) const;
  TexturePtr GetPlacemarkSymbol(const std::string& gisSymbol) const;  // none, with a warning, for an unknown key

 private:
  struct Found {
    Placemarks Records;
    bool IsWhole = true;  // else some of their sources were away
  };
  RoutineOf<Found> Search(std::string companySlug, std::string teamSlug, GeoCoordinate centre, std::vector<Guid> layers,
                          bool isQuiet);
  bool StartsAnew(const std::string& team, const GeoCoordinate& location) const;
  bool IsSmallSite() const;

  CompaniesApiClient _companiesApiClient;
  SessionPtr _session;
  std::unordered_map<Guid, Placemarks> _cache;  // by layer, all that lies around the load centre
  GeoCoordinate _loadCenter;
  std::string _loadTeam;                         // with its company: others may see less of the same layers
  int _loadNumber = 0;                           // of the newest load
  int _centreLoadNumber = 0;                     // of the load that set the centre
  std::unordered_map<Guid, int> _invalidations;  // the newest load then: answers to it are out of date
  std::unordered_set<std::string> _multiGeometryIds;
  SymbolsCache _symbolsCache;
};

}  // namespace plom
