#include "SymbolController.h"

#include "IPlacemarksManager.h"
#include "ObjectIcons.h"
#include "Screens.h"
#include "SymbolsCache.h"

namespace plom {
namespace {

constexpr Colour GREY{0.5f, 0.5f, 0.5f, 1};

}  // namespace

TexturePtr AbstractSymbolController::GetPlacemarkSymbol(const std::string& gisSymbolHash) {
  return gisSymbolHash.empty() ? nullptr : SingletonOf<IPlacemarksManager>().GetPlacemarkGisSymbol(gisSymbolHash);
}

void AbstractSymbolController::HideSymbol() {
  for (const auto& image : {PlacemarkGisSymbol, PlacemarkDefaultIcon, PointPlacemarkIcon, DefaultLineIcon})
    image->Object().SetActive(false);
}

void SymbolController::SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) {
  HideSymbol();
  if (TexturePtr symbol = GetPlacemarkSymbol(gisSymbolHash)) {
    PlacemarkGisSymbol->SetTexture(std::move(symbol));
    return PlacemarkGisSymbol->Object().SetActive(true);
  }
  const bool hasColouredIcon =
      objectType == ObjectType::Area || objectType == ObjectType::Line || objectType == ObjectType::Point;
  ImageGraphic& image = objectType == ObjectType::Line    ? *DefaultLineIcon
                        : objectType == ObjectType::Point ? *PointPlacemarkIcon
                                                          : *PlacemarkDefaultIcon;
  image.SetTint(hasColouredIcon ? HexToColor(hexColor) : GREY);
  image.Object().SetActive(true);
}

void BuildSymbol(AbstractSymbolController& symbol) {
  const auto addHiddenIcon = [&](const char* name, std::string_view drawing) {
    auto& image = AddIcon(symbol.Object(), name, drawing, GREY);
    RectOf(image.Object()).FillParent();
    image.Object().SetActive(false);
    return &image;
  };
  symbol.PlacemarkGisSymbol = addHiddenIcon("GisSymbol", ICON_AREA);
  symbol.PlacemarkGisSymbol->SetTint(WHITE);
  symbol.PlacemarkDefaultIcon = addHiddenIcon("Default", ICON_AREA);
  symbol.PointPlacemarkIcon = addHiddenIcon("Point", ICON_POINT);
  symbol.DefaultLineIcon = addHiddenIcon("Line", ICON_LINE);
}

}  // namespace plom
