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

void Collect(SceneObject& object, std::vector<DumpedObject>& dump) {
  if (object.Layer() == BACKDROP_LAYER) return;
  const Vector3 position = object.Position(), euler = object.Euler();
  DumpedObject entry{
      object.Path(), object.IsActive(), {position.x, position.y, position.z}, {euler.x, euler.y, euler.z}, {}, {}};
  if (const auto* rect = object.Get<RectTransform>()) {
    const Rectangle area = rect->ScreenRectangle();
    entry.PixelRectangle = {area.Minimum.x, area.Minimum.y, area.Size().x, area.Size().y};
  }
  if (const auto* text = object.Get<TextGraphic>()) entry.Text = text->Text();
  if (const auto* text = object.Get<TextRenderer>()) entry.Text = text->Text();
  dump.push_back(std::move(entry));
  for (SceneObject* child : std::vector(object.Children())) Collect(*child, dump);
}

}  // namespace

std::string DumpScene() {
  std::vector<DumpedObject> dump;
  for (SceneObject* root : std::vector(RootObjects())) Collect(*root, dump);
  std::vector<std::string> lines;
  for (const DumpedObject& entry : dump) lines.push_back(ToJson(entry));
  return "[" + Join(lines, ",\n") + "]\n";
}

}  // namespace plom
