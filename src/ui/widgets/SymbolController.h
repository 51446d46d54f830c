// The small icon of a placemark: the symbol from its record or, if it has none, an icon for its type in its colour.
#pragma once

#include <string>

#include "Graphics2d.h"
#include "ObjectTypeData.h"

namespace plom {

class AbstractSymbolController : public Component {
 public:
  Ref<ImageGraphic> PlacemarkGisSymbol, PlacemarkDefaultIcon, PointPlacemarkIcon, DefaultLineIcon;

  // Shows the symbol with this key or, if there is no such symbol, an icon for the type. The icons for areas, lines and
  // points have the colour hexColor.
  virtual void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) = 0;
  void HideSymbol();

 protected:
  static TexturePtr GetPlacemarkSymbol(const std::string& gisSymbolHash);  // null if there is no symbol with this key
};

class SymbolController : public AbstractSymbolController {
 public:
  void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) override;
};

// Adds the four images of an AbstractSymbolController to its object.
void BuildSymbol(AbstractSymbolController& symbol);

}  // namespace plom
