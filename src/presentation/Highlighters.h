// How a selected placemark stands out, by what it is.
#pragma once

#include "IHighlighter.h"
#include "PlacemarkRef.h"
#include "Renderer.h"

namespace plom {

// One for each placemark, when it is built.
std::shared_ptr<IHighlighter> CreateHighlighter(ObjectType type);

// Areas, records of unknown kind, models: they stay as they are.
class StubHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour, const std::string&) override { return &object; }
  void UndoHighlightObject() override {}
  void HideHighlightObject() override {}
  void ShowHighlightObject() override {}
};

// Pipes and lines: painted anew.
class MainTextureHighlighter : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  void HideHighlightObject() override { SetVisible(false); }
  void ShowHighlightObject() override { SetVisible(true); }

 private:
  void SetVisible(bool isVisible);

  Ref<SceneObject> _object;
  MaterialPtr _look;  // before the highlight; none without one
  std::string _highlightShader;
};

// A painted copy takes the object's place. It can neither be hidden nor shown: std::logic_error.
class PointObjectHighligher : public IHighlighter {
 public:
  Ref<SceneObject> HighlightObject(SceneObject& object, Colour colour, const std::string& shader) override;
  void UndoHighlightObject() override;
  void HideHighlightObject() override;
  void ShowHighlightObject() override { HideHighlightObject(); }

 protected:
  virtual void Paint(SceneObject& copy, Colour colour, const std::string& shader) const;

 private:
  Ref<PlacemarkController> _original, _copy;
  std::weak_ptr<PlacemarkRef> _placemark;
};

// The same, but marks on the ground keep their look.
class PointWithoutProjectionHighlighter : public PointObjectHighligher {
 protected:
  void Paint(SceneObject& copy, Colour colour, const std::string& shader) const override;
};

// Only the first text gets the colour.
class TextHighlighter : public PointObjectHighligher {
 protected:
  void Paint(SceneObject& copy, Colour colour, const std::string& shader) const override;
};

}  // namespace plom
