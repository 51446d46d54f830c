/*
 * Walks the scene depth first from its root objects, so a parent comes before its children, and
 * collects a flat list of DumpedObject, which is then written as one JSON array. Inactive objects
 * are included.
 */
#include "SceneDump.h"

#include "Json.h"
#include "Scene.h"
#include "Widgets.h"

namespace plom {
namespace {

struct DumpedObject {
  std::string Path;
  bool Active = false;
  std::vector<float> Position;
  std::vector<float> Euler;
  std::optional<std::vector<float>> PixelRectangle;  // x, y, width, height
  std::optional<std::string> Text;
};
PLOM_DESCRIBE(DumpedObject, Path, Active, Position, Euler, PixelRectangle, Text)

void AddObjectAndChildren(SceneObject& object, std::vector<DumpedObject>& dumpedObjects) {
  // Returning here leaves out the children of a backdrop object too, whatever their layer is.
  if (object.Layer() == BACKDROP_LAYER) return;
  const Vector3 position = object.Position(), euler = object.Euler();
  DumpedObject dumpedObject{
      object.Path(), object.IsActive(), {position.x, position.y, position.z}, {euler.x, euler.y, euler.z}, {}, {}};
  if (const auto* rectTransform = object.Get<RectTransform>()) {
    const Rectangle screenRectangle = rectTransform->ScreenRectangle();
    dumpedObject.PixelRectangle = {screenRectangle.Minimum.x, screenRectangle.Minimum.y, screenRectangle.Size().x,
                                   screenRectangle.Size().y};
  }
  if (const auto* text = object.Get<TextGraphic>()) dumpedObject.Text = text->Text();
  // If an object has both kinds of text, this one replaces the first.
  if (const auto* text = object.Get<TextRenderer>()) dumpedObject.Text = text->Text();
  dumpedObjects.push_back(std::move(dumpedObject));
  // Walks over a copy of the list of children.
  for (SceneObject* child : std::vector(object.Children())) AddObjectAndChildren(*child, dumpedObjects);
}

}  // namespace

std::string DumpScene() {
  std::vector<DumpedObject> dumpedObjects;
  for (SceneObject* root : std::vector(RootObjects())) AddObjectAndChildren(*root, dumpedObjects);
  std::vector<std::string> lines;
  for (const DumpedObject& dumpedObject : dumpedObjects) lines.push_back(ToJson(dumpedObject));
  // Starts a new line for each object, so that two dumps are easy to compare. Without objects, the
  // result is "[]".
  return "[" + Join(lines, ",\n") + "]\n";
}

}  // namespace plom
