// Shows widgets and scene objects of the application, on one page for each topic. The buttons at the top edge open the
// pages. Scripts open a page by a tap on the object /Pages/Bar/NAME.
#include "ArSession.h"
#include "Camera.h"
#include "GalleryPages.h"
#include "Graphics.h"
#include "Phone.h"
#include "Runner.h"
#include "Screens.h"

namespace {

using namespace plom;

class Gallery : public Component {
 public:
  void OpenPage(const std::string& name) {
    for (const GalleryPage& page : GalleryPages())
      if (page.Name == name) {
        DestroyNow(_page);
        _page = Instantiate(page.Build, "Page");
      }
  }

  // Moves the camera like the phone, so that the scene matches the camera image.
  void OnEveryFrame() override {
    const Pose pose = CurrentPhone().Ar->CameraPose();
    Object().SetPosition(pose.Position);
    Object().SetRotation(pose.Rotation);
    const Vector2 screenSize = ScreenSize();
    Object().Get<Camera>()->Projection = CurrentPhone().Ar->CameraProjection(screenSize.x / screenSize.y, 0.1f, 1000);
  }

 private:
  Ref<SceneObject> _page;
};

void BuildGallery(const RunnerOptions& options) {
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>().ClearMode = Camera::Clear::Background;
  auto& gallery = camera->Add<Gallery>();
  CurrentPhone().Ar->Start();

  const auto menu = SceneObject::Create("Pages");
  auto& canvas = menu->Add<Canvas>();
  canvas.Order = 100;
  UseScreenUnits(canvas);
  auto& bar = AddRectangle(*menu, "Bar");
  RectOf(bar).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, 30});
  auto& barLayout = bar.Add<ListLayout>();
  barLayout.IsVertical = false;
  barLayout.ExpandsWidth = true;
  for (const GalleryPage& page : GalleryPages()) {
    auto& button = AddButton(bar, page.Name, page.Name);
    TextGraphic& caption = *button.Object().GetInChildren<TextGraphic>(true);
    TextFormat format = caption.Format();
    format.Size = 11;
    format.Wrap = false;
    caption.SetFormat(format);
    button.Clicked.AddListener(&gallery, [&gallery, name = page.Name] { gallery.OpenPage(name); });
  }
  gallery.OpenPage(options.Page.empty() ? GalleryPages().front().Name : options.Page);
}

}  // namespace

int main(int argumentCount, char** arguments) {
  PhoneProgram program{.Purpose = "Shows widgets and scene objects of the application, on one page for each topic.",
                       .BuildScene = BuildGallery};
  for (const GalleryPage& page : GalleryPages()) program.Pages.push_back(page.Name);
  return RunOnPhone(argumentCount, arguments, program);
}
