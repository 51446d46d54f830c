// Dims images and texts, and restores their colours.
#pragma once

#include <vector>

#include "Graphics2d.h"

namespace plom {

// Dims a list of images or texts, each to its own colour. The base of the three classes below.
class GraphicsDimmer : public Component {
 public:
  void OnCreated() override { StoreColours(); }

 protected:
  struct DimmableElement {
    Ref<Graphic> Element;
    Colour DimmedColour;
    bool ChangesOnlyAlpha;
    Colour OriginalColour;
    bool IsDimmed() const;
  };
  // Add() and Remove() change the list. Then they store the current colours of all elements, for RestoreColours().
  void Add(Ref<Graphic> element, Colour dimmedColour, bool changesOnlyAlpha);
  void Remove(const Ref<Graphic>& element);
  void DimElements();
  void RestoreColours();
  bool IsNotDimmed() const;  // true if no element is dimmed, but false for an empty list

 private:
  void StoreColours();
  std::vector<DimmableElement> _elements;
};

class ImagesGreyOut : public GraphicsDimmer {
 public:
  static constexpr float GREY_OUT_ALPHA = 0.5f;
  void AddConfig(Ref<ImageGraphic> image, float alpha = GREY_OUT_ALPHA) { Add(image, WHITE.WithAlpha(alpha), true); }
  void RemoveConfig(const Ref<ImageGraphic>& image) { Remove(image); }
  void SetGreyOutAlpha() { DimElements(); }
  void SetNormalAlpha() { RestoreColours(); }
  bool IsNotGreyOut() const { return IsNotDimmed(); }
};

class TextColorOut : public GraphicsDimmer {
 public:
  void AddConfig(Ref<TextGraphic> text, float alpha) { Add(text, WHITE.WithAlpha(alpha), true); }
  void RemoveConfig(const Ref<TextGraphic>& text) { Remove(text); }
  void SetGreyOutAlpha() { DimElements(); }
  void SetNormalAlpha() { RestoreColours(); }
  bool IsNotGreyOut() const { return IsNotDimmed(); }
};

class ImagesColorOut : public GraphicsDimmer {
 public:
  void AddConfig(Ref<ImageGraphic> image, Colour colour) { Add(image, colour, false); }
  void RemoveConfig(const Ref<ImageGraphic>& image) { Remove(image); }
  void SubstitutedColor() { DimElements(); }
  void SetInitialColor() { RestoreColours(); }
  bool IsNotGreyOut() const { return IsNotDimmed(); }
};

}  // namespace plom
