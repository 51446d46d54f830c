#include "GreyOut.h"

namespace plom {
namespace {
constexpr float ALPHA_TOLERANCE = 10.0f / (1 << 24);
}  // namespace

bool GraphicsDimmer::DimmableElement::IsDimmed() const {
  return ChangesOnlyAlpha ? std::abs(Element->Tint().A - DimmedColour.A) < ALPHA_TOLERANCE
                          : Element->Tint() == DimmedColour;
}

void GraphicsDimmer::Add(Ref<Graphic> element, Colour dimmedColour, bool changesOnlyAlpha) {
  if (!element) return;
  _elements.push_back({std::move(element), dimmedColour, changesOnlyAlpha, {}});
  StoreColours();
}

void GraphicsDimmer::Remove(const Ref<Graphic>& element) {
  if (!element) return;
  std::erase_if(_elements, [&](const DimmableElement& dimmable) { return dimmable.Element == element; });
  StoreColours();
}

void GraphicsDimmer::StoreColours() {
  for (DimmableElement& dimmable : _elements) dimmable.OriginalColour = dimmable.Element->Tint();
}

void GraphicsDimmer::DimElements() {
  for (const DimmableElement& dimmable : _elements)
    dimmable.ChangesOnlyAlpha ? dimmable.Element->SetAlpha(dimmable.DimmedColour.A)
                              : dimmable.Element->SetTint(dimmable.DimmedColour);
}

void GraphicsDimmer::RestoreColours() {
  for (const DimmableElement& dimmable : _elements)
    dimmable.ChangesOnlyAlpha ? dimmable.Element->SetAlpha(dimmable.OriginalColour.A)
                              : dimmable.Element->SetTint(dimmable.OriginalColour);
}

bool GraphicsDimmer::IsNotDimmed() const {
  return !_elements.empty() && std::none_of(_elements.begin(), _elements.end(),
                                            [](const DimmableElement& dimmable) { return dimmable.IsDimmed(); });
}

}  // namespace plom
