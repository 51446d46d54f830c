// A row in the list of recordings that are still on the phone.
#pragma once

#include "Graphics2d.h"
#include "Jobs.h"
#include "RealityCapture.h"

namespace plom {

inline constexpr std::string_view ICON_SEND = "12 4 12 19, 6 13 12 19 18 13";

class RealityCaptureVideoButton : public Component {
 public:
  Ref<TextGraphic> CreationDateText, LengthText, SizeText, KindText, StateText;
  Ref<ImageGraphic> PreviewImage;
  Ref<SceneObject> SendButton, DeleteButton, CancelButton, SeparatorLine, VideoPreview, LidarPreview;
  TexturePtr DefaultVideoPreviewIcon;
  Event<const CapturePtr&> SendRequested, DeleteRequested, CancelRequested;

  void Initialize(const CapturePtr& model);
  plom::UploadingState UploadingState() const { return _state; }
  void SetUploadingState(plom::UploadingState state);

  void SendButtonClick() { SendRequested.Invoke(_capture); }
  void DeleteButtonClick() { DeleteRequested.Invoke(_capture); }
  void CancelUploadButtonClick();
  void OnEveryFrame() override;

 private:
  void FitRowToText() const;

  CapturePtr _capture;
  bool _isWaitingForPreview = false;
  std::shared_ptr<Job<Image>> _previewJob;  // null unless the preview is being loaded
  plom::UploadingState _state = plom::UploadingState::None;
};

void BuildRecordingRow(SceneObject& root);

}  // namespace plom
