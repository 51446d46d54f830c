// The small picture that tells what a placemark is: its own symbol, or one for its kind in its colour.
#pragma once

#include <string>

#include "Graphics2d.h"
#include "ObjectTypeData.h"

namespace plom {

class AbstractSymbolController : public Component {
 public:
  Ref<ImageGraphic> PlacemarkGisSymbol, PlacemarkDefaultIcon, PointPlacemarkIcon, DefaultLineIcon;

  // The key of the record's symbol may be empty; the colour is a hex text.
  virtual void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) = 0;
  void HideSymbol();

 protected:
  static TexturePtr GetPlacemarkSymbol(const std::string& gisSymbolHash);  // or none
};

class SymbolController : public AbstractSymbolController {
 public:
  void SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) override;
};

// Builds the four pictures below the widget's own object.
void BuildSymbol(AbstractSymbolController& symbol);

}  // namespace plom
