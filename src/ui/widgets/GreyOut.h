// Dims images and texts, and restores their colours.
#pragma once

#include <vector>

#include "Graphics2d.h"

namespace plom {

// Dims a list of images or texts, each to its own colour. The base of the three classes below.
class GraphicsDimmer : public Component {
 public:
  void OnCreated() override { Refresh(); }

 protected:
  struct Config {
    Ref<Graphic> Element;
    Colour Dimmed;
    bool AlphaOnly;
    Colour Initial;
    bool IsDimmed() const;
  };
  // Add and Remove store the current colours of all elements. Restore() returns to these colours.
  void Add(Ref<Graphic> element, Colour dimmed, bool alphaOnly);
  void Remove(const Ref<Graphic>& element);
  void Dim();
  void Restore();
  bool IsNotDimmed() const;  // false for an empty list

 private:
  void Refresh();
  std::vector<Config> _configs;
};

class ImagesGreyOut : public GraphicsDimmer {
 public:
  static constexpr float GREY_OUT_ALPHA = 0.5f;
  void AddConfig(Ref<ImageGraphic> image, float alpha = GREY_OUT_ALPHA) { Add(image, WHITE.WithAlpha(alpha), true); }
  void RemoveConfig(const Ref<ImageGraphic>& image) { Remove(image); }
  void SetGreyOutAlpha() { Dim(); }
  void SetNormalAlpha() { Restore(); }
  bool IsNotGreyOut() const { return IsNotDimmed(); }
};

class TextColorOut : public GraphicsDimmer {
 public:
  void AddConfig(Ref<TextGraphic> text, float alpha) { Add(text, WHITE.WithAlpha(alpha), true); }
  void RemoveConfig(const Ref<TextGraphic>& text) { Remove(text); }
  void SetGreyOutAlpha() { Dim(); }
  void SetNormalAlpha() { Restore(); }
  bool IsNotGreyOut() const { return IsNotDimmed(); }
};

class ImagesColorOut : public GraphicsDimmer {
 public:
  void AddConfig(Ref<ImageGraphic> image, Colour colour) { Add(image, colour, false); }
  void RemoveConfig(const Ref<ImageGraphic>& image) { Remove(image); }
  void SubstitutedColor() { Dim(); }
  void SetInitialColor() { Restore(); }
  bool IsNotGreyOut() const { return IsNotDimmed(); }
};

}  // namespace plom
