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
        DestroyNow(_shownPage);
        _shownPage = Instantiate(page.Build, "Page");
      }
  }

  // Moves the camera like the phone, so that the scene matches the camera image.
  void OnEveryFrame() override {
    const Pose cameraPose = CurrentPhone().Ar->CameraPose();
    Object().SetPosition(cameraPose.Position);
    Object().SetRotation(cameraPose.Rotation);
    const Vector2 screenSize = ScreenSize();
    Object().Get<Camera>()->Projection = CurrentPhone().Ar->CameraProjection(screenSize.x / screenSize.y, 0.1f, 1000);
  }

 private:
  Ref<SceneObject> _shownPage;
};

void BuildGallery(const RunnerOptions& options) {
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>().ClearMode = Camera::Clear::Background;
  auto& gallery = camera->Add<Gallery>();
  CurrentPhone().Ar->Start();

  const auto pageMenu = SceneObject::Create("Pages");
  auto& canvas = pageMenu->Add<Canvas>();
  canvas.Order = 100;
  UseScreenUnits(canvas);
  auto& buttonBar = AddRectangle(*pageMenu, "Bar");
  RectOf(buttonBar).SetAnchors({0, 1}, {1, 1}).SetPivot({0.5f, 1}).SetSizeDelta({0, 30});
  auto& barLayout = buttonBar.Add<ListLayout>();
  barLayout.IsVertical = false;
  barLayout.ExpandsWidth = true;
  for (const GalleryPage& page : GalleryPages()) {
    auto& button = AddButton(buttonBar, page.Name, page.Name);
    TextGraphic& caption = *button.Object().GetInChildren<TextGraphic>(true);
    TextFormat captionFormat = caption.Format();
    captionFormat.Size = 11;
    captionFormat.Wrap = false;
    caption.SetFormat(captionFormat);
    button.Clicked.AddListener(&gallery, [&gallery, name = page.Name] { gallery.OpenPage(name); });
  }
  gallery.OpenPage(options.PageName.empty() ? GalleryPages().front().Name : options.PageName);
}

}  // namespace

int main(int argumentCount, char** arguments) {
  PhoneProgram galleryProgram{
      .Purpose = "Shows widgets and scene objects of the application, on one page for each topic.",
      .BuildScene = BuildGallery};
  for (const GalleryPage& page : GalleryPages()) galleryProgram.PageNames.push_back(page.Name);
  return RunOnPhone(argumentCount, arguments, galleryProgram);
}
