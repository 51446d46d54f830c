// The small icon of a placemark: the symbol from its record or, if it has none, an icon for its type in its colour.
#pragma once

#include <string>

#include "Graphics2d.h"
#include "ObjectTypeData.h"

namespace plom {

class AbstractSymbolController : public Component {
 public:
  Ref<ImageGraphic> PlacemarkGisSymbol, PlacemarkDefaultIcon, PointPlacemarkIcon, DefaultLineIcon;

  // Shows the symbol with this key or, if the key is empty, an icon for the type. The colour is a hexadecimal text.
  virtual void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) = 0;
  void HideSymbol();

 protected:
  static TexturePtr GetPlacemarkSymbol(const std::string& gisSymbolHash);  // null if there is none
};

class SymbolController : public AbstractSymbolController {
 public:
  void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) override;
};

// Adds the four images that the class AbstractSymbolController needs to its object.
void BuildSymbol(AbstractSymbolController& symbol);

}  // namespace plom
