// Classes that highlight a selected placemark. CreateHighlighter() chooses one by the placemark's type.
#pragma once

#include "IHighlighter.h"
#include "PlacemarkRef.h"
#include "Renderer.h"

namespace plom {

// Creates the highlighter of one placemark. Placemarks can't share a highlighter, as it stores the original look.
std::shared_ptr<IHighlighter> CreateHighlighter(ObjectType type);

// Highlighter of areas, BIM elements and records of unknown type. Their look does not change.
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
  void HideHighlightObject() override { SetObjectVisible(false); }
  void ShowHighlightObject() override { SetObjectVisible(true); }

 private:
  void SetObjectVisible(bool isVisible);

  Ref<SceneObject> _highlightedObject;
  MaterialPtr _originalMaterial;  // null while there is no highlight
  std::string _highlightShader;
};

// Hides the object and shows a coloured copy in its place. HideHighlightObject() and ShowHighlightObject() are not
// supported: they throw std::logic_error.
class PointObjectHighligher : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  void HideHighlightObject() override;
  void ShowHighlightObject() override { HideHighlightObject(); }

 protected:
  virtual void ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const;

 private:
  Ref<PlacemarkController> _originalPlacemarkController, _copyController;
  std::weak_ptr<PlacemarkRef> _placemark;
};

// Like PointObjectHighligher, but marks on the ground keep their material.
class PointWithoutProjectionHighlighter : public PointObjectHighligher {
 protected:
  void ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const override;
};

// Like PointObjectHighligher, but colours only the first text among the copied objects, and no meshes.
class TextHighlighter : public PointObjectHighligher {
 protected:
  void ApplyColour(SceneObject& copy, Colour colour, const std::string& shader) const override;
};

}  // namespace plom
