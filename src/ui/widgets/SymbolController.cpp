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
  for (const auto& picture : {PlacemarkGisSymbol, PlacemarkDefaultIcon, PointPlacemarkIcon, DefaultLineIcon})
    picture->Object().SetActive(false);
}

void SymbolController::SetSymbol(const std::string& gisSymbolHash, const std::string& hexColor, ObjectType objectType) {
  HideSymbol();
  if (TexturePtr symbol = GetPlacemarkSymbol(gisSymbolHash)) {
    PlacemarkGisSymbol->SetTexture(std::move(symbol));
    return PlacemarkGisSymbol->Object().SetActive(true);
  }
  const bool isKnown =
      objectType == ObjectType::Area || objectType == ObjectType::Line || objectType == ObjectType::Point;
  ImageGraphic& picture = objectType == ObjectType::Line    ? *DefaultLineIcon
                          : objectType == ObjectType::Point ? *PointPlacemarkIcon
                                                            : *PlacemarkDefaultIcon;
  picture.SetTint(isKnown ? HexToColor(hexColor) : GREY);
  picture.Object().SetActive(true);
}

void BuildSymbol(AbstractSymbolController& symbol) {
  const auto add = [&](const char* name, std::string_view drawing) {
    auto& picture = AddIcon(symbol.Object(), name, drawing, GREY);
    RectOf(picture.Object()).Stretch();
    picture.Object().SetActive(false);
    return &picture;
  };
  symbol.PlacemarkGisSymbol = add("GisSymbol", ICON_AREA);
  symbol.PlacemarkGisSymbol->SetTint(WHITE);
  symbol.PlacemarkDefaultIcon = add("Default", ICON_AREA);
  symbol.PointPlacemarkIcon = add("Point", ICON_POINT);
  symbol.DefaultLineIcon = add("Line", ICON_LINE);
}

}  // namespace plom
