/*
 * Decides whether a text is a usable colour and finds a replacement from the active company's
 * layers if it is not.
 */
#include "PlacemarkColours.h"

#include "ExecutionContext.h"
#include "SymbolsCache.h"

namespace plom {

// HexToColor() returns transparent both for invalid texts and for a valid "#00000000";
// ParseColour() tells the two apart.
bool IsColour(std::string_view text) { return HexToColor(text) != TRANSPARENT || ParseColour(text); }

std::string ColourOrFallback(const PlacemarkDataViewModel& record, const std::string& colour) {
  constexpr const char* GREY = "#808080";
  if (IsColour(colour)) return colour;
  CompanyPtr company;
  if (const auto sessionProperties = SessionProperties()) sessionProperties->TryGetProperty("ActiveCompany", company);
  // A layer with the right ID but an invalid colour is passed over, which leads to grey.
  if (company)
    for (const SceneLayerViewModel& layer : company->Layers)
      if (layer.Id == record.SceneLayer && IsColour(layer.LayerColor)) return layer.LayerColor;
  return GREY;
}

}  // namespace plom
