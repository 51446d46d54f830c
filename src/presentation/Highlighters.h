// Highlight a selected placemark in the way that fits its type.
#pragma once

#include "IHighlighter.h"
#include "PlacemarkRef.h"
#include "Renderer.h"

namespace plom {

// Each placemark needs its own highlighter, which stores what it has changed.
std::shared_ptr<IHighlighter> CreateHighlighter(ObjectType type);

// Highlighter of areas, models and records of unknown type. It does not change how they look.
class StubHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour, const std::string&) override { return &object; }
  void UndoHighlightObject() override {}
  void HideHighlightObject() override {}
  void ShowHighlightObject() override {}
};

// Highlights pipes and lines: replaces their material by one with the highlight's colour and shader.
class MainTextureHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  void HideHighlightObject() override { SetVisible(false); }
  void ShowHighlightObject() override { SetVisible(true); }

 private:
  void SetVisible(bool isVisible);

  Ref<SceneObject> _highlightedObject;
  MaterialPtr _originalMaterial;  // null while there is no highlight
  std::string _highlightShader;
};

// Hides the object and shows a coloured copy in its place. HideHighlightObject() and ShowHighlightObject() throw
// std::logic_error.
class PointObjectHighligher : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  void HideHighlightObject() override;
  void ShowHighlightObject() override { HideHighlightObject(); }

 protected:
  virtual void ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const;

 private:
  Ref<PlacemarkController> _originalController, _colouredCopy;
  std::weak_ptr<PlacemarkRef> _placemark;
};

// Like PointObjectHighligher, but marks on the ground keep their material.
class PointWithoutProjectionHighlighter : public PointObjectHighligher {
 protected:
  void ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const override;
};

// Like PointObjectHighligher, but only the first text changes its colour.
class TextHighlighter : public PointObjectHighligher {
 protected:
  void ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const override;
};

}  // namespace plom
