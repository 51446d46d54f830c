/*
 * Warns once per distinct text, because _told remembers those this object has already logged.
 */
#include "LaterScreens.h"

#include "LogManager.h"

namespace plom {

void LaterScreens::Missing(const std::string& what) {
  static const LogPtr log = LogManager::GetLogger<LaterScreens>();
  if (_told.insert(what).second) log->LogWarning("Not built yet: " + what + ".");
}

}  // namespace plom
