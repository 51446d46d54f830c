// Caches grids of terrain heights, so that each tile is requested only once. The caller defines the keys.
#pragma once

#include <map>
#include <string>

#include "Geodata.h"

namespace plom {

class ElevationDataTilesCache {
 public:
  bool IsInCache(const std::string& key) const { return _cache.contains(key); }
  void Add(const std::string& key, ElevationData data) { _cache.emplace(key, std::move(data)); }  // never replaces data
  const ElevationData& GetElevationTileData(const std::string& key) const { return _cache.at(key); }
  bool Remove(const std::string& key) { return _cache.erase(key) > 0; }
  void ClearCache() { _cache.clear(); }

 private:
  std::map<std::string, ElevationData> _cache;
};

}  // namespace plom
