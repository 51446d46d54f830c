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
  if (TexturePtr symbolTexture = GetPlacemarkSymbol(gisSymbolHash)) {
    PlacemarkGisSymbol->SetTexture(std::move(symbolTexture));
    return PlacemarkGisSymbol->Object().SetActive(true);
  }
  const bool hasColouredIcon =
      objectType == ObjectType::Area || objectType == ObjectType::Line || objectType == ObjectType::Point;
  ImageGraphic& typeIcon = objectType == ObjectType::Line    ? *DefaultLineIcon
                           : objectType == ObjectType::Point ? *PointPlacemarkIcon
                                                             : *PlacemarkDefaultIcon;
  typeIcon.SetTint(hasColouredIcon ? HexToColor(hexColor) : GREY);
  typeIcon.Object().SetActive(true);
}

void AddSymbolImages(AbstractSymbolController& symbolController) {
  const auto addHiddenIcon = [&](const char* name, std::string_view drawing) {
    auto& image = AddIcon(symbolController.Object(), name, drawing, GREY);
    RectOf(image.Object()).FillParent();
    image.Object().SetActive(false);
    return &image;
  };
  symbolController.PlacemarkGisSymbol = addHiddenIcon("GisSymbol", ICON_AREA);
  symbolController.PlacemarkGisSymbol->SetTint(WHITE);
  symbolController.PlacemarkDefaultIcon = addHiddenIcon("Default", ICON_AREA);
  symbolController.PointPlacemarkIcon = addHiddenIcon("Point", ICON_POINT);
  symbolController.DefaultLineIcon = addHiddenIcon("Line", ICON_LINE);
}

}  // namespace plom
