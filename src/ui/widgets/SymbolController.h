// The small icon of a placemark: the symbol from the placemark's record or, if the record has no symbol, an icon for
// the placemark's type.
#pragma once

#include <string>

#include "Graphics2d.h"
#include "ObjectTypeData.h"

namespace plom {

class AbstractSymbolController : public Component {
 public:
  Ref<ImageGraphic> PlacemarkGisSymbol, PlacemarkDefaultIcon, PointPlacemarkIcon, DefaultLineIcon;

  // Shows the symbol with the key gisSymbolHash or, if there is no such symbol, an icon for the type. The icons for
  // areas, lines and points have the colour hexColor, all other icons are grey.
  virtual void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) = 0;
  void HideSymbol();

 protected:
  static TexturePtr GetPlacemarkSymbol(const std::string& gisSymbolHash);  // null if there is no symbol with this key
};

class SymbolController : public AbstractSymbolController {
 public:
  void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) override;
};

// Adds the four images of a symbol controller to its object.
void AddSymbolImages(AbstractSymbolController& symbolController);

}  // namespace plom
