// Grids of terrain heights by a key of the caller's choice, for whoever wants to fetch each tile once.
#pragma once

#include <map>
#include <string>

#include "Geodata.h"

namespace plom {

class ElevationDataTilesCache {
 public:
  bool IsInCache(const std::string& key) const { return _cache.contains(key); }
  void Add(const std::string& key, ElevationData data) { _cache.emplace(key, std::move(data)); }  // the first one stays
  const ElevationData& GetElevationTileData(const std::string& key) const { return _cache.at(key); }
  bool Remove(const std::string& key) { return _cache.erase(key) > 0; }
  void ClearCache() { _cache.clear(); }

 private:
  std::map<std::string, ElevationData> _cache;
};

}  // namespace plom
